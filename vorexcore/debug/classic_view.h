// A thread of classic BASIC, as the debugger sees it.
#pragma once
#include "vorexcore/debug/evaluator.h"
#include "vorexcore/syntax/symbol.h"

namespace vorex::debug {

class ProgramDebugger;
class PushedCode;

class ClassicView final : public DebugEvaluator {
public:
    ClassicView(ProgramDebugger& debugger, PushedCode& pushed, ExecContext& context, const SourcePosition& at)
        : debugger(debugger), pushed(pushed), context(context), at(at) {}

    std::vector<StackFrameInfo> call_stack() override;
    std::size_t depth() override;
    /// Those of all the thread's scopes.
    std::vector<VariableInfo> locals() override;
    std::vector<VariableInfo> globals() override;
    /// Every name has a value, if only 0.
    std::optional<VariableInfo> inspect(std::string_view name) override;

    /// What reads as statements runs as a part of the program: an error in it ends that.
    Result<std::string> evaluate_text(std::string_view text) override;
    Result<bool> evaluate_condition(std::string_view expression) override;
    Result<std::string> evaluate_expression(std::string_view expression) override;
    Result<std::string> run_code(std::string_view text) override;

private:
    Result<GameValue> value_of(std::string_view expression);

    ProgramDebugger& debugger;
    PushedCode& pushed;
    ExecContext& context;
    const SourcePosition& at;
};

}  // namespace vorex::debug
