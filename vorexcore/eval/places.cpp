#include "vorexcore/eval/places.h"

#include <algorithm>

#include "vorexcore/eval/builder.h"
#include "vorexcore/eval/calls.h"
#include "vorexcore/eval/shared_records.h"
#include "vorexcore/value/letters.h"
#include "vorexcore/value/object.h"
#include "vorexcore/value/shapes.h"
#include "vorexerror/trim.h"

namespace vorex {

static Expr place_behind(const Expr& dereferenced, ExecContext& c);

namespace {

// ---- variables ----

/// The caller's variable behind a BYREF parameter, or null.
const Expr* variable_behind(const Expr& name, const Frame& frame) {
    const Function* function = frame.function;
    if (!frame.arguments || static_cast<std::size_t>(name.slot) >= function->parameters ||
        !function->by_reference[static_cast<std::size_t>(name.slot)])
        return nullptr;
    const Expr& argument = frame.arguments[name.slot];
    return argument.kind == ExprKind::Var ? &argument : nullptr;
}

void assign(const Expr& variable, GameValue value, ExecContext& c) {
    const Expr* name = &variable;
    const Frame* frame = c.frame;
    while (const Expr* behind = variable_behind(*name, *frame)) {
        if (behind->symbol->constant) return c.refuse_constant(*behind->symbol);
        frame->slots[name->slot] = value;
        name = behind;
        frame = frame->caller;
    }
    if (name->symbol->constant) return c.refuse_constant(*name->symbol);
    GameValue& local = frame->slots[name->slot];
    if (local.is_set()) {
        local = std::move(value);
        return;
    }
    // In a NAMESPACE a name is its own, unless the program has a variable of the bare name.
    Symbol* own = name->qualified;
    const bool may_be_outside = name->symbol->in_base || name->symbol->stored;
    if (own && !(may_be_outside && c.has_variable(name->symbol->name)) &&
        (frame->slots == c.base.slots || own->global.is_set())) {
        if (own->constant) return c.refuse_constant(*own);
        own->global.store(std::move(value));
        return;
    }
    c.assign_outer(frame->slots, name->slot, *name->symbol, std::move(value));
}

// ---- containers ----

std::string key_of(const GameValue& index) { return upper_case(display(index)); }

/// What parentheses choose from, and their indices.
struct Element {
    explicit Element(const Expr& place) {
        if (place.kind == ExprKind::Index) {
            container = &place.items[0];
            indices = std::span(place.items).subspan(1);
            return;
        }
        variable.kind = ExprKind::Var;  // of NAME(...)
        variable.slot = place.slot;
        variable.symbol = place.symbol;
        variable.qualified = place.qualified;
        settle(variable);
        container = &variable;
        indices = place.items;
    }
    Element(const Element&) = delete;

