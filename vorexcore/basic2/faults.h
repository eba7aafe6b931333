// From an error of the language to the report that a game's author reads.
#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "vorexbasic/errors/messages.h"
#include "vorexcore/exec/reports.h"

namespace vorex {
class ExecContext;
}

namespace vorex::basic2 {

class VmThread;

inline constexpr std::string_view reporter = "VOREX BASIC";

struct Fault {
    std::string message;
    std::optional<std::string> tip;
    std::string file;
    std::uint32_t line = 0;
};
Fault worded(const Messages& messages, VorexError error);
/// The error of a thread that has failed, with a line for each of the innermost calls around it.
Fault fault_of(const VmThread& thread);
/// Ends the program.
void report(ExecContext& context, const Fault& fault);

/// For natives: fails with "engine-refused", whose message is the reason itself.
[[noreturn]] void refuse_call(std::string_view reason);

}  // namespace vorex::basic2
