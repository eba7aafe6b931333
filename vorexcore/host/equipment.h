// What a program must have been given before its first statement.
#pragma once
#include <cstdint>
#include <memory>

#include "vorexcore/exec/program.h"
#include "vorexgfx-protocol/channel.h"

namespace vorex {

struct AudioCommand;
struct AudioEvent;
struct VideoCommand;
struct VideoEvent;

/// What a program reaches outside itself.
struct Surroundings {
    std::shared_ptr<SpriteWorld> world;
    std::shared_ptr<GraphicsBackend> screen;
    std::shared_ptr<SystemChannel> system;
    std::shared_ptr<FileLoader> files;
    std::shared_ptr<NetState> net = {};  // none: it plays alone
    std::uint8_t slot = 0;
    std::shared_ptr<MediaBackend<AudioCommand, AudioEvent>> speakers = {};  // none: it has no sound
    std::shared_ptr<MediaBackend<VideoCommand, VideoEvent>> video = {};
};

/// All that builtins and statements rely on, and nothing of a language. Games get it through `equip_program`.
void equip_engine(Program& program, Surroundings surroundings);

}  // namespace vorex
