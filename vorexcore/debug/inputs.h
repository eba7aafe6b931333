// What an editor sends: the commands of the protocol, and what only this client can carry.
#pragma once
#include <string>
#include <string_view>
#include <variant>

#include "vorexcore/records/debugging.h"
#include "vorexerror/result.h"
#include "vorexrecord/json.h"

namespace vorex::debug {

struct PushRequest {
    RECORD(PushRequest)
    std::string push;                // the code
    std::optional<record::Json> id;  // is handed back as it came
};

/// What `set_breakpoint` may say beside its place.
struct BreakpointOptions {
    RECORD(BreakpointOptions)
    std::optional<std::string> condition, log_message;
    std::optional<std::uint64_t> ignore_count;
};

struct DebugInput {
    std::variant<DebugCommand, PushRequest> request;
    BreakpointOptions options = {};
};
/// A failure says why the line doesn't read.
Result<DebugInput> read_debug_input(std::string_view line);

}  // namespace vorex::debug
