#include "vorexcore/script/invocation.h"

#include <fmt/format.h>

#include "vorexcore/builtins/pseudo_variables.h"
#include "vorexcore/debug/debugger.h"
#include "vorexcore/eval/calls.h"
#include "vorexcore/exec/reports.h"
#include "vorexcore/ops/operation.h"
#include "vorexcore/script/helper.h"
#include "vorexcore/script/output.h"

namespace vorex::script {
namespace {

[[gnu::cold]] Refusal halted() { return {Refusal::halted, worded(Report::python_halted).message}; }

}  // namespace

Invocation::Invocation(Caller& caller, const Entry& entry)
    : intake(caller.session.dialect), caller(caller), entry(entry) {
    if (entry.signature) named.emplace(*entry.signature);
}

// ---- arguments ----

Expected Invocation::expected_at(std::size_t index) const {
    const ops::OpParam& parameter = entry.signature->parameters[index];
    Expected expected{parameter.kind, Expected::plain, &parameter};
    if (parameter.slot == Name::args) expected.form = Expected::separate;
    // A helper's `reads` is about its values of any kind.
    if (entry.helper && parameter.kind == ops::ParamKind::Value) expected.form = entry.helper->reads;
    return expected;
}

bool Invocation::wants_positional() const { return entry.signature && by_position < entry.signature->positional; }

Expected Invocation::expected() const { return wants_positional() ? expected_at(by_position) : Expected{}; }

void Invocation::add(GameValue value) {
    if (named && (wants_positional() || !entry.helper || !entry.helper->takes_more)) {
        named->add(std::move(value));
    } else if (!value.is_set()) {
        // Nothing is there to leave out: what follows moves up, and the count tells the game.
    } else if (unnamed_count < few.size()) {
        few[unnamed_count++] = std::move(value);
    } else {
        if (many.empty()) many.assign(few.begin(), few.end());
        many.push_back(std::move(value));
        ++unnamed_count;
    }
    ++by_position;
}

std::span<const GameValue> Invocation::unnamed() const {
    return many.empty() ? std::span(few).first(unnamed_count) : std::span(many);
}

Invocation::Option Invocation::option(std::string_view name) const {
    if (!entry.signature) return {name};
    auto index = entry.signature->find(name);
    if (!index)
        index = name.ends_with('_') ? entry.signature->find(name.substr(0, name.size() - 1))
                                    : entry.signature->find(std::string(name) + '_');
    return {name, index, index ? expected_at(*index) : Expected{}};
}

void Invocation::set(const Option& option, GameValue value) {
    if (!named)
        intake.refuse(Refusal::type, fmt::format("{}() takes its arguments by position",
                                                 entry.builtin ? script_key(entry.builtin->name) : entry.name));
    else if (option.index)
        named->set(*option.index, std::move(value));
    else
        named->set_named(option.name, std::move(value));
}

// ---- running ----

Answer Invocation::run_builtin() {
    const Builtin& builtin = *entry.builtin;
    if (!builtin.takes(unnamed_count))
        return Failure{
            fmt::format("{}() takes {} arguments ({} given)", script_key(builtin.name), builtin.arity, unnamed_count)};
    return call_builtin(builtin, unnamed(), caller.context);
}

Answer Invocation::run_operation() { return TRY(ops::call_op(caller.context, *entry.operation, *named)); }

Answer Invocation::run_helper() {
    const Helper& helper = *entry.helper;
    HelperCall call(caller, *named, unnamed());
    if (!helper.statement.empty() && !call.may_run(helper.statement)) return {};
    TRY(named->check());
    return helper.run(call);
}

Answer Invocation::run() {
    ExecContext& context = caller.context;
    if (context.stopped()) [[unlikely]]
        return halted();
    if (intake.refusal) [[unlikely]]
        return *std::move(intake.refusal);
    if (!has_stack(context)) [[unlikely]]
        return Refusal{Refusal::recursion, "stack overflow: too much recursion"};

    Answer answer = entry.builtin     ? run_builtin()
                    : entry.operation ? run_operation()
                    : entry.helper    ? run_helper()
                                      : Answer(entry.variable->read(context));
    if (named) context.auto_frame();
    if (context.quiet()) [[likely]]
        return answer;
    caller.context.wait_while_paused();
    if (!context.stopped()) return answer;
    if (auto* const debugger = debug::ProgramDebugger::of(context.program))
        if (const auto view = caller.debug_view()) debugger->show_failure(context, *view);
    return halted();
}

Answer invoke(Caller& caller, const Entry& entry, std::span<const GameValue> positional,
              std::span<const std::pair<std::string_view, GameValue>> options) {
    Invocation call(caller, entry);
    for (const GameValue& value : positional) call.add(value);
    for (const auto& [name, value] : options) call.set(call.option(name), value);
    return call.run();
}

}  // namespace vorex::script
