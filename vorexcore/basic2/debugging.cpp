#include "vorexcore/basic2/debugging.h"

#include <fmt/format.h>

#include <utility>

#include "vorexbasic/debug/views.h"
#include "vorexcore/basic2/runner.h"
#include "vorexrecord/json.h"

namespace vorex::basic2 {
namespace {

std::string error_text(const VmThread& thread, const VorexError& error) {
    return message_error_display(*thread.engine.program().messages, error);
}

SourcePosition place_in(Program& program, std::string_view file, std::uint32_t line) {
    return {file.empty() ? nullptr : program.file_name(file), line, 1};
}

VariableInfo info_of(std::string_view name, const Value& value) {
    VariableInfo info{std::string(name), "…", std::string(value_kind_phrase(value)), ""};
    try {
        info.value = value_to_text(value);
    } catch (const VorexError&) {}  // too long to show
    return info;
}

std::vector<VariableInfo> infos_of(const std::vector<VariableView>& variables) {
    std::vector<VariableInfo> infos;
    for (const auto& [name, value] : variables) infos.push_back(info_of(name, value));
    return infos;
}

/// Evaluated code can be ended alone, so it looks at a signal of its own.
Value with_own_stop(VmThread& thread, const ExecContext& context, const Debugger::Evaluation& run) {
    struct Stop {
        ~Stop() { thread.stop = std::move(usual); }
        VmThread& thread;
        std::stop_token usual;
    } const during{thread, std::exchange(thread.stop, context.stopping.token())};
    return run();
}

class Basic2DebuggerView final : public debug::DebugEvaluator {
public:
    Basic2DebuggerView(Runner& runner, VmThread& thread) : runner(runner), thread(thread) {}

    std::vector<StackFrameInfo> call_stack() override {
        std::vector<StackFrameInfo> frames;
        for (const auto& [function, file, line] : debug_frames(thread))
            frames.push_back({function.value_or(std::string(debug::main_frame)), file, line, 1});
        return frames;
    }
    std::vector<VariableInfo> locals() override { return infos_of(debug_locals(thread)); }
    std::vector<VariableInfo> globals() override { return infos_of(debug_globals(thread.engine)); }
    std::optional<VariableInfo> inspect(std::string_view path) override {
        const auto value = debug_path_value(thread, 0, path);
        return value ? std::optional(info_of(path, *value)) : std::nullopt;
    }

    Result<std::string> evaluate_text(std::string_view text) override {
        return caught<std::string>([&] { return shown(evaluate(text)); });
    }
    Result<bool> evaluate_condition(std::string_view expression) override {
        return caught<bool>([&] { return evaluate(fmt::format("({})", expression)).is_true(); });
    }
    Result<std::string> run_code(std::string_view text) override {
        return caught<std::string>([&]() -> Result<std::string> {
            const auto pushed = push_source(thread.engine, std::string(debug_file), text);
            pushed->plain_only = true;
            const RunOutcome outcome = runner.run(*pushed);
            if (outcome == RunOutcome::Failed) throw pushed->error;
            if (outcome == RunOutcome::Finished) return shown(pushed->result);
            vm_thread_close(*pushed);
            return Failure{"the pushed code waits for something, and cannot here"};
        });
    }

private:
    Value evaluate(std::string_view text) {
        return with_own_stop(thread, runner.context,
                             [&] { return debug_evaluate(thread, runner, 0, std::string(text)); });
    }
    static std::string shown(const Value& value) { return value.is_nothing() ? "" : value_to_text(value); }

    template <class Outcome, class Work>
    Result<Outcome> caught(Work work) {
        try {
            return work();
        } catch (const VorexError& error) { return Failure{error_text(thread, error)}; }
    }

