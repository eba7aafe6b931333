/*
 * Implements the functions that programs can call without declaring them, and attaches them to an
 * engine by name. Each takes its arguments from a `HostCall` and returns a value; the list
 * functions share `list_of` as their check that the first argument is an array. The table near the
 * end ties names to code.
 */
#include "vorexbasic/vm/built_in.h"

#include <ranges>

#include "vorexbasic/vm/engine.h"

extern const std::string_view basic2_built_in_file;

namespace vorex::basic2 {
namespace {

Value make_error(HostCall& call) {
    const Value &code = call[0], &values = call[1];
    // Starts as the error for a code that isn't a text. A text as code replaces it whole,
    // including the "type" parameter.
    VorexError error{"error-needs-code", {{"type", value_kind_phrase(code)}}};
    if (code.is(Kind::text)) error = {std::string(text_of(code))};
    // Anything but a map is ignored. Values become the text that PRINT would show, since
    // parameters carry text.
    if (values.is(Kind::map))
        for (const auto* entry : map_of(values).sorted())
            error.params.emplace_back(text_of(entry->key), value_to_text(entry->value));
    const CodePosition here = current_source_position(call.thread);
    error.file = here.file;
    error.line = here.line;
    // The error is returned as a value and not thrown; it fails only where something requires a
    // plain value.
    return new_error(std::move(error));
}

// A future must already have its result, since the pointer is followed without a test. The
// reference avoids a copy, and is valid only as long as its holder.
const Value& result_of(const Value& value) { return value.is(Kind::future) ? *future_of(value).result() : value; }

Value resolve(HostCall& call) {
    const std::span<const Value> wanted = array_of(call[0]).values();
    // The last is likely to be the last that arrives, so the thread wakes once.
    for (const Value& value : wanted | std::views::reverse) {
        if (!value.is(Kind::future) || future_of(value).result()) continue;
        call.wait_for(value);
        return {};
    }
    // A list of one gives the bare result, not an array of one. An empty list gives an empty
    // array.
    if (wanted.size() == 1) return result_of(wanted[0]);
    Value results = call.heap().new_array(wanted.size());
    for (const Value& value : wanted) array_of(results).push(result_of(value));
    return results;
}

ArrayCell& list_of(HostCall& call) {
    if (!call[0].is(Kind::array)) call.refuse_argument(0, "an array");
    return array_of(call[0]);
}

// Changes the caller's array in place and hands the same array back. Moving the argument out
// passes on its hold without counting up and down.
Value push(HostCall& call) {
    list_of(call).push(std::move(call[1]));
    // A growing array makes no new cell, so its growth is charged here; otherwise it would never
    // bring a collection nearer.
    call.heap().charge(1);
    return std::move(call[0]);
}

// "push" and "queue" are the same function: both add at the end, and the choice between "pop" and
// "dequeue" makes the array a stack or a queue.
constexpr std::pair<std::string_view, Value (*)(HostCall&)> functions[] = {
    {"error", make_error},
    {"iserror", [](HostCall& call) { return Value(call[0].is(Kind::error)); }},
    {"resolve", resolve},
    {"typeof", [](HostCall& call) { return new_text(value_type_name(call[0])); }},
    {"scope", [](HostCall& call) { return call.scope_value(value_to_text(call[0])); }},
    {"push", push},
    {"queue", push},
    {"pop", [](HostCall& call) { return list_of(call).pop(); }},
    {"dequeue", [](HostCall& call) { return list_of(call).dequeue(); }},
};

}  // namespace

void attach_built_in_functions(Engine& engine) {
    engine.declare_host_source(basic2_built_in_file, "vorexbasic");
    for (const auto& [name, code] : functions) engine.attach(name, {code});
}

}  // namespace vorex::basic2
