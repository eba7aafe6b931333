/*
 * Turns one line of JSON into a DebugInput by reading the same text up to three times, each time
 * into a different record; the first failure is returned as the result.
 */
#include "vorexcore/debug/inputs.h"

namespace vorex::debug {

using namespace record;

TABLE(PushRequest, FIELD(push), FIELD(id, omit));
TABLE(BreakpointOptions, FIELD(condition, omit), FIELD(log_message, omit), FIELD(ignore_count, omit));

template <class Record>
static Result<Record> read(std::string_view line) {
    Record made;
    if (auto fault = read_json(line, made)) return Failure{*std::move(fault)};
    return made;
}

Result<DebugInput> read_debug_input(std::string_view line) {
    const Json document = TRY(read<Json>(line));
    const auto* const members = document.value.get_if<std::map<std::string, Json>>();
    DebugInput input;
    // A line with both `push` and `cmd` is taken as a command.
    if (members && members->contains("push") && !members->contains("cmd")) {
        input.request = TRY(read<PushRequest>(line));
        return input;
    }
    DebugCommand command = TRY(read<DebugCommand>(line));
    // The options share one object with the command's members, so the whole line is read again.
    if (members && command.value.get_if<DebugCommand::SetBreakpoint>())
        input.options = TRY(read<BreakpointOptions>(line));
    input.request = std::move(command);
    return input;
}

}  // namespace vorex::debug
