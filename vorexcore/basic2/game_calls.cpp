/*
 * Carries values and failures between natives and the shared runtime. The conversions turn a
 * program's value into a runtime copy, and the two runners take runtime values and give one back.
 * Failures leave as exceptions rather than results: refuse_call for what is wrong with the call,
 * Halt when the thread has to end.
 */
#include "vorexcore/basic2/game_calls.h"

#include <fmt/format.h>

#include "vorexcore/basic2/runner.h"
#include "vorexcore/exec/reports.h"
#include "vorexcore/script/invocation.h"

namespace vorex::basic2 {

GameValue converted(const Value& value, std::string_view what, Wanted wanted) {
    auto copy = basic2_to_game_value(value, wanted);
    if (!copy) refuse_call(fmt::format("{} must be {}", what, copy.error()));
    return *std::move(copy);
}

GameValue converted_if_given(const Value& value, std::string_view what) {
    return value.is_nothing() ? GameValue::unset() : converted(value, what);
}

GameValue converted_or(const Value& value, std::string_view reason) {
    auto copy = basic2_to_game_value(value);
    if (!copy) refuse_call(reason);
    return *std::move(copy);
}

Wanted wanted_for(ops::ParamKind kind) {
    switch (kind) {
        case ops::ParamKind::TrueFalse: return Wanted::yes_no;
        case ops::ParamKind::Mutation: return Wanted::shape;
        case ops::ParamKind::List: return Wanted::list;
        default: return Wanted::anything;
    }
}

GameValue run_operation(HostCall& call, const ops::OpSpec& operation, ops::OpArgs& arguments) {
    ExecContext& context = context_of(call);
    auto result = ops::call_op(context, operation, arguments);
    // Asked before the result is looked at, so that a stopped thread halts and does not turn its
    // failure into a refusal.
    if (context.stopped()) throw Halt();
    if (!result) refuse_call(result.error());
    return *std::move(result);
}

GameValue run_helper(HostCall& call, std::string_view name, std::initializer_list<GameValue> positional,
                     std::initializer_list<std::pair<std::string_view, GameValue>> options) {
    // The name has to be that of an entry, as what find_entry gives is dereferenced directly.
    script::Answer answer = script::invoke(Runner::of(call), *script::find_entry(name), positional, options);
    if (!answer.refusal) return std::move(answer.value);
    // A halted refusal ends the thread, as a stopped context does in run_operation; the other
    // kinds refuse the call with their text.
    if (answer.refusal->kind == script::Refusal::halted) throw Halt();
    refuse_call(answer.refusal->text);
}

void refuse_in_memory_buffer(HostCall& call, std::string_view statement) {
    ExecContext& context = context_of(call);
    if (!context.drawing.memory_buffer) return;
    context.report(Report::memorybuffer_statement, {statement});
    throw Halt();
}

}  // namespace vorex::basic2
