#include "vorexcore/basic2/faults.h"

#include <fmt/format.h>

#include <ranges>

#include "vorexbasic/front/names.h"
#include "vorexbasic/vm/thread.h"
#include "vorexcore/exec/context.h"
#include "vorexcore/exec/reports.h"
#include "vorexcore/ops/operation.h"

namespace vorex::basic2 {

Fault worded(const Messages& messages, VorexError error) {
    // The engine's modifiers stand in a namespace for each statement, which no game writes.
    for (auto& [name, text] : error.params)
        if (name == "name" && text.starts_with("options.")) text = name_after_last_dot(text);
    Fault fault{message_text(messages, error), message_tip(messages, error), error.file, std::uint32_t(error.line)};
    if (error.code == "too-many-arguments" &&
        std::ranges::count(ops::op_table(), error.param("name"), &ops::OpSpec::statement))
        fault.tip = "Its options follow `!!` by their names, as in `SET SPRITE 5 !! x(10) y(20)`.";
    return fault;
}

Fault fault_of(const VmThread& thread) {
    constexpr std::size_t most_named = 20;
    Fault fault = worded(*thread.engine.program().messages, thread.error);
    std::size_t callers = 0;
    bool innermost = true;
    for (const CallFrame& frame : thread.calls() | std::views::reverse) {
        const auto [file, line] = position_of(frame);
        if (!line || std::exchange(innermost, false) || ++callers > most_named) continue;
        const std::string_view name =
            frame.routine->function ? frame.routine->function->name.c_str() : "the main program";
        fault.message += fmt::format("\n    called from {} ({}:{})", name, file, line);
    }
    if (callers > most_named) fault.message += fmt::format("\n    and {} more calls", callers - most_named);
    return fault;
}

void report(ExecContext& context, const Fault& fault) {
    SourcePosition at;
    if (!fault.file.empty()) at.file = context.program.file_name(fault.file);
    at.line = fault.line;
    const Locator* const locator = std::exchange(context.locator, nullptr);
    const auto* const position = std::exchange(context.position, &at);
    context.report(reporter, fault.message, fault.tip);
    context.locator = locator;
    context.position = position;
}

void refuse_call(std::string_view reason) {
    constexpr std::string_view shape = "vorex.Mutation";  // as the script languages call it
    std::string said(reason);
    if (const auto at = said.find(shape); at != said.npos) said.replace(at, shape.size(), "MUTATION");
    fail("engine-refused", {{"reason", said}});
}

}  // namespace vorex::basic2
