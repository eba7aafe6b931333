// Functions of songs, instruments, sound and purchases. They have their rows, or a game would take them for arrays and
// variables of its own, and read zeros.
#include "vorexcore/exec/unbuilt.h"

#include <fmt/format.h>

#include "vorexcore/builtins/families.h"
#include "vorexcore/builtins/pseudo_variables.h"
#include "vorexcore/exec/roles.h"

namespace vorex {

namespace {

GameValue unbuilt(const BuiltinCall& call) {
    report_unbuilt(call.context, call.builtin.name);
    return 0;
}

/// The server refuses these, and a program that is alone has no sound.
GameValue load_sound(const BuiltinCall& call) {
    const std::string_view name = call.builtin.name;
    if (call.count() != 2)
        return call.refuse(fmt::format("{} takes 2 arguments (base64, name); got {}", name, call.count()),
                           fmt::format("Example: {}(data$, \"sound\")", name));
    if (refuse_on_server(call.context, name, Report::resource_load_on_server)) return 0;
    if (call.context.program.audio) return unbuilt(call);
    call.context.report(name, Report::audio_missing);
    return 0;
}

GameValue purchase(ExecContext& context) {
    report_unbuilt(context, "PURCHASE");
    return 0;
}

constexpr Builtin rows[] = {
    {"BASE64TOWAV", "base64, name", load_sound, "Whether a sound was loaded from WAV data written in base64.",
     "Resources", Builtin::YES_NO | Builtin::OWN_COUNT},
    {"BASE64TOMP3", "base64, name", load_sound, "Whether a sound was loaded from MP3 data written in base64.",
     "Resources", Builtin::YES_NO | Builtin::OWN_COUNT},
    {"MUSICPLAYING", "", unbuilt, "Whether a song is playing: started, and neither stopped nor paused since.", "Sound",
     Builtin::YES_NO},
    {"MUSICPOSITION", "", unbuilt, "How far the song that plays has got, in ticks.", "Sound"},
    {"MUSICLENGTH", "song", unbuilt, "How long a song is, in ticks.", "Sound"},
    {"SONGCOUNT", "", unbuilt, "How many songs the music bank holds.", "Sound"},
    {"SONGNAME$", "index", unbuilt, "The name of a song by its place among all songs sorted by name, from 0.", "Sound"},
    {"MUSICEXISTS", "song", unbuilt, "Whether the music bank holds a song of this name.", "Sound", Builtin::YES_NO},
    {"MUSICTEMPO", "song", unbuilt, "A song's tempo, in beats a minute.", "Sound"},
    {"MUSICLOOP", "song", unbuilt, "Whether a song starts again when it ends.", "Sound", Builtin::YES_NO},
    {"MUSICBEATS", "song", unbuilt, "How many beats a bar of a song has.", "Sound"},
    {"MUSICBEATUNIT", "song", unbuilt, "Which note is a beat in a song: 4 for a quarter note.", "Sound"},
    {"MUSICPATTERNCOUNT", "song", unbuilt, "How many patterns a song has.", "Sound"},
    {"ARRANGEMENTCOUNT", "song", unbuilt, "How many steps a song's arrangement has.", "Sound"},
    {"MUSICPATTERNNAME$", "song, index", unbuilt,
     "The name of one of a song's patterns by its place among them sorted by name, from 0.", "Sound"},
    {"MUSICPATTERNLENGTH", "song, pattern", unbuilt,
     "How many beats a pattern is set to last, or 0 when it has no length of its own.", "Sound"},
    {"TRACKCOUNT", "song, pattern", unbuilt, "How many tracks a pattern has.", "Sound"},
    {"PATTERNAUDIO$", "song, pattern", unbuilt,
     "The name of the recorded sound under a pattern, or an empty text when it has none.", "Sound"},
    {"PATTERNAUDIOVOLUME", "song, pattern", unbuilt,
     "How loud the recorded sound under a pattern is, 0 to 100, or 0 when it has none.", "Sound"},
    {"TRACKCHANNEL", "song, pattern, index", unbuilt, "The channel a track plays on, 1 to 16.", "Sound"},
    {"TRACKINSTRUMENT", "song, pattern, index", unbuilt, "The number of the instrument that plays a track.", "Sound"},
    {"TRACKVOLUME", "song, pattern, index", unbuilt, "How loud a track is, 0 to 100.", "Sound"},
    {"TRACKPAN", "song, pattern, index", unbuilt, "Where a track sits, from -1 (left) to 1 (right).", "Sound"},
    {"TRACKREPEAT", "song, pattern, index", unbuilt, "Whether a track plays its notes again until the pattern ends.",
     "Sound", Builtin::YES_NO},
    {"TRACKMUTED", "song, pattern, index", unbuilt, "Whether a track is muted.", "Sound", Builtin::YES_NO},
    {"TRACKSOLOED", "song, pattern, index", unbuilt, "Whether a track is soloed.", "Sound", Builtin::YES_NO},
    {"TRACKNOTES$", "song, pattern, index", unbuilt, "What a track plays, written in MML.", "Sound"},
    {"TRACKNAME$", "song, pattern, index", unbuilt, "A track's name, or an empty text when it has none.", "Sound"},
    {"TRACKGENERATOR$", "song, pattern, index", unbuilt,
     "The name of the function that gives a track's notes, or an empty text when it has none.", "Sound"},
    {"ARRANGEMENTPATTERN$", "song, step", unbuilt, "The pattern that a step of the arrangement plays.", "Sound"},
    {"ARRANGEMENTREPEAT", "song, step", unbuilt, "How many times a step of the arrangement plays its pattern.",
     "Sound"},
    {"ARRANGEMENTLAYERCOUNT", "song, step", unbuilt, "How many patterns play alongside a step's own.", "Sound"},
    {"ARRANGEMENTLAYER$", "song, step, layer", unbuilt,
     "The name of a pattern that plays alongside a step's own, by its place, from 0.", "Sound"},
    {"LIPSYNC", "path, sensitivity?", unbuilt,
     "The mouth shapes for a voice recording (WAV or MP3) in time order, each an object with its TIME in seconds and "
     "its SHAPE$.",
     "Sound"},
    {"INSTRUMENTEXISTS", "number", unbuilt, "Whether an instrument of this number can be played.", "Sound",
     Builtin::YES_NO},
    {"CUSTOMINSTRUMENTCOUNT", "", unbuilt, "How many instruments this program has defined or changed.", "Sound"},
    {"CUSTOMINSTRUMENTNUMBER", "index", unbuilt,
     "The number of an instrument this program has defined or changed, by its place among them in ascending order, "
     "from 0.",
     "Sound"},
    {"INSTRUMENTNAME$", "number", unbuilt, "An instrument's name.", "Sound"},
    {"INSTRUMENTVOLUME", "number", unbuilt, "How loud an instrument is; 1 when it does not say.", "Sound"},
    {"INSTRUMENTPAN", "number", unbuilt,
     "Where an instrument sits, from -1 (left) to 1 (right); 0 when it does not say.", "Sound"},
    {"INSTRUMENTPERCUSSION", "number", unbuilt, "Whether an instrument plays as a drum.", "Sound", Builtin::YES_NO},
    {"INSTRUMENTATTACK", "number", unbuilt, "How long a note takes to rise, in seconds.", "Sound"},
    {"INSTRUMENTDECAY", "number", unbuilt, "How long a note takes to fall to the sustain level, in seconds.", "Sound"},
    {"INSTRUMENTSUSTAIN", "number", unbuilt, "The level a held note keeps, 0 to 1.", "Sound"},
    {"INSTRUMENTRELEASE", "number", unbuilt, "How long a note takes to fade once it ends, in seconds.", "Sound"},
    {"INSTRUMENTLAYERCOUNT", "number", unbuilt, "How many layers an instrument has.", "Sound"},
    {"LAYERWAVE$", "number, index", unbuilt,
     "A layer's wave: sine, square, triangle, sawtooth, pulse, noise or custom.", "Sound"},
    {"LAYERVOLUME", "number, index", unbuilt, "How loud a layer is.", "Sound"},
    {"LAYERDETUNE", "number, index", unbuilt, "How far a layer is tuned from the note, in cents.", "Sound"},
    {"LAYEROCTAVE", "number, index", unbuilt, "How many octaves up or down a layer plays.", "Sound"},
    {"LAYERDUTY", "number, index", unbuilt, "A pulse wave's duty cycle; 0 when the layer does not say.", "Sound"},
    {"LAYERFMTARGET", "number, index", unbuilt,
     "The index of the layer that this one modulates, or -1 when it is heard itself.", "Sound"},
    {"LAYERFMDEPTH", "number, index", unbuilt, "How much a layer modulates another; 0 when it does not say.", "Sound"},
    {"LAYERFEEDBACK", "number, index", unbuilt, "How much a layer modulates itself; 0 when it does not say.", "Sound"},
    {"LAYERSAMPLE$", "number, index", unbuilt,
     "The file of a layer's recorded sound, or the sound's name when it came from no file, or an empty text when it "
     "has none.",
     "Sound"},
    {"LAYERBASENOTE", "number, index", unbuilt,
     "The note a layer's sound was recorded at (a MIDI note), or 0 when it has none.", "Sound"},
};

constexpr PseudoVariable variables[] = {
    {"PURCHASE", purchase,
     "The store: whether there is one, who is signed in, and the product that a FOR PURCHASE loop is at.",
     "In-App Purchase"},
};

}  // namespace

const std::span<const Builtin> unbuilt_builtins = rows;
const std::span<const PseudoVariable> unbuilt_variables = variables;

}  // namespace vorex
