// Statements of sound, video, purchases and shaders: their names, and who may run them. Most are refused on the server,
// or need an engine that it doesn't have; the others say that this version can't run them.
#include "vorexcore/exec/unbuilt.h"

#include "vorexcore/host/families.h"

namespace vorex {
namespace {

void unbuilt(Call& call) { report_unbuilt(call.context, call.statement.name); }

constexpr std::size_t no_tip = 2;

template <std::size_t tip>
void no_video(Call& call) {
    call.refuse(Report::video_missing, {}, tip);
}

constexpr Statement rows[] = {
    // Sound.
    {"PLAY", "play", unbuilt, Role::audio, Needs::audio},
    {"SOUND", "sound", unbuilt, Role::audio, Needs::audio},
    {"BEEP", "beep", unbuilt, Role::audio, Needs::audio},
    {"STOP PLAY", "stop_play", unbuilt, Role::audio, Needs::audio_quietly},
    {"LOADWAV", "loadwav", unbuilt, Role::load, Needs::audio},
    {"LOADMP3", "loadmp3", unbuilt, Role::load, Needs::audio},
    {"PLAYWAV", "playwav", unbuilt, Role::audio, Needs::audio},
    {"PLAYMP3", "playmp3", unbuilt, Role::audio, Needs::audio},
    {"FADEMP3", "fademp3", unbuilt, Role::audio, Needs::audio},
    {"STOPWAV", "stopwav", unbuilt, Role::audio, Needs::audio_quietly},
    {"STOPMP3", "stopmp3", unbuilt, Role::audio, Needs::audio_quietly},
    {"FREE WAV", "free_wav", unbuilt, Role::audio, Needs::audio},
    {"FREE MP3", "free_mp3", unbuilt, Role::audio, Needs::audio},
    {"SET AUDIO", "set_audio", unbuilt, Role::audio, Needs::audio},
    {"LOADMUSIC", "loadmusic", unbuilt, Role::load, Needs::audio},
    {"PLAYMUSIC", "playmusic", unbuilt, Role::audio, Needs::audio},
    {"FADEMUSIC", "fademusic", unbuilt, Role::audio, Needs::audio},
    {"PAUSEMUSIC", "pausemusic", unbuilt, Role::audio, Needs::audio_quietly},
    {"RESUMEMUSIC", "resumemusic", unbuilt, Role::audio, Needs::audio_quietly},
    {"STOPMUSIC", "stopmusic", unbuilt, Role::audio, Needs::audio_quietly},
    {"SETINSTRUMENTWAV", "setinstrumentwav", unbuilt, Role::audio, Needs::audio},
    {"INSTRUMENTMODE", "instrumentmode", unbuilt, Role::audio, Needs::audio},
    // Instruments.
    {"INSTRUMENT", "instrument", unbuilt, Role::load},
    {"SET INSTRUMENT", "set_instrument", unbuilt, Role::load},
    {"SET INSTRUMENT LAYER", "set_instrument_layer", unbuilt, Role::load},
    {"CREATE INSTRUMENT LAYER", "create_instrument_layer", unbuilt, Role::load},
    {"DELETE INSTRUMENT LAYER", "delete_instrument_layer", unbuilt, Role::load},
    {"DELETE INSTRUMENT", "delete_instrument", unbuilt, Role::load},
    {"APPLY INSTRUMENT", "apply_instrument", unbuilt, Role::load},
    {"LOADINSTRUMENTS", "loadinstruments", unbuilt, Role::load},
    {"SAVEINSTRUMENTS", "saveinstruments", unbuilt, Role::load},
    // Songs.
    {"MUSIC", "music", unbuilt},
    {"SET MUSIC", "set_music", unbuilt},
    {"SET MUSIC PATTERN", "set_music_pattern", unbuilt},
    {"CREATE MUSIC PATTERN", "create_music_pattern", unbuilt},
    {"DELETE MUSIC PATTERN", "delete_music_pattern", unbuilt},
    {"CREATE TRACK", "create_track", unbuilt},
    {"SET TRACK", "set_track", unbuilt},
    {"DELETE TRACK", "delete_track", unbuilt},
    {"MUTE TRACK", "mute_track", unbuilt},
    {"UNMUTE TRACK", "mute_track", unbuilt},
    {"SOLO TRACK", "solo_track", unbuilt},
    {"UNSOLO TRACK", "solo_track", unbuilt},
    {"SET ARRANGEMENT", "set_arrangement", unbuilt},
    {"ADD ARRANGEMENT", "add_arrangement", unbuilt},
    {"INSERT ARRANGEMENT", "insert_arrangement", unbuilt},
    {"DELETE ARRANGEMENT", "delete_arrangement", unbuilt},
    {"DELETE MUSIC", "delete_music", unbuilt},
    {"APPLY MUSIC", "apply_music", unbuilt},
    // Video.
    {"LOADVIDEO", "loadvideo", no_video<0>, Role::load},
    {"PLAYVIDEO", "playvideo", no_video<1>},
    {"PAUSEVIDEO", "pausevideo", no_video<no_tip>},
    {"RESUMEVIDEO", "resumevideo", no_video<no_tip>},
    {"SEEKVIDEO", "seekvideo", no_video<no_tip>},
    {"STOPVIDEO", "stopvideo", no_video<no_tip>},
    {"WAITVIDEO", "waitvideo", no_video<no_tip>},
    // Purchases.
    {"PURCHASE NEW", "purchase_new", unbuilt, Role::purchase},
    {"PURCHASE RESTORE", "purchase_restore", unbuilt, Role::purchase},
    {"PURCHASE LOGIN", "purchase_login", unbuilt, Role::purchase},
    {"PURCHASE LOGOUT", "purchase_logout", unbuilt, Role::purchase},
    {"FOR PURCHASE", "for_purchase", unbuilt},
    // Shaders.
    {"SHADER", "shader", unbuilt},
};

}  // namespace

const std::span<const Statement> unbuilt_statements = rows;

}  // namespace vorex
