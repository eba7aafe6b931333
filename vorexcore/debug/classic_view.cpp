/*
 * Answers a debugger's questions about one thread of classic BASIC. Calls are read straight from
 * the thread's frames and variables from snapshots, while typed text is built into code by the
 * shared PushedCode and run on the thread's own context. Questions about values pass through
 * value_of; evaluate_text tries statements first and falls back on it.
 */
#include "vorexcore/debug/classic_view.h"

#include <utility>

#include "vorexcore/debug/debugger.h"
#include "vorexcore/debug/pushed_code.h"
#include "vorexcore/debug/variables.h"
#include "vorexcore/eval/paths.h"
#include "vorexcore/value/letters.h"

namespace vorex::debug {
namespace {

std::vector<VariableInfo> infos_of(const VariableRecords& variables) {
    std::vector<VariableInfo> infos;
    for (const VariableRecord& variable : variables) infos.push_back(info_of(variable));
    return infos;
}

}  // namespace

std::vector<StackFrameInfo> ClassicView::call_stack() {
    std::vector<StackFrameInfo> frames;
    const SourcePosition* place = &at;
    for (const Frame* call = context.control.frame; call != &context.control.base; call = call->caller) {
        // A frame with neither name nor label is left out, and `place` is kept for the next one
        // that is shown.
        if (!call->function && !call->label) continue;
        frames.push_back(
            frame_at(call->function ? call->function->name->name : *call->label, place ? *place : SourcePosition{}));
        place = call->called_from;
    }
    if (place) frames.push_back(frame_at(main_frame, *place));  // a timer's SUB was called from nowhere
    return frames;
}

std::size_t ClassicView::depth() { return context.call_stack().size(); }

std::vector<VariableInfo> ClassicView::locals() { return infos_of(own_snapshot(debugger, context).variables); }

std::vector<VariableInfo> ClassicView::globals() { return infos_of(shared_globals(context.program)); }

std::optional<VariableInfo> ClassicView::inspect(std::string_view written) {
    auto value = value_of(written);
    if (!value) return {};
    return info_of({upper_case(written), *std::move(value)});
}

Result<GameValue> ClassicView::value_of(std::string_view expression) {
    const PushedCode::Built* const code = TRY(pushed.build(PushedCode::Form::expression, expression, context));
    struct Uncounted {  // the game's next frame comes no sooner for what a FUNCTION does here
        ~Uncounted() { statements = before; }
        std::atomic<std::uint64_t>& statements;
        const std::uint64_t before = statements;
    } for_now{context.statements};
    return PushedCode::run(*code, context);
}

Result<std::string> ClassicView::evaluate_text(std::string_view text) {
    const auto statements = pushed.build(PushedCode::Form::statements, text, context);
    if (!statements) {
        const auto value = value_of(text);
        // When neither form can be worked out, the reader gets the error of the statements, not
        // that of the expression.
        if (!value) return Failure{"parse error: " + statements.error()};
        return display(*value);
    }
    debugger.let_reports_through(context);
    PushedCode::run(**statements, context);
    return {};
}

Result<bool> ClassicView::evaluate_condition(std::string_view expression) { return truthy(TRY(value_of(expression))); }

Result<std::string> ClassicView::evaluate_expression(std::string_view expression) {
    return display(TRY(value_of(expression)));
}

Result<std::string> ClassicView::run_code(std::string_view text) {
    // Puts the base frame and its slots in place of the current ones, so pushed code does not see
    // the locals of the SUB it interrupts. Both must change together, and the destructor brings
    // them back when evaluate_text returns.
    struct AtTopLevel {
        ~AtTopLevel() {
            control.frame = frame;
            control.slots = slots;
        }
        ExecContext::Control& control;
        Frame* const frame = std::exchange(control.frame, &control.base);
        GameValue* const slots = std::exchange(control.slots, control.base.slots);
    } for_now{context.control};
    return evaluate_text(text);
}

}  // namespace vorex::debug