    Expr variable;
    const Expr* container;
    std::span<const Expr> indices;
};

/// What a field holds, or a new object if it holds nothing.
GameValue container_in_field(const GameValue& owner, const std::string& name) {
    Object* object = owner.get_if<Object>();
    if (!object) return GameValue::unset();
    GameValue held = object->get_any_case(name);
    if (!held.is_set()) object->set_any_case(name, held = make_object());
    return held;
}

GameValue container_in(const GameValue& from, const std::vector<GameValue>& indices, const Expr& what, ExecContext& c) {
    if (from.kind() == Kind::ARRAY) return choose(from, indices, what, c);
    return indices.size() == 1 ? container_in_field(from, key_of(indices[0])) : GameValue::unset();
}

/// The value that something is to be stored into. An object is made where nothing is yet; another kind of value stays
/// unless a variable holds it.
GameValue container_at(const Expr& place, ExecContext& c) {
    switch (place.kind) {
        case ExprKind::MemberAccess: {
            GameValue dotted = dotted_variable(place);
            return dotted.is_set() ? dotted : container_in_field(container_at(place.items[0], c), place.symbol->name);
        }
        case ExprKind::FuncCall:
        case ExprKind::Index: {
            const Element element(place);
            const GameValue from = container_at(*element.container, c);
            return container_in(from, eval_all(element.indices, c), *element.container, c);
        }
        case ExprKind::Deref: return container_at(place_behind(place, c), c);
        default: {
            if (place.symbol && place.symbol->pseudo) return pseudo_container(*place.symbol, c);
            GameValue held = place.eval(c);
            if (held.kind() == Kind::ARRAY || held.kind() == Kind::OBJECT) return held;
            GameValue made = make_object();
            store(place, made, c);
            return made;
        }
    }
}

/// A coordinate never changes, so the variable gets another one.
bool store_axis(const Expr& variable, const std::string& member, const GameValue& value, ExecContext& c) {
    const std::size_t axis = member.size() == 1 ? std::string_view("XYZW").find(member[0]) : std::string::npos;
    if (axis == std::string::npos || variable.kind != ExprKind::Var) return false;
    const GameValue held = variable.eval(c);
    const auto* old = held.get_if<Coordinate>();
    if (!old) return false;
    Components parts(std::max(old->place.size(), axis + 1));
    std::ranges::copy(old->place, parts.begin());
    parts[axis] = to_f64(value);
    store(variable, coordinate(std::move(parts)), c);
    return true;
}

void store_member(const Expr& place, GameValue value, ExecContext& c) {
    const Expr& owner = place.items[0];
    const std::string& name = place.symbol->name;
    if (store_shared_field(owner, name, value, c)) return;
    if (dotted_variable(place).is_set()) {
        if (place.qualified->constant) return c.refuse_constant(*place.qualified);
        return place.qualified->global.store(std::move(value));
    }
    if (store_axis(owner, name, value, c)) return;
    if (owner.kind != ExprKind::FuncCall && owner.kind != ExprKind::Index) {
        if (Object* object = container_at(owner, c).get_if<Object>()) object->set_any_case(name, std::move(value));
        return;
    }
    const Element element(owner);
    const std::vector<GameValue> indices = eval_all(element.indices, c);
    const GameValue from = container_at(*element.container, c);
    const GameValue into = container_in(from, indices, *element.container, c);
    if (Object* object = into.get_if<Object>())
        object->set_any_case(name, std::move(value));
    else if (into.is_set())
        c.report(from.kind() == Kind::ARRAY ? Report::member_set_on_element : Report::member_set_on_key,
                 {name, name_of(*element.container), joined(indices), kind_name(into)});
}

// ---- places that a text names ----

struct Step {
    std::string name;
    std::vector<std::string> indices;
};

/// None if the text is no path: it is a single name then, whatever it consists of.
std::vector<Step> steps_of(std::string_view path) {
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

std::vector<std::int64_t> places_of(const Step& step, ExecContext& c) {
    std::vector<std::int64_t> at;
    for (const std::string& index : step.indices) {
        const std::string_view written = trim(index);
        const auto number = parse_integer(written);
        at.push_back(std::max<std::int64_t>(0, number ? *number : to_i64(c.read_by_name(upper_case(written)))));
    }
    return at;
}

GameValue chosen_silently(GameValue from, const std::vector<std::int64_t>& at) {
    if (at.empty()) return from;
    const auto* array = from.get_if<Array>();
    GameValue found = array ? array->get(at) : GameValue();
    return found.is_set() ? found : GameValue();
}

/// The variable of that name: a slot of the running body, if that mentions it.
Expr variable_named(std::string_view name, ExecContext& c) {
    Expr made;
    made.symbol = c.program.intern(name);
    made.symbol->stored = true;
    const Names& names = c.frame->function ? c.frame->function->names : c.program.main_names;
    const auto found = std::ranges::find(names.list, made.symbol);
    made.slot = static_cast<int>(found - names.list.begin());
    made.kind = found != names.list.end() ? ExprKind::Var : ExprKind::Named;
    settle(made);
    return made;
}

}  // namespace

void store(const Expr& place, GameValue value, ExecContext& c) {
    switch (place.kind) {
        case ExprKind::Var: return assign(place, std::move(value), c);
        case ExprKind::Named: return c.assign_by_name(place.symbol->name, std::move(value));
        case ExprKind::MemberAccess: return store_member(place, std::move(value), c);
        case ExprKind::FuncCall:
        case ExprKind::Index: return store_element(place, eval_all(Element(place).indices, c), std::move(value), c);
        case ExprKind::Deref: return store(place_behind(place, c), std::move(value), c);
        default: place.eval(c);  // says what is wrong
    }
}

void store_element(const Expr& place, const std::vector<GameValue>& indices, GameValue value, ExecContext& c) {
    const Element element(place);
    const GameValue into = container_at(*element.container, c);
    if (Array* array = into.get_if<Array>()) {
        const std::vector<std::int64_t> at = places(indices);
        if (!array->set(at, std::move(value))) refuse_index(name_of(*element.container), at, array->shape(), c);
    } else if (Object* object = into.get_if<Object>(); object && indices.size() == 1) {
        object->set_any_case(key_of(indices[0]), std::move(value));
    }
}

void define(const Expr& variable, GameValue value, ExecContext& c) {
    if (variable.symbol->constant) return c.refuse_constant(*variable.symbol);
    GameValue& local = c.slots[variable.slot];
    if (c.slots == c.base.slots) {
        local = GameValue::unset();  // a loop's variable would hide it
        assign(variable, std::move(value), c);
    } else if (variable_behind(variable, *c.frame)) {
        assign(variable, std::move(value), c);
    } else {
        local = std::move(value);
    }
}

void bind(const Expr& variable, GameValue value, ExecContext& c) {
    c.bind(variable.slot, *variable.symbol, std::move(value));
}

/// What the text behind an & names, its indices settled.
static Expr place_behind(const Expr& dereferenced, ExecContext& c) {
    const std::string path = upper_case(display(dereferenced.items[0].eval(c)));
    const std::vector<Step> steps = steps_of(path);
    if (steps.empty()) return variable_named(path, c);
    Expr place = variable_named(steps[0].name, c);
    for (const Step& step : steps) {
        if (&step != steps.data()) {
            Expr made;
            made.kind = ExprKind::MemberAccess;
            made.symbol = c.program.intern(step.name);
            if (place.kind == ExprKind::Var || place.kind == ExprKind::Named)
                made.qualified = c.program.intern(place.symbol->name + "." + step.name);
            made.items.push_back(std::move(place));
            settle(made);
            place = std::move(made);
        }
        if (step.indices.empty()) continue;
        Expr made;
        made.kind = ExprKind::Index;
        made.items.push_back(std::move(place));
        for (const std::int64_t at : places_of(step, c)) {
            Expr& index = made.items.emplace_back();
            index.literal = at;
            settle(index);
        }
        settle(made);
        place = std::move(made);
    }
    return place;
}

GameValue read_path(std::string_view path, ExecContext& c) {
    const std::vector<Step> steps = steps_of(path);
    if (steps.size() <= 1 && (steps.empty() || steps[0].indices.empty())) return c.read_by_name(path);
    // The longest beginning that a variable bears as its name: NAMESPACEs have names with dots.
    std::size_t known = 1;
    std::string name = steps[0].name;
    std::string longer = name;
    for (std::size_t i = 1; i < steps.size() && steps[i - 1].indices.empty() && steps[i].indices.empty(); ++i) {
        longer += "." + steps[i].name;
        if (!c.has_variable(longer)) continue;
        name = longer;
        known = i + 1;
    }
    GameValue value = chosen_silently(c.read_by_name(name), places_of(steps[known - 1], c));
    for (std::size_t i = known; i < steps.size(); ++i) {
        const auto* object = value.get_if<Object>();
        GameValue field = object ? object->get_any_case(steps[i].name) : GameValue();
        value = chosen_silently(field.is_set() ? std::move(field) : GameValue(), places_of(steps[i], c));
    }
    return value;
}

// ---- for reports ----

std::string name_of(const Expr& place) {
    switch (place.kind) {
        case ExprKind::Var:
        case ExprKind::Named:
        case ExprKind::Pseudo:
        case ExprKind::FuncCall: return place.symbol->name;
        case ExprKind::MemberAccess: return name_of(place.items[0]) + "." + place.symbol->name;
        case ExprKind::Index: return name_of(place.items[0]);
        default: return "<array>";
    }
}

std::string joined(std::span<const GameValue> values) {
    std::string text;
    for (const GameValue& value : values) {
        if (!text.empty()) text += ", ";
        display(text, value);
    }
    return text;
}

std::vector<std::int64_t> places(std::span<const GameValue> indices) {
    std::vector<std::int64_t> all;
    all.reserve(indices.size());
    for (const GameValue& index : indices) all.push_back(to_i64(index));
    return all;
}

void refuse_index(std::string_view array, const std::vector<std::int64_t>& at, const Shape& shape, ExecContext& c) {
    std::string bounds;
    for (const std::size_t size : shape)
        (bounds += bounds.empty() ? "0-" : ", 0-") += std::to_string(size ? size - 1 : 0);
    c.report(Report::index_out_of_bounds, {array, joined(at), bounds});
}

}  // namespace vorex
