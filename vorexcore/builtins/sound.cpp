// Functions of recorded sound and of the music that plays.
#include <fmt/format.h>

#include "vorexcore/builtins/families.h"
#include "vorexcore/exec/context.h"
#include "vorexcore/exec/loader.h"
#include "vorexcore/exec/reports.h"
#include "vorexcore/exec/roles.h"
#include "vorexcore/media/sound/audio_bus.h"
#include "vorexcore/media/sound/lipsync.h"
#include "vorexcore/media/sound/song_hand_over.h"
#include "vorexcore/value/array.h"
#include "vorexcore/value/object.h"

namespace vorex {
namespace {

template <AudioFormat format>
GameValue load_sound(const BuiltinCall& call) {
    const std::string_view name = call.builtin.name;
    if (call.count() != 2)
        return call.refuse(fmt::format("{} takes 2 arguments (base64, name); got {}", name, call.count()),
                           fmt::format("Example: {}(data$, \"sound\")", name));
    if (refuse_on_server(call.context, name, Report::resource_load_on_server)) return 0;
    const auto& audio = call.context.program.audio;
    if (!audio) {
        call.context.report(name, Report::audio_missing);
        return 0;
    }
    const Result<> loaded = audio->load_base64(call.text(1), call.text(0), format, call.context.stopping);
    return loaded ? GameValue(1) : call.refuse(loaded.error(), {});
}

GameValue music_playing(const BuiltinCall& call) {
    const auto& audio = call.context.program.audio;
    return audio && audio->is_music_playing() ? 1 : 0;
}

GameValue music_position(const BuiltinCall& call) {
    const auto& audio = call.context.program.audio;
    if (!audio) return 0;
    const auto ticks = audio->music_position(call.context.stopping);
    return std::int64_t{ticks ? *ticks : 0};
}

GameValue music_length(const BuiltinCall& call) {
    Program& program = call.context.program;
    const std::string song = display(call[0]);
    if (const auto handed = hand_over_song(call.context, song); !handed) return call.refuse(handed.error(), {});
    send_song_clips(program, song);
    if (!program.audio)
        return call.refuse("there is no audio engine to measure the song",
                           "MUSICLENGTH needs a player's audio engine; this interpreter was started without one.");
    const auto ticks = program.audio->music_length(song, call.context.stopping);
    if (ticks) return std::int64_t{*ticks};
    return call.refuse(fmt::format("could not measure \"{}\": {}", song, ticks.error()),
                       "Load the song first (LOADMUSIC), and check its name.");
}

GameValue lipsync(const BuiltinCall& call) {
    const auto refuse = [&](std::string_view message, std::string_view hint) {
        return call.refuse(message, hint, make_list({}));
    };
    if (call.count() == 0)
        return refuse("Missing required path argument", "Usage: LIPSYNC(path$) or LIPSYNC(path$, sensitivity)");
    const std::string path = display(call[0]);
    const float sensitivity = call.count() > 1 && call[1].is_number() ? static_cast<float>(call.number(1)) : 0.5f;
    const auto file = channel_blocking([&] { return call.context.program.loader->read(path); });
    if (!file) return refuse("Failed to read audio file: " + file.error(), "Provide a path to a WAV or MP3 file");
    const auto cues = channel_blocking([&] { return analyse_lipsync(*file, sensitivity, call.context.stopping); });
    if (!cues) return refuse(cues.error(), "Supported formats: WAV, MP3");

    std::vector<GameValue> track;
    for (const MouthCue& cue : *cues)
        track.push_back(make_object({{"TIME", double{cue.seconds}}, {"SHAPE$", std::string(1, cue.shape)}}));
    return make_list(std::move(track));
}

constexpr Builtin rows[] = {
    {"BASE64TOWAV", "base64, name", load_sound<AudioFormat::Wav>,
     "Whether a sound was loaded from WAV data written in base64.", "Resources", Builtin::YES_NO | Builtin::OWN_COUNT},
    {"BASE64TOMP3", "base64, name", load_sound<AudioFormat::Mp3>,
     "Whether a sound was loaded from MP3 data written in base64.", "Resources", Builtin::YES_NO | Builtin::OWN_COUNT},
    {"MUSICPLAYING", "", music_playing, "Whether a song is playing: started, and neither stopped nor paused since.",
     "Sound", Builtin::YES_NO},
    {"MUSICPOSITION", "", music_position, "How far the song that plays has got, in ticks.", "Sound"},
    {"MUSICLENGTH", "song", music_length, "How long a song is, in ticks.", "Sound"},
    {"LIPSYNC", "path, sensitivity?", lipsync,
     "The mouth shapes for a voice recording (WAV or MP3) in time order, each an object with its TIME in seconds and "
     "its SHAPE$.",
     "Sound"},
};

}  // namespace

const std::span<const Builtin> sound_builtins = rows;

}  // namespace vorex
