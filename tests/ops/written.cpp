/*
 * Reads the tests' notation for calls by recursive descent and runs such calls against the
 * operation tables. Reading goes from a call to its arguments, from there to ranges and single
 * values, and last to names, which are looked up in the running program; so the context must
 * already hold the variables that the text mentions. Text that can't be read throws, while an
 * unknown operation is an ordinary Failure. The parsing functions share one view of the unread
 * text and shorten it as they go.
 */
#include "tests/ops/written.h"

#include <cctype>
#include <stdexcept>
#include <string>

#include "vorexcore/exec/context.h"
#include "vorexcore/host/sprites/shapes.h"
#include "vorexcore/ops/operation.h"
#include "vorexcore/value/array.h"
#include "vorexcore/value/letters.h"
#include "vorexcore/value/object.h"
#include "vorexcore/value/shapes.h"
#include "vorexcore/world/sprite_world.h"

namespace vorex::ops {
namespace {

class Reader {
public:
    Reader(std::string_view text, ExecContext& context) : rest(text), context(context) {}

    std::vector<Written> calls() {
        std::vector<Written> all;
        // A semicolon promises another call, so one after the last call fails, as an empty text
        // does.
        do all.push_back(call());
        while (take(";"));
        if (!rest.empty()) fail();
        return all;
    }

private:
    Written call() {
        Written made{word()};
        if (!take("(")) fail();
        each_until(")", [&] {
            // Whether an argument is named shows only after its first word. Without an equals sign
            // the reader goes back and reads the same text as a value.
            const std::string_view before = rest;
            if (std::string name = word(); take("=")) return void(made.named.emplace_back(std::move(name), value()));
            rest = before;
            made.positional.push_back(value());
        });
        return made;
    }

    GameValue value() {
        const GameValue start = single();
        if (!take("...")) return start;
        // A plain number becomes a place with one component, so 1...3 and (0, 0)...(1, 1) both
        // make a Range.
        const auto place = [](const GameValue& end) {
            return end.is_number() ? Components{end.number()} : end.as<Coordinate>().parts;
        };
        return GameValue::make<Range>(place(start), place(single()));
    }

    GameValue single() {
        if (take("\"")) {
            const std::string_view text = rest.substr(0, rest.find('"'));
            rest.remove_prefix(text.size() + 1);
            return text;
        }
        if (take("(")) {
            std::vector<double> parts;
            each_until(")", [&] { parts.push_back(value().number()); });
            return coordinate(Components(parts));
        }
        if (take("[")) {
            std::vector<GameValue> elements;
            each_until("]", [&] { elements.push_back(value()); });
            return make_list(std::move(elements));
        }
        if (take("{")) {
            std::vector<Object::Field> fields;
            each_until("}", [&] {
                std::string key = word();
                if (!take(":")) fail();
                fields.emplace_back(std::move(key), value());
            });
            return make_object(std::move(fields));
        }
        return named(word());
    }

    GameValue named(const std::string& name) {
        if (name.empty()) fail();
        // Whole numbers are tried before fractions, so 3 stays an integer and 3.5 goes on to the
        // next line.
        if (const auto whole = parse_integer(name)) return *whole;
        if (const auto number = parse_float(name)) return *number;
        if (name == "True" || name == "False") return name == "True";
        if (name == "None") return GameValue::unset();

        GameValue held = context.read_by_name(upper_case(name));
        const auto* shape = held.get_if<Mutation>();
        // A variable whose name starts with "bare" gives its MUTATION unchanged, without a shape
        // in the world.
        if (!shape || name.starts_with("bare")) return held;
        Program& program = context.program;
        const std::string known = "__SHAPE_" + upper_case(name);
        // A variable box is registered once for the program's slot, as __SHAPE_BOX. Later uses
        // find that entry and don't insert the points again.
        if (!program.world->mutation_points(program.slot, known))
            program.world->insert_mutation(program.slot, known, points_of(*shape, program));
        return GameValue::make<Mutation>(shape->points, known, 1);
    }

    /// A name or a number.
    std::string word() {
        // The empty token always fits; taking it just skips the spaces.
        take("");
        std::size_t size = 0;
        // A dot may be part of a word, but three of them end it: 1...3 gives 1 and leaves ...3,
        // while 1.5 is read whole.
        while (size < rest.size() && !rest.substr(size).starts_with("...") &&
               (std::isalnum(rest[size]) || std::string_view("_@$.-").find(rest[size]) != rest.npos))
            ++size;
        const std::string taken(rest.substr(0, size));
        rest.remove_prefix(size);
        return taken;
    }

    void each_until(std::string_view end, auto read) {
        // Commas may be left out, and one may stand before the end. If the end is missing, reading
        // an element from the empty rest fails, so the loop can't run on.
        while (!take(end)) {
            read();
            take(",");
        }
    }

    bool take(std::string_view token) {
        while (!rest.empty() && std::isspace(rest.front())) rest.remove_prefix(1);
        if (!rest.starts_with(token)) return false;
        rest.remove_prefix(token.size());
        return true;
    }

    [[noreturn]] void fail() const { throw std::logic_error("can't read the call at: " + std::string(rest)); }

    std::string_view rest;
    ExecContext& context;
};

}  // namespace

std::vector<Written> read_calls(std::string_view text, ExecContext& context) { return Reader(text, context).calls(); }

Result<GameValue> call_written(const Written& call, ExecContext& context) {
    const OpSpec* operation = find_op(call.name);
    if (!operation) return Failure{"no operation is called " + call.name};
    OpArgs arguments(*operation);
    for (const GameValue& value : call.positional) arguments.add(value);
    for (const auto& [name, value] : call.named) arguments.set_named(name, value);
    return call_op(context, *operation, arguments);
}

}  // namespace vorex::ops
