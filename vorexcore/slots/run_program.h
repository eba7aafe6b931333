// A program from its making to its end: the same in a slot of the server and alone.
#pragma once
#include <memory>
#include <string>

#include "vorexcore/exec/language.h"
#include "vorexcore/exec/program.h"
#include "vorexcore/exec/system.h"
#include "vorexgfx-protocol/channel.h"

namespace vorex {

class WorldTicker;

/// What a program reaches outside itself.
struct Surroundings {
    std::shared_ptr<SpriteWorld> world;
    std::shared_ptr<GraphicsBackend> screen;
    std::shared_ptr<SystemChannel> system;
    std::shared_ptr<FileLoader> files;
    std::shared_ptr<NetState> net = {};  // none: it plays alone
    std::uint8_t slot = 0;
};

/// Gives a new program all that its statements rely on.
void equip_program(Program& program, Surroundings surroundings);

/// Runs the game on the calling thread, with the program's turns and the events of its slot beside it. Whatever
/// happens, the program has ended afterwards and none of its threads is left.
void run_program(const LoadedProgram& loaded, Program& program, WorldTicker& ticker);

/// The lines of the log for a program's fault, without the last one's end.
std::string log_lines(const ProgramError& error);

}  // namespace vorex
