/*
 * Calls the host's functions for a program, with or without a frame of their own. Both steps end
 * in run_native, which screens the arguments, runs the code directly or through the thread's host,
 * and stores the answer. If the code asked to wait, the arguments stay untouched, since the same
 * step runs again later.
 */
#include "vorexbasic/vm/host_call.h"

#include <ranges>

#include "vorexbasic/vm/engine.h"
#include "vorexbasic/vm/steps.h"
#include "vorexerror/ascii.h"

namespace vorex::basic2 {

const Value& HostCall::scope_value(std::string_view keyword) const {
    const std::string wanted = small_letters(keyword);
    // Scopes are searched from the last opened, so an inner block hides an outer one with the same
    // keyword.
    for (const auto& [name, value] : thread.scopes | std::views::reverse)
        if (name == wanted) return value;
    fail("outside-block", {{"function", function.name}, {"block", capital_letters(keyword)}});
}

void HostCall::refuse_argument(std::size_t place, std::string_view expected) const {
    fail("argument-type", {{"name", function.name},
                           {"expected", expected},
                           {"param", function.parameters[place]},
                           {"type", value_kind_phrase(arguments[place])}});
}

namespace steps {
namespace {

void screen_all(const Basic2Function& function, std::span<const Value> values) {
    // Errors pass if the function accepts errors, and other values that aren't plain pass if it
    // accepts futures.
    for (const Value& value : values)
        if (!value.is_plain() && !(value.is(Kind::error) ? function.accepts_errors : function.accepts_futures))
            require_plain(value);
}

/// Uses the arguments up, unless the function has to wait.
Then run_native(VmThread& thread, const Basic2Function& function, std::span<Value> arguments, Value& result) {
    screen_all(function, arguments);
    // The rest parameter is a single array, so its items need a screening of their own.
    if (function.rest_index) screen_all(function, array_of(arguments[*function.rest_index]).values());

    HostCall call{thread, thread.engine.language.native(*function.host_number), function, arguments};
    Value answer = call.native.touches_game ? thread.host->call_in_game(call) : call.native.run(call);
    // The answer is dropped, and the arguments are not cleared because the repeated call needs
    // them.
    if (thread.awaited.is(Kind::future)) return Then::wait;
    // The result may share a register with the first argument, so clearing has to come before
    // storing.
    for (Value& argument : arguments) argument.clear();
    result = std::move(answer);

    // The hook is asked only about errors, and not on a thread that is marked plain_only.
    StepHook* const hook = result.is(Kind::error) && !thread.plain_only ? thread.engine.hook : nullptr;
    return hook && hook->stops_after_error(thread, error_of(result)) ? Then::stop : Then::next;
}

}  // namespace

// With exactly its parameters, a host function needs no frame.
Then call_native(VmThread& thread, const Step& step) {
    const Routine& callee = *thread.engine.code().routines[step.b];
    // Any other count leaves defaults or a fault to be dealt with, and a function without host
    // code has steps to run. Both need a real frame.
    if (callee.plain_count != step.c || !callee.function->host_number) return call_function(thread, step);
    Value& first = thread.operand(step.a);
    // The arguments are used where they lie, and the answer replaces the first, just as a return
    // from a frame would leave it.
    return run_native(thread, *callee.function, {&first, callee.parameters}, first);
}

Then host(VmThread& thread, const Step& step) {
    // Here a frame has been entered, so its base is where the bound parameters start.
    const Routine& routine = *thread.frame->routine;
    return run_native(thread, *routine.function, {thread.frame->base, routine.parameters}, thread.operand(step.a));
}

}  // namespace steps
}  // namespace vorex::basic2
