// What a debugger sees of Luau code.
#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "vorexcore/debug/evaluator.h"
#include "vorexcore/lua/engine.h"

namespace vorex::lua {

/// What the marks of a translated file call before a line. Files have them only where a debugger is attached.
int attend_line(lua_State* state, LuaCaller& caller);

/// After an attempt of that caller has failed.
void show_uncaught(LuaCaller& caller, const SourcePosition& at, std::string_view text);

/// Notes which globals are not the game's own. Once, before its first line.
void note_library(lua_State* state);

/// A local of a running function, or one that it has captured.
struct Variable {
    std::string_view name;
    const GameFrame* frame;
    int number;
    bool is_captured;
};
using Variables = std::vector<Variable>;  // each name once, the innermost first

/// The locals of a file's top level count among the globals, as they do for its author.
class LuauFrameView final : public debug::DebugEvaluator {
public:
    explicit LuauFrameView(LuaCaller& caller) : caller(caller) {}

    std::vector<StackFrameInfo> call_stack() override;
    std::size_t depth() override { return frames().size(); }
    std::vector<VariableInfo> locals() override;
    std::vector<VariableInfo> globals() override;
    std::optional<VariableInfo> inspect(std::string_view name) override;
    Result<std::string> evaluate_text(std::string_view text) override;
    Result<bool> evaluate_condition(std::string_view expression) override;
    Result<std::string> run_code(std::string_view text) override;

private:
    const std::vector<GameFrame>& frames();
    /// Those of the top level of a file, if that still runs.
    Variables of_file(std::string_view path);
    Variables of_innermost_file();
    Variables of_innermost_call();
    Variables in_reach();

    /// Runs on a thread of Lua that is its own. A failure is the error's text.
    Result<> attempt(const LuaCaller::Work& work);
    Result<std::string> evaluate(std::string_view text, Variables variables);

    LuaCaller& caller;
    std::optional<std::vector<GameFrame>> own_frames, main_frames;
};

}  // namespace vorex::lua
