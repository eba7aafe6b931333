// What the server tells a player's sound engine to do.
//
// Sounds and songs go by name in capitals, instruments by number, and their contents by the SHA-256 of the bytes.
#pragma once
#include "vorexaudio-protocol/instruments.h"

namespace vorex {

enum class AudioFormat : uint8_t { Wav, Mp3, Ogg, Flac };
NAMES(AudioFormat, "Wav", "Mp3", "Ogg", "Flac");

struct LoopBehavior {
    struct Auto {};
    struct OneShot {};
    struct Manual {
        RECORD(Manual)
        uint32_t start = 0, end = 0;
    };

    UNION(LoopBehavior, Auto, OneShot, Manual)
};

/// The bytes of a sample file, as a data URL.
struct BankAsset {
    RECORD(BankAsset)
    std::string name, data, hash;
};

struct AudioCommand {
    struct LoadWav {
        RECORD(LoadWav)
        std::string path, name;
    };
    struct LoadMp3 : LoadWav {};
    /// `data` is a data URL, left out when the client holds it already.
    struct LoadAudioData {
        RECORD(LoadAudioData)
        std::string name;
        std::optional<std::string> data;
        AudioFormat format = {};
        std::optional<std::string> hash;
    };
    struct UnloadSound {
        RECORD(UnloadSound)
        std::string name;
    };
    /// `pan_x` goes from -1, left, to 1, right.
    struct PlayWav {
        RECORD(PlayWav)
        std::string name;
        bool looping = false;
        float volume = 0, pan_x = 0, pan_y = 0;
    };
    /// The client reports Mp3Cue at the seconds in `events_on`. A `section` is looped with a crossfade.
    struct PlayMp3 {
        RECORD(PlayMp3)
        std::string name;
        bool looping = false;
        float volume = 0;
        std::vector<float> events_on;
        std::optional<std::array<float, 2>> section;
        float crossfade_secs = 0;
    };
    /// Without a name all of them.
    struct StopWav {
        RECORD(StopWav)
        std::optional<std::string> name;
    };
    /// "in" or "out".
    struct FadeMp3 {
        RECORD(FadeMp3)
        std::string name, direction;
        float duration_secs = 0;
    };
    /// Without a name all of them.
    struct StopMp3 {
        RECORD(StopMp3)
        std::optional<std::string> name;
    };
    struct StopAll {};
    struct PauseAll {};
    struct ResumeAll {};
    struct SetMasterVolume {
        RECORD(SetMasterVolume)
        float volume = 0;
    };
    struct SetSoundVolume {
        RECORD(SetSoundVolume)
        std::string name;
        float volume = 0;
    };
    /// Of what is playing; what is absent stays as it is.
    struct SetAudioParams {
        RECORD(SetAudioParams)
        std::string name;
        std::optional<float> volume, pan_x, pan_y;
    };
    struct SetChannelEffect {
        RECORD(SetChannelEffect)
        uint8_t channel = 0;
        std::string effects;
        uint32_t tempo = 0;
    };
    struct QueryPlaying {
        RECORD(QueryPlaying)
        std::string name;
    };
    struct PlayNote {
        RECORD(PlayNote)
        std::string note;
        float velocity = 0;
        uint32_t instrument = 0, duration_ms = 0;
        uint8_t channel = 0;
    };
    struct StopNote {
        RECORD(StopNote)
        std::string note;
        uint8_t channel = 0;
    };
    struct BendNote {
        RECORD(BendNote)
        uint8_t channel = 0;
        double semitones = 0;
        uint32_t ms = 0;
    };
    struct AllNotesOff {
        RECORD(AllNotesOff)
        uint8_t channel = 0;
    };
    struct SynthPanic {};
    struct SetSynthVolume {
        RECORD(SetSynthVolume)
        float volume = 0;
    };
    /// `definition` is an InstrumentDefinition as JSON, with the samples that it plays.
    struct LoadInstrument {
        RECORD(LoadInstrument)
        uint32_t number = 0;
        std::string definition;
        std::vector<BankAsset> samples;
    };
    struct LoadInstrumentBank {
        RECORD(LoadInstrumentBank)
        std::string json;
        std::vector<BankAsset> samples;
    };
    struct PlayMml {
        RECORD(PlayMml)
        std::string mml;
    };
    struct PlayMmlBackground : PlayMml {};
    struct StopMml {};
    struct QueryMmlPlaying {};
    /// A tick is 1/18.2 of a second.
    struct PlaySound {
        RECORD(PlaySound)
        double frequency = 0, duration_ticks = 0;
    };
    struct Beep {};
    struct LoadMusicBank {
        RECORD(LoadMusicBank)
        std::string json;
    };
    /// Renders a song before it is played.
    struct PrerenderMusic {
        RECORD(PrerenderMusic)
        std::string song_name;
    };
    struct PrepareSongClips {
        RECORD(PrepareSongClips)
        std::vector<std::string> handles;
    };
    /// `json` is a SongDefinition.
    struct UpdateMusicSong {
        RECORD(UpdateMusicSong)
        std::string name, json;
    };
    /// Without `loop_override` the song's own setting holds.
    struct PlayMusic {
        RECORD(PlayMusic)
        std::string song_name;
        uint32_t start_ticks = 0;
        std::optional<bool> loop_override;
    };
    struct StopMusic {};
    struct PauseMusic {};
    struct ResumeMusic {};
    struct FadeMusic {
        RECORD(FadeMusic)
        std::string song_name, direction;
        float duration_secs = 0;
    };
    struct QueryMusicPlaying {};
    struct QueryMusicPosition {};
    struct QueryMusicLength {
        RECORD(QueryMusicLength)
        std::string song_name;
    };
    /// Gives a layer, or all, a recording that sounds at `base_note`; an empty handle takes it away.
    struct SetInstrumentWav {
        RECORD(SetInstrumentWav)
        uint32_t instrument = 0;
        std::optional<uint32_t> layer;
        std::string wav_handle;
        uint8_t base_note = 0;
        LoopBehavior loop_behavior;
        PitchMode pitch_mode = {};
    };
    /// "modern" or "retro".
    struct SetInstrumentMode {
        RECORD(SetInstrumentMode)
        std::string mode;
    };
    struct SetMusicTrackState {
        RECORD(SetMusicTrackState)
        std::vector<uint32_t> muted_tracks, soloed_tracks;
    };
    struct Init {};
    struct Shutdown {};

    UNION(AudioCommand, LoadWav, LoadMp3, LoadAudioData, UnloadSound, PlayWav, PlayMp3, StopWav, FadeMp3, StopMp3,
          StopAll, PauseAll, ResumeAll, SetMasterVolume, SetSoundVolume, SetAudioParams, SetChannelEffect, QueryPlaying,
          PlayNote, StopNote, BendNote, AllNotesOff, SynthPanic, SetSynthVolume, LoadInstrument, LoadInstrumentBank,
          PlayMml, PlayMmlBackground, StopMml, QueryMmlPlaying, PlaySound, Beep, LoadMusicBank, PrerenderMusic,
          PrepareSongClips, UpdateMusicSong, PlayMusic, StopMusic, PauseMusic, ResumeMusic, FadeMusic,
          QueryMusicPlaying, QueryMusicPosition, QueryMusicLength, SetInstrumentWav, SetInstrumentMode,
          SetMusicTrackState, Init, Shutdown)
};

}  // namespace vorex
