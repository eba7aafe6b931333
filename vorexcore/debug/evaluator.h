// What the debugger sees of a thread that stands at a line: each language answers for itself.
#pragma once
#include <cstddef>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "vorexcore/records/debugging.h"
#include "vorexcore/syntax/symbol.h"
#include "vorexerror/result.h"

namespace vorex::debug {

/// The name of the frame that belongs to no function.
inline constexpr std::string_view main_frame = "(main)";
/// The file that evaluated code is said to come from.
inline constexpr std::string_view evaluated_file = "<debug>";

inline StackFrameInfo frame_at(std::string_view name, const SourcePosition& at) {
    return {std::string(name), at.file ? std::optional(*at.file) : std::nullopt, at.line, at.column};
}

/// One is made for every line that runs, so making it must cost nothing. It is asked only on the thread that made it,
/// with its engine held. What goes wrong is a failure with the language's own words, never a report.
class DebugEvaluator {
public:
    virtual ~DebugEvaluator() = default;

    /// The running calls in the game's own files, the innermost first.
    virtual std::vector<StackFrameInfo> call_stack() = 0;
    /// Grows with each call inside another. While a thread steps, it is asked at every line.
    virtual std::size_t depth() { return call_stack().size(); }

    // Of the innermost frame. The debugger sorts the globals and fills in `scope`.
    virtual std::vector<VariableInfo> locals() = 0;
    virtual std::vector<VariableInfo> globals() = 0;
    virtual std::optional<VariableInfo> inspect(std::string_view name) = 0;

    /// Runs a text in the innermost frame. An expression gives its value as a text; statements give an empty one, and
    /// what they assign stays.
    virtual Result<std::string> evaluate_text(std::string_view text) = 0;
    virtual Result<bool> evaluate_condition(std::string_view expression) = 0;
    /// For a log message.
    virtual Result<std::string> evaluate_expression(std::string_view expression) { return evaluate_text(expression); }
    /// Code that is pushed while the program runs belongs to its top level, wherever the thread happens to be.
    virtual Result<std::string> run_code(std::string_view text) = 0;
};

}  // namespace vorex::debug