    Runner& runner;
    VmThread& thread;
};

/// `x is {x}` becomes `"" + "x is " + (x)`.
std::string log_expression(std::string_view message) {
    std::string expression = R"("")";
    for (const auto& [text, is_expression] : debug::pieces_of(message)) {
        expression += " + ";
        if (is_expression)
            expression += fmt::format("({})", text);
        else
            record::write_quoted(expression, text);
    }
    return expression;
}

}  // namespace

Debugging::Debugging(debug::ProgramDebugger& outer, RunningEngine& engine) : outer(outer), inner(engine) {
    inner.stop_on_error_values = true;
    inner.oversee = [&outer](VmThread& thread, const Debugger::Evaluation& run) {
        Value value;
        ExecContext& context = static_cast<Runner&>(*thread.host).context;
        const auto outcome = outer.evaluate(context, [&] {
            value = with_own_stop(thread, context, run);
            return std::string();
        });
        if (!outcome) throw VorexError{"engine-refused", {{"reason", outcome.error()}}, std::string(debug_file), 1};
        return value;
    };
}

void Debugging::follow_breakpoints() {
    const auto table = outer.breakpoints.snapshot();
    if (std::exchange(followed, table) == table) return;
    inner.clear_breakpoints();
    for (const std::string& file : inner.source_files()) {
        for (const auto& [key, wanted] : *table) {
            if (!debug::breakpoint_matches_file(key, file)) continue;
            Breakpoint placed{wanted->condition, {}, wanted->ignore_count, {wanted, &wanted->hits}};
            if (wanted->log_message) placed.log_message = log_expression(*wanted->log_message);
            inner.set_breakpoint(file, key.line, std::move(placed));
        }
    }
}

void Debugging::before_slice(Runner& runner, VmThread& thread) {
    if (thread.plain_only) return;
    if (!asked) {  // else what the editor has sent since is meant for that stop
        Basic2DebuggerView view(runner, thread);
        const auto [file, line] = current_source_position(thread);
        if (auto reason = outer.attend({outer, runner.context, place_in(runner.host.program, file, line), view})) {
            asked = std::move(reason);
            inner.request_pause();
        }
    }
    // A loop within one line would never come to another.
    if (asked && !asked->value.get_if<vorex::StopReason::Step>() && thread.debugged &&
        !thread.debugged->line_marks.empty())
        thread.debugged->line_marks.back() = {};
    follow_breakpoints();
}

vorex::StopReason Debugging::reason_of(const DebugStop& stop, const VmThread& thread) {
    if (stop.error) return vorex::StopReason::Exception{error_text(thread, *stop.error)};
    if (stop.reason == StopReason::Pause && asked) return *std::exchange(asked, {});
    if (stop.reason == StopReason::Step) return vorex::StopReason::Step{};
    return vorex::StopReason::Breakpoint{};
}

void Debugging::after_slice(Runner& runner, VmThread& thread, RunOutcome outcome) {
    Program& program = runner.host.program;
    for (DebugEvent& event : inner.take_events())
        outer.log(place_in(program, event.file, event.line), std::move(event.text), event.is_error);
    if (outcome == RunOutcome::Finished && thread.debugged && thread.debugged->step) {
        asked = vorex::StopReason::Step{};  // wherever the next line runs
        inner.request_pause();
    }
    if (outcome != RunOutcome::Stopped) return;

    const DebugStop stop = *Debugger::stop_of(thread);
    Basic2DebuggerView view(runner, thread);
    const debug::Order order =
        outer.stop({outer, runner.context, place_in(program, stop.file, stop.line), view}, reason_of(stop, thread));
    if (order == debug::Order::step_into) Debugger::step(thread, StepMode::into);
    if (order == debug::Order::step_over) Debugger::step(thread, StepMode::over);
    if (order == debug::Order::step_out) Debugger::step(thread, StepMode::out);
}

void Debugging::show_uncaught(Runner& runner, VmThread& thread) {
    Basic2DebuggerView view(runner, thread);
    const VorexError& error = thread.error;
    outer.on_uncaught(runner.context, place_in(runner.host.program, error.file, std::uint32_t(error.line)),
                      error_text(thread, error), view);
}

void Debugging::show_failure(Runner& runner, VmThread& thread) {
    Basic2DebuggerView view(runner, thread);
    outer.show_failure(runner.context, view);
}

}  // namespace vorex::basic2
