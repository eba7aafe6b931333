// Sounds, videos and gamepads.
#include "vorexcore/ops/table/families.h"
#include "vorexcore/ops/table/shared.h"

namespace vorex::ops::table {
namespace {

// The words gamepad_dpad accepts for `mode`. gamepad_dpad_takes hands this array over as the
// choices, while its help text spells the same three words out by hand, so a new mode has to go
// into both.
constexpr std::string_view dpad_modes[] = {"joystick", "buttons", "drag"};

// The kind K::Number carries no unit, so the help text has to name it. Units differ between ops
// here: a tone lasts ticks, an MP3 fade seconds and a rumble milliseconds.
constexpr OpParam sound_takes[] = {
    {"frequency", K::Number, "How high it is, in Hz.", REQUIRED},
    {"duration", K::Number, "How long it lasts, in ticks.", REQUIRED},
};

// loadwav and loadmp3 both use this list, so an edit here changes both ops.
constexpr OpParam loadwav_takes[] = {
    {"filename", K::Text, "The file, in the game folder.", REQUIRED},
    loaded_name_param,
};

// `loop` is a number here but a K::TrueFalse in playmp3_takes, so the two lists can't be merged as
// they stand.
constexpr OpParam playwav_takes[] = {
    {"name", K::Text, "The sound.", REQUIRED},
    {"loop", K::Number, "Anything but 0 plays it over and over."},
    {"volume", K::Number, "How loud, 0-1."},
    {"at", K::Coordinate, "Where it comes from: `(x, y)`, x from -1 (left) to 1 (right) (`AT`)."},
};

// `name` is not REQUIRED because leaving it out is how a caller stops every sound. stopwav and
// stopmp3 share the list, so requiring it would take that form away from both.
constexpr OpParam stopwav_takes[] = {{"name", K::Text, "Which one."}};

constexpr OpParam free_wav_takes[] = {which_one_param};

constexpr OpParam playmp3_takes[] = {
    {"name", K::Text, "The sound.", REQUIRED},
    {"loop", K::TrueFalse, "Play it over and over."},
    {"volume", K::Number, "How loud, 0-1."},
    {"section", K::Range, "Play only this part of it, `start ... end` in seconds (`SECTION`)."},
    {"crossfade", K::Number, "Blend its end into its start over this many seconds (`CROSSFADE`)."},
    {"events_on", K::List, "Times, in seconds, that fire an event as it plays (`EVENTSON`)."},
};

constexpr OpParam fademp3_takes[] = {
    {"direction", K::Text, R"("in" or "out" (`IN` / `OUT`).)", REQUIRED, directions},
    {"name", K::Text, "The sound.", REQUIRED},
    {"duration", K::Number, "How long the fade takes, in seconds.", REQUIRED},
};

constexpr OpParam set_audio_takes[] = {
    {"name", K::Text, "A WAV, an MP3 or the music.", REQUIRED},
    {"volume", K::Number, "How loud, 0-1 (`VOLUME`)."},
    {"pan", K::NumberOrCoordinate, "From -1 (left) to 1 (right), or `(x, y)` (`PAN`)."},
};

constexpr OpParam loadvideo_takes[] = {
    {"filename", K::Text, "The file (MP4 or WebM), in the game folder.", REQUIRED},
    loaded_name_param,
};

constexpr OpParam playvideo_takes[] = {
    {"name", K::Text, "The video.", REQUIRED},
    {"layer", K::Number, "The layer it plays on."},
    {"loop", K::TrueFalse, "Play it over and over (`LOOP`)."},
    {"mute", K::TrueFalse, "Play it without its sound (`MUTE`)."},
};

// Shared by pausevideo, resumevideo, stopvideo and waitvideo. Unlike stopwav_takes it requires the
// name, so these ops have no form that means every video.
constexpr OpParam pausevideo_takes[] = {{"name", K::Text, "The video.", REQUIRED}};

// `seconds` counts from the start of the video, not from where it is now: asking for 10 twice
// names the same place both times.
constexpr OpParam seekvideo_takes[] = {
    {"name", K::Text, "The video.", REQUIRED},
    {"seconds", K::Number, "How far from its start, in seconds.", REQUIRED},
};

// Nothing is marked REQUIRED, since what a call needs depends on its form: `strength`, or `low`
// with `high`, each with a duration, or `stop` without them. rumble_refuses enforces those
// combinations.
constexpr OpParam rumble_takes[] = {
    {"strength", K::Number, "How hard both motors run, 0-1 (`STRENGTH`)."},
    {"low", K::Number, "How hard the heavy, slow motor runs, 0-1 (`LOW`)."},
    {"high", K::Number, "How hard the light, fast motor runs, 0-1 (`HIGH`)."},
    {"duration", K::Number, "How long, in milliseconds (`DURATION`)."},
    {"player", K::Number, "Which gamepad (`PLAYER`)."},
    {"stop", K::TrueFalse, "Stop rumbling (`STOP`)."},
};
// Each entry pairs a test, true when the call must be turned down, with the message for the
// caller. `player` is in none of the tests, so it can go with any form.
constexpr Refusal rumble_refuses[] = {
    {[](const Given& given) {
         // Stopping has no strength or length, so `stop` excludes all four of these.
         return given[N::stop] && (given[N::strength] || given[N::low] || given[N::high] || given[N::duration]);
     },
     "rumble(stop=True) takes no strength, motors or duration"},
    {[](const Given& given) {
         // Without `stop`, exactly one way of setting the motors must be used. strength=0.5
         // passes; strength=0.5 with low=1 fails the first half; low=1 alone counts 1 instead of 2
         // and fails the second half, as does a call with no motor value, which counts 0.
         return !given[N::stop] && ((given[N::strength] && (given[N::low] || given[N::high])) ||
                                    (!given[N::strength] && given.count({N::low, N::high}) != 2));
     },
     "rumble() takes strength=, or low= and high= together, or stop=True"},
    {none_of<N::stop, N::duration>, "rumble() needs a duration (milliseconds)"},
};

constexpr OpParam gamepad_map_takes[] = {
    {"button", K::Text, R"(The button: "A", "UP", "START" …)", REQUIRED},
    {"key", K::Text, "The key it presses.", REQUIRED},
};

constexpr OpParam gamepad_dpad_takes[] = {
    {"mode", K::Text, R"("joystick", "buttons" or "drag".)", REQUIRED, dpad_modes},
};

constexpr OpParam gamepad_alpha_takes[] = {{"alpha", K::Number, "Opacity, 0-1.", REQUIRED}};

// `enabled` and `at` are both optional here because a call gives one or the other;
// gamepad_button_refuses checks that.
constexpr OpParam gamepad_button_takes[] = {
    {"button", K::Text, R"(The button: "A", "UP", "START" …)", REQUIRED},
    {"enabled", K::TrueFalse, "Show the button, or hide it when given off (`ON` / `OFF`)."},
    {"at", K::Coordinate, "Where it goes: `(x, y)`, 0-1 across the screen (`AT`)."},
};
constexpr Refusal gamepad_button_refuses[] = {
    {[](const Given& given) {
         // True when both are given or neither is. Off is a request of its own, to hide the
         // button, so `enabled` is tested with at_all, as `loop` is in set_music_refuses.
         return (given.at_all(N::enabled) && given[N::at]) || (!given.at_all(N::enabled) && !given[N::at]);
     },
     "gamepad_button() takes enabled (ON/OFF) or at= (AT): one of them"},
};

constexpr OpParam gamepad_setimage_takes[] = {
    {"button", K::Text, R"(The button: "A", "UP", "START" …)", REQUIRED},
    {"image", K::Text, "A loaded image.", REQUIRED},
};

// A row holds the op's name, its help, its parameters, a number and its refusals; what an op
// doesn't need at the end is left off. The number is never larger than the parameter list: playwav
// has 3 for four entries, leaving out `at`. Reordering a list therefore changes which entries fall
// within it.
constexpr OpSpec rows[] = {
    {{"beep", "Play a short beep."}},
    {{"sound", "Play a tone.", sound_takes, 2}},
    {{"loadwav", "Load a WAV sound under a name.", loadwav_takes, 2}},
    {{"playwav", "Play a loaded WAV sound.", playwav_takes, 3}},
    {{"stopwav", "Stop a WAV sound, or every one when `name` is omitted.", stopwav_takes, 1}},
    {{"free_wav", "Stop a WAV sound and free it.", free_wav_takes, 1}},
    {{"loadmp3", "Load an MP3 sound under a name.", loadwav_takes, 2}},
    {{"playmp3", "Play a loaded MP3 sound.", playmp3_takes, 3}},
    {{"fademp3", "Fade an MP3 sound in or out.", fademp3_takes, 3}},
    {{"stopmp3", "Stop an MP3 sound, or every one when `name` is omitted.", stopwav_takes, 1}},
    {{"free_mp3", "Stop an MP3 sound and free it.", free_wav_takes, 1}},
    {{"set_audio", "Change how loud a sound plays and where it comes from, as it plays.", set_audio_takes, 1}},
    {{"loadvideo", "Load a video under a name.", loadvideo_takes, 2}},
    {{"playvideo", "Play a loaded video.", playvideo_takes, 2}},
    {{"pausevideo", "Pause a video.", pausevideo_takes, 1}},
    {{"resumevideo", "Go on with a paused video.", pausevideo_takes, 1}},
    {{"stopvideo", "Stop a video.", pausevideo_takes, 1}},
    {{"seekvideo", "Jump to a place in a video.", seekvideo_takes, 2}},
    {{"waitvideo", "Wait until a video has finished.", pausevideo_takes, 1}},
    {{"rumble",
      "Make a gamepad rumble: both motors at one `strength`, or each at its own (`low` and `high`), or `stop` it.",
      rumble_takes, 0, rumble_refuses}},
    {{"gamepad_on", "Show the on-screen gamepad."}},
    {{"gamepad_off", "Hide the on-screen gamepad."}},
    {{"gamepad_physical_on", "Deliver a real gamepad's buttons as keys."}},
    {{"gamepad_physical_off", "Stop reading real gamepads."}},
    {{"gamepad_reset", "Forget which key each gamepad button presses."}},
    {{"gamepad_map", "Choose the key that a gamepad button presses.", gamepad_map_takes, 2}},
    {{"gamepad_dpad", "Choose how the on-screen d-pad works.", gamepad_dpad_takes, 1}},
    {{"gamepad_alpha", "Set how solid the on-screen gamepad looks.", gamepad_alpha_takes, 1}},
    {{"gamepad_button", "Show, hide or move a button of the on-screen gamepad.", gamepad_button_takes, 2,
      gamepad_button_refuses}},
    {{"gamepad_setimage", "Show an image as a button of the on-screen gamepad.", gamepad_setimage_takes, 2}},
};

}  // namespace

// The span only points at `rows`, which has static storage and so outlives every use. constinit
// guarantees it is set at compile time, before other files' run-time initializers could read it.
constinit const std::span<const OpSpec> media = rows;

}  // namespace vorex::ops::table
