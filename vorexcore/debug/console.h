// The debugger for a person at a terminal; for programs in classic BASIC.
#pragma once
#include <memory>

#include "vorexcore/debug/driver.h"

namespace vorex::debug {

/// It reads only while a thread is stopped, so the game's INPUT can share the terminal. Other threads run on meanwhile.
std::unique_ptr<Driver> make_debug_console(std::shared_ptr<DebugTerminal> terminal);

}  // namespace vorex::debug
