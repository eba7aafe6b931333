// The debugger for an editor: a line of JSON for each command, and one for each event.
#pragma once
#include <memory>

#include "vorexcore/debug/driver.h"

namespace vorex::debug {

/// When the input ends, the program runs on without stops.
std::unique_ptr<Driver> make_debug_client(std::shared_ptr<DebugTerminal> terminal);

}  // namespace vorex::debug
