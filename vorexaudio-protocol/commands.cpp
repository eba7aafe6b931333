#include "vorexaudio-protocol/commands.h"

#include "vorexrecord/binary.h"

namespace vorex {

using namespace record;

// Optional values that the payload spreads over plain fields: first whether it is there, then its parts.
struct PlayMp3Payload {
    RECORD(PlayMp3Payload)
    std::string name;
    bool looping = false;
    float volume = 0;
    std::vector<float> events_on;
    bool has_section = false;
    float start = 0, end = 0, crossfade_secs = 0;
};
TABLE(PlayMp3Payload, FIELD(name, 1), FIELD(looping, 2), FIELD(volume, 3), FIELD(events_on, 4), FIELD(has_section, 5),
      FIELD(start, 6), FIELD(end, 7), FIELD(crossfade_secs, 8));

static void spread_section(BinaryWriter& out, const void* from) {
    const auto& play = *static_cast<const AudioCommand::PlayMp3*>(from);
    const auto [start, end] = play.section.value_or(std::array<float, 2>{});
    out.message(PlayMp3Payload{play.name, play.looping, play.volume, play.events_on, play.section.has_value(), start,
                               end, play.crossfade_secs});
}

struct SetInstrumentWavPayload {
    RECORD(SetInstrumentWavPayload)
    uint32_t instrument = 0;
    bool has_layer = false;
    uint32_t layer = 0;
    std::string wav_handle;
    uint8_t base_note = 0;
    bool is_manual = false;
    uint32_t start = 0, end = 0, loop = 0;
    PitchMode pitch_mode{};
};
TABLE(SetInstrumentWavPayload, FIELD(instrument, 1), FIELD(has_layer, 2), FIELD(layer, 3), FIELD(wav_handle, 4),
      FIELD(base_note, 5), FIELD(is_manual, 6), FIELD(start, 7), FIELD(end, 8), FIELD(loop, 9), FIELD(pitch_mode, 10));

static void spread_loop(BinaryWriter& out, const void* from) {
    const auto& set = *static_cast<const AudioCommand::SetInstrumentWav*>(from);
    const auto* manual = set.loop_behavior.value.get_if<LoopBehavior::Manual>();
    const auto [start, end] = manual ? *manual : LoopBehavior::Manual{};
    out.message(SetInstrumentWavPayload{set.instrument, set.layer.has_value(), set.layer.value_or(0), set.wav_handle,
                                        set.base_note, manual != nullptr, start, end,
                                        uint32_t(set.loop_behavior.value.index()), set.pitch_mode});
}

TABLE(LoopBehavior::Manual, FIELD(start), FIELD(end));
CASES(LoopBehavior, CASE_AS("auto", Auto), CASE_AS("one_shot", OneShot), CASE_AS("manual", Manual)).tagged("mode");
TABLE(BankAsset, FIELD(name, 1), FIELD(data, 2), FIELD(hash, 3, omit | defaulted));
TABLE(AudioCommand::LoadWav, FIELD(path, 1), FIELD(name, 2));
TABLE(AudioCommand::LoadAudioData, FIELD(name, 1), FIELD(data, 2, omit), FIELD(format, 3), FIELD(hash, 4, omit));
TABLE(AudioCommand::UnloadSound, FIELD(name, 1));
TABLE(AudioCommand::PlayWav, FIELD(name, 1), FIELD(looping, 2), FIELD(volume, 3), FIELD(pan_x, 4), FIELD(pan_y, 5));
TABLE(AudioCommand::PlayMp3, FIELD(name, 1), FIELD(looping, 2), FIELD(volume, 3), FIELD(events_on, 4), FIELD(section),
      FIELD(crossfade_secs, 8))
    .binary_by(spread_section);
TABLE(AudioCommand::StopWav, FIELD(name, 1));
TABLE(AudioCommand::FadeMp3, FIELD(name, 1), FIELD(direction, 2), FIELD(duration_secs, 3));
TABLE(AudioCommand::StopMp3, FIELD(name, 1));
TABLE(AudioCommand::SetMasterVolume, FIELD(volume, 1));
TABLE(AudioCommand::SetSoundVolume, FIELD(name, 1), FIELD(volume, 2));
TABLE(AudioCommand::SetAudioParams, FIELD(name, 1), FIELD(volume, 2), FIELD(pan_x, 3), FIELD(pan_y, 4));
TABLE(AudioCommand::SetChannelEffect, FIELD(channel, 1), FIELD(effects, 2), FIELD(tempo, 3));
TABLE(AudioCommand::QueryPlaying, FIELD(name, 1));
TABLE(AudioCommand::PlayNote, FIELD(note, 1), FIELD(velocity, 2), FIELD(instrument, 3), FIELD(duration_ms, 4),
      FIELD(channel, 5));
TABLE(AudioCommand::StopNote, FIELD(note, 1), FIELD(channel, 2));
TABLE(AudioCommand::BendNote, FIELD(channel, 1), FIELD(semitones, 2), FIELD(ms, 3));
TABLE(AudioCommand::AllNotesOff, FIELD(channel, 1));
TABLE(AudioCommand::SetSynthVolume, FIELD(volume, 1));
TABLE(AudioCommand::LoadInstrument, FIELD(number, 1), FIELD(definition, 2), FIELD(samples, 3, omit | defaulted));
TABLE(AudioCommand::LoadInstrumentBank, FIELD(json, 1), FIELD(samples, 2, omit | defaulted));
TABLE(AudioCommand::PlayMml, FIELD(mml, 1));
TABLE(AudioCommand::PlaySound, FIELD(frequency, 1), FIELD(duration_ticks, 2));
TABLE(AudioCommand::LoadMusicBank, FIELD(json, 1));
TABLE(AudioCommand::PrerenderMusic, FIELD(song_name, 1));
TABLE(AudioCommand::PrepareSongClips, FIELD(handles, 1));
TABLE(AudioCommand::UpdateMusicSong, FIELD(name, 1), FIELD(json, 2));
TABLE(AudioCommand::PlayMusic, FIELD(song_name, 1), FIELD(start_ticks, 2), FIELD(loop_override, 3));
TABLE(AudioCommand::FadeMusic, FIELD(song_name, 1), FIELD(direction, 2), FIELD(duration_secs, 3));
TABLE(AudioCommand::QueryMusicLength, FIELD(song_name, 1));
TABLE(AudioCommand::SetInstrumentWav, FIELD(instrument, 1), FIELD(layer), FIELD(wav_handle, 4), FIELD(base_note, 5),
      FIELD(loop_behavior), FIELD(pitch_mode, 10))
    .binary_by(spread_loop);
TABLE(AudioCommand::SetInstrumentMode, FIELD(mode, 1));
TABLE(AudioCommand::SetMusicTrackState, FIELD(muted_tracks, 1), FIELD(soloed_tracks, 2));
CASES(AudioCommand, CASE(LoadWav, 1), CASE(LoadMp3, 2), CASE(LoadAudioData, 3), CASE(UnloadSound, 4), CASE(PlayWav, 5),
      CASE(PlayMp3, 6), CASE(StopWav, 7), CASE(FadeMp3, 38), CASE(StopMp3, 8), CASE(StopAll, 9), CASE(PauseAll, 36),
      CASE(ResumeAll, 37), CASE(SetMasterVolume, 10), CASE(SetSoundVolume, 11), CASE(SetAudioParams, 43),
      CASE(SetChannelEffect, 44), CASE(QueryPlaying, 12), CASE(PlayNote, 13), CASE(StopNote, 14), CASE(BendNote, 48),
      CASE(AllNotesOff, 15), CASE(SynthPanic, 16), CASE(SetSynthVolume, 17), CASE(LoadInstrument, 18),
      CASE(LoadInstrumentBank, 19), CASE(PlayMml, 20), CASE(PlayMmlBackground, 21), CASE(StopMml, 22),
      CASE(QueryMmlPlaying, 23), CASE(PlaySound, 24), CASE(Beep, 25), CASE(LoadMusicBank, 26), CASE(PrerenderMusic, 46),
      CASE(PrepareSongClips, 47), CASE(UpdateMusicSong, 45), CASE(PlayMusic, 27), CASE(StopMusic, 28),
      CASE(PauseMusic, 29), CASE(ResumeMusic, 30), CASE(FadeMusic, 39), CASE(QueryMusicPlaying, 31),
      CASE(QueryMusicPosition, 32), CASE(QueryMusicLength, 33), CASE(SetInstrumentWav, 40), CASE(SetInstrumentMode, 41),
      CASE(SetMusicTrackState, 42), CASE(Init, 34), CASE(Shutdown, 35))
    .tagged("cmd");

}  // namespace vorex
