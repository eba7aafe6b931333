// Statements that load, play and stop sounds, tunes and songs. The server refuses them all.
#include <fmt/format.h>

#include <algorithm>
#include <cmath>

#include "vorexcore/exec/loader.h"
#include "vorexcore/host/families.h"
#include "vorexcore/host/sound/handlers.h"
#include "vorexcore/media/sound/audio_bus.h"
#include "vorexcore/media/sound/instrument_bank.h"
#include "vorexcore/media/sound/music_bank.h"
#include "vorexcore/media/sound/song_hand_over.h"
#include "vorexcore/value/shapes.h"

namespace vorex {
namespace {

using C = AudioCommand;

// Doesn't test whether there is audio; the Needs column of the table below has to see to that.
Result<> send(Call& call, AudioCommand command) { return call.program.audio->send(std::move(command)); }

// For commands without arguments: the table picks the command through the template parameter, so
// each such statement needs only a row.
template <class Command>
Result<> send_plain(Call& call) {
    return send(call, Command{});
}

// The engine's commands hold floats while scripts give doubles. A caller that must refuse infinity
// or NaN has to check the result itself.
float narrow_number(Call& call, Name name, double otherwise = 0) {
    return static_cast<float>(call.number(name, otherwise));
}

// Whatever isn't "in", a missing word included, counts as "out", so the command never carries a
// third value.
std::string direction(Call& call) { return call.word(Name::direction) == "in" ? "in" : "out"; }

// ---- tunes ----

Result<> play(Call& call) {
    // Has to come before the tune, which would otherwise be played with the instruments as the
    // engine last got them.
    TRY(send_changed_instruments(call.program));
    std::string mml = call.text(Name::mml);
    // A background tune is just sent; one in the foreground also takes the stop signal of the
    // running program.
    if (call.flag(Name::background)) return send(call, C::PlayMmlBackground{std::move(mml)});
    return call.program.audio->play_mml(std::move(mml), call.context.stopping);
}

Result<> sound(Call& call) {
    return send(call, C::PlaySound{call.number(Name::frequency), call.number(Name::duration)});
}

// ---- recorded sounds ----

Result<> load_clip(Call& call) {
    const std::string path = call.text(Name::filename), handle = call.text(Name::name);
    return call.program.audio->load_clip(path, handle, call.context.stopping);
}

/// Reports a sound that isn't loaded.
std::optional<std::string> loaded_clip(Call& call) {
    std::string handle = call.text(Name::name);
    if (call.program.audio->is_loaded(handle)) return handle;
    call.refuse(Report::clip_not_loaded, {handle});
    return {};
}

void play_wav(Call& call) {
    const auto handle = loaded_clip(call);
    // loaded_clip has reported it already, so there is nothing to add.
    if (!handle) return;
    C::PlayWav command{*handle, call.flag(Name::loop), narrow_number(call, Name::volume, 1)};
    if (const auto at = call.value(Name::at)) {
        // AT takes a coordinate only. Its first two parts become the pan, and any other kind of
        // value is refused before something plays.
        const auto* place = at->get_if<Coordinate>();
        if (!place) return void(call.refuse(Report::play_at_kind, {kind_name(*at)}));
        command.pan_x = static_cast<float>(place->parts.at(0));
        command.pan_y = static_cast<float>(place->parts.at(1));
    }
    succeeded(call, send(call, std::move(command)));
}

void play_mp3(Call& call) {
    const auto handle = loaded_clip(call);
    if (!handle) return;
    C::PlayMp3 command{*handle, call.flag(Name::loop), narrow_number(call, Name::volume, 1)};
    for (const GameValue& cue : call.list(Name::events_on))
        command.events_on.push_back(static_cast<float>(to_f64(cue)));
    // A section with fewer than two values is passed over, and the clip plays without one.
    if (const auto section = call.list(Name::section); section.size() >= 2) {
        const auto start = static_cast<float>(to_f64(section[0])), end = static_cast<float>(to_f64(section[1]));
        // Checked after the narrowing to float, as the engine gets it: 16777216 to 16777217 is
        // refused because both become 16777216. Written as a negation so that NaN, for which each
        // comparison is false, is refused too.
        if (!(start >= 0 && start < end && std::isfinite(end)))
            return void(call.refuse(Report::mp3_section, {fmt::to_string(start), fmt::to_string(end)}));
        command.section = {start, end};
    }
    // fmax returns the other operand for NaN, so a NaN as well as a negative time becomes 0.
    command.crossfade_secs = std::fmax(narrow_number(call, Name::crossfade), 0.0f);
    succeeded(call, send(call, std::move(command)));
}

void fade_mp3(Call& call) {
    if (const auto handle = loaded_clip(call))
        succeeded(call, send(call, C::FadeMp3{*handle, direction(call), narrow_number(call, Name::duration)}));
}

// Serves WAV and MP3 through the template parameter. Without a name the command carries an empty
// optional, not an empty name.
template <class Stop>
Result<> stop_clip(Call& call) {
    return send(call, Stop{optional_text(call, Name::name)});
}

// Stops the clip before it is freed; if the stop fails, TRY returns and the clip stays loaded.
template <class Stop>
Result<> free_clip(Call& call) {
    TRY(stop_clip<Stop>(call));
    return call.program.audio->free_clip(call.text(Name::name));
}

Result<> set_audio(Call& call) {
    C::SetAudioParams command{call.text(Name::name)};
    // Only what is given is set, so the command leaves the rest empty. A volume out of range is
    // clamped and not refused: 1.5 becomes 1.
    if (call.given(Name::volume)) command.volume = std::clamp(narrow_number(call, Name::volume), 0.0f, 1.0f);
    std::vector<GameValue> pan = call.list(Name::pan);
    // The pan may come as one coordinate or as one or two numbers; a coordinate is unpacked here
    // so that the lines below see numbers either way. The new list is built before the assignment
    // clears the old one, to which `both` points.
    if (const auto* both = pan.size() == 1 ? pan[0].get_if<Coordinate>() : nullptr)
        pan = {both->parts.at(0), both->parts.at(1)};
    if (pan.size() > 0) command.pan_x = static_cast<float>(to_f64(pan[0]));
    if (pan.size() > 1) command.pan_y = static_cast<float>(to_f64(pan[1]));
    return send(call, std::move(command));
}

// ---- songs ----

/// A game need not have a bank of its own, but a file that it names must be there.
bool merge_music_file(Call& call, const std::string& file) {
    MusicBank& bank = MusicBank::of(call.program);
    const auto text = channel_blocking([&] { return call.program.loader->read_text(file); });
    // False tells load_music to stop, after a report. A missing file that the statement didn't
    // name is no fault, and the songs already in the bank are still handed over.
    if (!text) return !call.given(Name::filename) || call.refuse(Report::music_file_unreadable, {file, text.error()});
    const Result<bool> is_new = bank.merge(*text);
    if (!is_new) return call.refuse(Report::music_file_invalid, {file, is_new.error()});
    // A text that brings the bank nothing new isn't sent to the engine again.
    return !*is_new || succeeded(call, send(call, C::LoadMusicBank{*text}));
}

Result<> load_music(Call& call) {
    const std::string file = call.text(Name::filename, MusicBank::own_file);
    const auto song = optional_text(call, Name::song);
    if (!merge_music_file(call, file)) return {};
    TRY(send_changed_instruments(call.program));
    // Without SONG, all songs of the bank are handed over. This has to precede the rendering,
    // which needs the songs, their instruments and their clips in the engine.
    for (const std::string& name : song ? std::vector{*song} : MusicBank::of(call.program).song_names())
        TRY(hand_over_song(call.context, name));
    send_song_clips(call.program, song);
    const Result<> rendered = call.program.audio->prerender_music(song.value_or(""), call.context.stopping);
    // With a named song a failed rendering gets a report of its own; otherwise the plain error
    // goes back to the caller.
    if (rendered || !song) return rendered;
    call.refuse(Report::music_not_rendered, {rendered.error()});
    return {};
}

Result<> play_music(Call& call) {
    TRY(send_changed_instruments(call.program));
    C::PlayMusic command{call.text(Name::song)};
    // Left empty without LOOP, so that a missing option isn't taken for an override to false.
    if (call.given(Name::loop)) command.loop_override = call.flag(Name::loop);
    TRY(hand_over_song(call.context, command.song_name));
    // Reads the song's name from the command, so it must stay ahead of the move below.
    send_song_clips(call.program, command.song_name);
    return send(call, std::move(command));
}

Result<> fade_music(Call& call) {
    const std::string song = call.text(Name::song);
    TRY(hand_over_song(call.context, song));
    return send(call, C::FadeMusic{song, direction(call), narrow_number(call, Name::duration)});
}

// LOADWAV and LOADMP3 share a handler, as do the stop and free pairs by template. The handlers
// without reported<> return nothing and report for themselves. Those that stop, pause or resume
// ask for audio with Needs::audio_quietly, but use it without a test like the others.
constexpr Statement rows[] = {
    {"PLAY", "play", reported<play>, Role::audio, Needs::audio},
    {"SOUND", "sound", reported<sound>, Role::audio, Needs::audio},
    {"BEEP", "beep", reported<send_plain<C::Beep>>, Role::audio, Needs::audio},
    {"STOP PLAY", "stop_play", reported<send_plain<C::StopMml>>, Role::audio, Needs::audio_quietly},
    {"LOADWAV", "loadwav", reported<load_clip>, Role::load, Needs::audio},
    {"LOADMP3", "loadmp3", reported<load_clip>, Role::load, Needs::audio},
    {"PLAYWAV", "playwav", play_wav, Role::audio, Needs::audio},
    {"PLAYMP3", "playmp3", play_mp3, Role::audio, Needs::audio},
    {"FADEMP3", "fademp3", fade_mp3, Role::audio, Needs::audio},
    {"STOPWAV", "stopwav", reported<stop_clip<C::StopWav>>, Role::audio, Needs::audio_quietly},
    {"STOPMP3", "stopmp3", reported<stop_clip<C::StopMp3>>, Role::audio, Needs::audio_quietly},
    {"FREE WAV", "free_wav", reported<free_clip<C::StopWav>>, Role::audio, Needs::audio},
    {"FREE MP3", "free_mp3", reported<free_clip<C::StopMp3>>, Role::audio, Needs::audio},
    {"SET AUDIO", "set_audio", reported<set_audio>, Role::audio, Needs::audio},
    {"LOADMUSIC", "loadmusic", reported<load_music>, Role::load, Needs::audio},
    {"PLAYMUSIC", "playmusic", reported<play_music>, Role::audio, Needs::audio},
    {"FADEMUSIC", "fademusic", reported<fade_music>, Role::audio, Needs::audio},
    {"PAUSEMUSIC", "pausemusic", reported<send_plain<C::PauseMusic>>, Role::audio, Needs::audio_quietly},
    {"RESUMEMUSIC", "resumemusic", reported<send_plain<C::ResumeMusic>>, Role::audio, Needs::audio_quietly},
    {"STOPMUSIC", "stopmusic", reported<send_plain<C::StopMusic>>, Role::audio, Needs::audio_quietly},
};

}  // namespace

const std::span<const Statement> playing_statements = rows;

}  // namespace vorex
