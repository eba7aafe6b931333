// A program from its making to its end: the same in a slot of the server and alone.
#pragma once
#include <memory>
#include <string>
#include <string_view>

#include "vorexcore/exec/language.h"
#include "vorexcore/exec/program.h"
#include "vorexcore/exec/system.h"
#include "vorexcore/host/equipment.h"

namespace vorex {

class WorldTicker;

/// Gives a new program of any language all that its statements and saved patterns rely on.
void equip_program(Program& program, Surroundings surroundings);

/// Runs the game on the calling thread, with the program's turns and the events of its slot beside it. Whatever
/// happens, the program has ended afterwards and none of its threads is left.
void run_program(const LoadedProgram& loaded, Program& program, WorldTicker& ticker);

/// The lines of the log for a program's fault, without the last one's end.
std::string log_lines(const ProgramError& error, std::string_view whose = "Host");

}  // namespace vorex
