#include "vorexcore/host/equipment.h"

#include "vorexcore/builtins/builtin.h"
#include "vorexcore/media/graphics_bus.h"
#include "vorexcore/media/input_state.h"
#include "vorexcore/media/sound/audio_bus.h"
#include "vorexcore/media/sound/instrument_bank.h"
#include "vorexcore/media/sound/music_bank.h"
#include "vorexcore/media/sound/video_bus.h"
#include "vorexcore/net/game_events.h"

namespace vorex {

void equip_engine(Program& program, Surroundings surroundings) {
    program.slot = surroundings.slot;
    program.has_slot = program.server_side = surroundings.net != nullptr;
    if (surroundings.net) program.route_event = route_event;
    program.net = std::move(surroundings.net);
    program.world = std::move(surroundings.world);
    program.system = std::move(surroundings.system);
    program.loader = std::move(surroundings.files);
    program.input = std::make_shared<InputState>();
    program.graphics = std::make_shared<GraphicsBus>(program, std::move(surroundings.screen));
    if (surroundings.speakers) program.audio = std::make_shared<AudioBus>(program, std::move(surroundings.speakers));
    if (surroundings.video) program.video = std::make_shared<VideoBus>(program, std::move(surroundings.video));
    program.music = std::make_shared<MusicBank>();
    program.instruments = std::make_shared<InstrumentBank>();
    register_builtins(program);
}

}  // namespace vorex
