#include "vorexcore/eval/paths.h"

#include <algorithm>

#include "vorexcore/eval/builder.h"
#include "vorexcore/value/array.h"
#include "vorexcore/value/letters.h"
#include "vorexcore/value/object.h"

namespace vorex {
namespace {

struct Step {
    std::string name;
    std::vector<std::string> indices;
};

/// None if the text is no path: it is a single name then, whatever it consists of.
std::vector<Step> steps_of(std::string_view path) {
    constexpr std::size_t longest = 4096;  // the text may come from a player
    if (path.size() > longest) return {};
    std::vector<Step> steps(1);
    int depth = 0;
    for (const char letter : path) {
        Step& step = steps.back();
        if (letter == '(' && depth++ == 0) {
            step.indices.emplace_back();
        } else if (letter == ')' && --depth <= 0) {
            if (depth < 0) return {};
        } else if (letter == ',' && depth == 1) {
            step.indices.emplace_back();
        } else if (letter == '.' && depth == 0) {
            steps.emplace_back();
        } else {
            (depth ? step.indices.back() : step.name) += letter;
        }
    }
    const bool nameless = std::ranges::any_of(steps, [](const Step& step) { return trim(step.name).empty(); });
    return depth || nameless ? std::vector<Step>() : steps;
}

std::vector<std::int64_t> places_of(const Step& step, std::string_view space, ExecContext& c) {
    std::vector<std::int64_t> at;
    for (const std::string& index : step.indices) {
        const std::string_view written = trim(index);
        const auto number = parse_integer(written);
        at.push_back(std::max<std::int64_t>(0, number ? *number : to_i64(read_name(written, space, c))));
    }
    return at;
}

GameValue chosen_silently(GameValue from, const std::vector<std::int64_t>& at) {
    if (at.empty()) return from;
    const auto* array = from.get_if<Array>();
    GameValue found = array ? array->get(at) : GameValue();
    return found.is_set() ? found : GameValue();
}

/// In a NAMESPACE a name means its own variable, unless the running call has one of that name. Where something is
/// `stored` at the top level, so does a name that is new.
std::string meaning_of(std::string_view name, std::string_view space, bool stored, ExecContext& c) {
    if (space.empty()) return std::string(name);
    const Symbol* bare = c.program.find(name);
    const GameValue* local = bare ? c.local(*bare) : nullptr;
    std::string own = std::string(space).append(name);
    const bool is_new =
        stored && c.control.frame == &c.control.base && !c.has_variable(name) && !(bare && bare->pseudo);
    return !(local && local->is_set()) && (is_new || c.has_variable(own)) ? own : std::string(name);
}

/// The variable of that name: a slot of the running body, if that mentions it.
Expr variable_named(std::string_view name, std::string_view space, ExecContext& c) {
    Expr made;
    made.symbol = c.program.intern(meaning_of(name, space, true, c));
    made.symbol->stored = true;
    const Names& names = c.names();
    const auto found = std::ranges::find(names.list, made.symbol);
    made.slot = static_cast<int>(found - names.list.begin());
    made.kind = found != names.list.end() ? ExprKind::Var : ExprKind::Named;
    choose_evaluator(made);
    return made;
}

Expr element_of(Expr array, const std::vector<std::int64_t>& at) {
    Expr made;
    made.kind = ExprKind::Index;
    made.items.push_back(std::move(array));
    for (const std::int64_t place : at) {
        Expr& index = made.items.emplace_back();
        index.literal = place;
        choose_evaluator(index);
    }
    choose_evaluator(made);
    return made;
}

}  // namespace

std::string name_behind(const Expr& variable, ExecContext& c) { return upper_case(display(variable.eval(c))); }

std::string_view space_of(const Expr& name) {
    if (!name.qualified) return {};
    const std::string_view whole = name.qualified->name;
    return whole.substr(0, whole.size() - name.symbol->name.size());
}

GameValue read_name(std::string_view name, std::string_view space, ExecContext& c) {
    return c.read_by_name(meaning_of(name, space, false, c));
}

PassedValue read_behind(const Expr& dereferenced, ExecContext& c) {
    const std::string path = name_behind(dereferenced.items[0], c);
    const std::string_view space = space_of(dereferenced.items[0]);
    const std::vector<Step> steps = steps_of(path);
    if (steps.empty()) return read_name(path, space, c);
    // The longest beginning that a variable bears as its name: NAMESPACEs have names with dots.
    std::size_t known = 1;
    std::string name = steps[0].name;
    std::string longer = name;
    for (std::size_t i = 1; i < steps.size() && steps[i - 1].indices.empty(); ++i) {
        longer += "." + steps[i].name;
        if (!c.has_variable(longer)) continue;
        name = longer;
        known = i + 1;
    }
    GameValue value = chosen_silently(read_name(name, space, c), places_of(steps[known - 1], space, c));
    for (const Step& step : std::span(steps).subspan(known)) {
        const auto* object = value.get_if<Object>();
        GameValue field = object ? object->get_any_case(step.name) : GameValue();
        value = chosen_silently(field.is_set() ? std::move(field) : GameValue(), places_of(step, space, c));
    }
    return value;
}

Expr place_behind(const Expr& dereferenced, ExecContext& c) {
    const std::string path = name_behind(dereferenced.items[0], c);
    const std::string_view space = space_of(dereferenced.items[0]);
    const std::vector<Step> steps = steps_of(path);
    Expr place = variable_named(steps.empty() ? path : steps[0].name, space, c);
    for (const Step& step : steps) {
        if (&step != steps.data()) place = member_node(std::move(place), *c.program.intern(step.name), c.program);
        if (!step.indices.empty()) place = element_of(std::move(place), places_of(step, space, c));
    }
    return place;
}

}  // namespace vorex
