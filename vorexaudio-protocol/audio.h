// What the server sends and reads: audio.
#pragma once
#include "vorexrecord/json.h"

namespace vorex {

enum class AudioFormat : uint8_t { Wav, Mp3, Ogg, Flac };
NAMES(AudioFormat, "Wav", "Mp3", "Ogg", "Flac");

enum class PitchMode : uint8_t { Resample, Stretch };
NAMES(PitchMode, "resample", "stretch");

struct LoopBehaviorCases {
    struct Auto {};
    struct OneShot {};
    struct Manual {
        RECORD(Manual)
        uint32_t start = 0, end = 0;
    };
};
struct LoopBehavior : LoopBehaviorCases {
    UNION(LoopBehavior)
    record::OneOf<LoopBehavior, Auto, OneShot, Manual> value;
};

struct BankAsset {
    RECORD(BankAsset)
    std::string name, data, hash;
};

struct AudioCommandCases {
    struct LoadWav {
        RECORD(LoadWav)
        std::string path, name;
    };
    struct LoadMp3 {
        RECORD(LoadMp3)
        std::string path, name;
    };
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
    struct PlayWav {
        RECORD(PlayWav)
        std::string name;
        bool looping = false;
        float volume = 0, pan_x = 0, pan_y = 0;
    };
    struct PlayMp3 {
        RECORD(PlayMp3)
        std::string name;
        bool looping = false;
        float volume = 0;
        std::vector<float> events_on;
        std::optional<std::array<float, 2>> section;
        float crossfade_secs = 0;
    };
    struct StopWav {
        RECORD(StopWav)
        std::optional<std::string> name;
    };
    struct FadeMp3 {
        RECORD(FadeMp3)
        std::string name, direction;
        float duration_secs = 0;
    };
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
    struct PlayMmlBackground {
        RECORD(PlayMmlBackground)
        std::string mml;
    };
    struct StopMml {};
    struct QueryMmlPlaying {};
    struct PlaySound {
        RECORD(PlaySound)
        double frequency = 0, duration_ticks = 0;
    };
    struct Beep {};
    struct LoadMusicBank {
        RECORD(LoadMusicBank)
        std::string json;
    };
    struct PrerenderMusic {
        RECORD(PrerenderMusic)
        std::string song_name;
    };
    struct PrepareSongClips {
        RECORD(PrepareSongClips)
        std::vector<std::string> handles;
    };
    struct UpdateMusicSong {
        RECORD(UpdateMusicSong)
        std::string name, json;
    };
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
    /// In binary, `loop_behavior` is 6 whether it is manual, 7 its start, 8 its end, 9 the
    /// position of its case from 0.
    struct SetInstrumentWav {
        RECORD(SetInstrumentWav)
        uint32_t instrument = 0;
        std::optional<uint32_t> layer;
        std::string wav_handle;
        uint8_t base_note = 0;
        LoopBehavior loop_behavior;
        PitchMode pitch_mode = {};
    };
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
};
/// A command's position here, from 0, is its number.
struct AudioCommand : AudioCommandCases {
    UNION(AudioCommand)
    record::OneOf<AudioCommand, LoadWav, LoadMp3, LoadAudioData, UnloadSound, PlayWav, PlayMp3, StopWav, FadeMp3,
                  StopMp3, StopAll, PauseAll, ResumeAll, SetMasterVolume, SetSoundVolume, SetAudioParams,
                  SetChannelEffect, QueryPlaying, PlayNote, StopNote, BendNote, AllNotesOff, SynthPanic, SetSynthVolume,
                  LoadInstrument, LoadInstrumentBank, PlayMml, PlayMmlBackground, StopMml, QueryMmlPlaying, PlaySound,
                  Beep, LoadMusicBank, PrerenderMusic, PrepareSongClips, UpdateMusicSong, PlayMusic, StopMusic,
                  PauseMusic, ResumeMusic, FadeMusic, QueryMusicPlaying, QueryMusicPosition, QueryMusicLength,
                  SetInstrumentWav, SetInstrumentMode, SetMusicTrackState, Init, Shutdown>
        value;
};

struct AudioEventCases {
    struct Ready {};
    struct SoundLoaded {
        RECORD(SoundLoaded)
        std::string name;
    };
    struct SoundLoadError {
        RECORD(SoundLoadError)
        std::string name, message;
    };
    struct CacheMiss {
        RECORD(CacheMiss)
        std::string hash;
    };
    struct PlaybackComplete {
        RECORD(PlaybackComplete)
        std::string name;
    };
    struct MmlComplete {};
    struct Error {
        RECORD(Error)
        std::string message;
    };
    struct PlayingState {
        RECORD(PlayingState)
        std::string name;
        bool playing = false;
    };
    struct MmlPlayingState {
        RECORD(MmlPlayingState)
        bool playing = false;
    };
    struct MusicPlayingState {
        RECORD(MusicPlayingState)
        bool playing = false;
    };
    struct MusicPosition {
        RECORD(MusicPosition)
        uint32_t position_ticks = 0;
    };
    struct MusicReady {
        RECORD(MusicReady)
        std::string song_name;
    };
    struct MusicLength {
        RECORD(MusicLength)
        std::string song_name;
        uint32_t length_ticks = 0;
    };
    struct Mp3Cue {
        RECORD(Mp3Cue)
        std::string name;
        float timestamp = 0;
    };
    struct MusicComplete {
        RECORD(MusicComplete)
        std::string song_name;
    };
};
struct AudioEvent : AudioEventCases {
    UNION(AudioEvent)
    record::OneOf<AudioEvent, Ready, SoundLoaded, SoundLoadError, CacheMiss, PlaybackComplete, MmlComplete, Error,
                  PlayingState, MmlPlayingState, MusicPlayingState, MusicPosition, MusicReady, MusicLength, Mp3Cue,
                  MusicComplete>
        value;
};

enum class WaveType : uint8_t { Sine, Square, Triangle, Sawtooth, Pulse, Noise, Custom };
NAMES(WaveType, "sine", "square", "triangle", "sawtooth", "pulse", "noise", "custom");

enum class FilterType : uint8_t { Lowpass, Highpass, Bandpass, Notch };
NAMES(FilterType, "lowpass", "highpass", "bandpass", "notch");

enum class LFOType : uint8_t { Vibrato, Tremolo, Pwm, Filter };
NAMES(LFOType, "vibrato", "tremolo", "pwm", "filter");

enum class MorphMode : uint8_t { Crossfade, Spectral };
NAMES(MorphMode, "crossfade", "spectral");

enum class LoopMode : uint8_t { Auto, OneShot, Manual };
NAMES(LoopMode, "auto", "oneShot", "manual");

struct ADSREnvelope {
    RECORD(ADSREnvelope)
    double attack = 0, decay = 0, sustain = 0, release = 0;
};

struct PitchEnvelope {
    RECORD(PitchEnvelope)
    double start = 0, end = 0, time = 0;
    std::optional<bool> absolute;
};

struct FilterEnvelope {
    RECORD(FilterEnvelope)
    double attack = 0, decay = 0, sustain = 0, release = 0;
    std::optional<double> peak;
};

struct FilterDefinition {
    RECORD(FilterDefinition)
    FilterType type = {};
    double cutoff = 0, resonance = 0;
    std::optional<FilterEnvelope> envelope;
};

struct LFODefinition {
    RECORD(LFODefinition)
    LFOType type = {};
    double rate = 0, depth = 0;
    std::optional<double> delay;
};

struct LayerSample {
    RECORD(LayerSample)
    std::string wavPath;
    std::optional<std::string> wavHandle;
    uint8_t baseNote = 69;
    std::optional<std::array<uint32_t, 2>> loopPoints;
    LoopMode loopMode = LoopMode::Auto;
    PitchMode pitchMode = PitchMode::Resample;
};

struct WavetableSourceCases {
    struct Wav {
        RECORD(Wav)
        std::string wavPath;
    };
    struct WavAnalyzed {
        RECORD(WavAnalyzed)
        std::string wavPath;
    };
    struct Inline {
        RECORD(Inline)
        uint32_t frameCount = 0;
        std::vector<float> samples;
    };
};
struct WavetableSource : WavetableSourceCases {
    UNION(WavetableSource)
    record::OneOf<WavetableSource, Wav, WavAnalyzed, Inline> value;
};

struct UnisonSettings {
    RECORD(UnisonSettings)
    uint32_t voices = 0;
    double detuneCents = 0, blend = 0, stereoSpread = 0, phaseRandom = 0;
};

struct WavetableData {
    RECORD(WavetableData)
    WavetableSource source;
    uint32_t frameSize = 2048;
    double position = 0;
    std::optional<UnisonSettings> unison;
    MorphMode morph = MorphMode::Crossfade;
};

struct InstrumentLayer {
    RECORD(InstrumentLayer)
    WaveType wave = {};
    double volume = 0, detune = 0, octave = 0;
    std::optional<double> dutyCycle;
    std::optional<std::vector<double>> harmonics;
    std::optional<PitchEnvelope> pitchEnvelope;
    std::optional<record::usize> fmTarget;
    std::optional<double> fmDepth, feedback;
    std::optional<ADSREnvelope> fmEnvelope;
    std::optional<LayerSample> sample;
    std::optional<WavetableData> wavetable;
};

/// A new instrument is {"name":"Unnamed","layers":[{"wave":"square","volume":1.0,"detune":0.0,"octa
/// ve":0.0}],"envelope":{"attack":0.01,"decay":0.1,"sustain":0.7,"release":0.2},"volume":1.0,"pan":
/// 0.0,"percussion":false}.
struct InstrumentDefinition {
    RECORD(InstrumentDefinition)
    std::string name;
    std::vector<InstrumentLayer> layers;
    ADSREnvelope envelope;
    std::optional<FilterDefinition> filter;
    std::optional<LFODefinition> vibrato, tremolo;
    std::optional<PitchEnvelope> pitchEnvelope;
    std::optional<double> volume, pan;
    std::optional<bool> percussion;
    std::optional<double> fixedFrequency;
};

/// The keys of `instruments` are instrument numbers in decimal; bank files are indented by two
/// spaces, a single instrument is compact.
struct InstrumentBankFile {
    RECORD(InstrumentBankFile)
    std::string name;
    std::optional<std::string> version, author, description;
    std::map<std::string, InstrumentDefinition> instruments;
};

struct AudioClipDefinition {
    RECORD(AudioClipDefinition)
    std::string handle;
    uint8_t volume = 100;
    float pan = 0;
    std::optional<record::Pair<float>> section;
    bool repeat = false;
    float offset = 0;
};

struct TrackDefinition {
    RECORD(TrackDefinition)
    uint8_t channel = 0;
    uint32_t instrument = 0;
    uint8_t volume = 0;
    float pan = 0;
    std::string notes;
    std::optional<std::string> name;
    bool repeat = false;
    std::optional<std::string> generator;
    bool muted = false, soloed = false;
    std::optional<bool> drumMode;
    std::optional<std::string> drumNote;
};

struct PatternDefinition {
    RECORD(PatternDefinition)
    std::optional<uint32_t> length;
    std::vector<TrackDefinition> tracks;
    std::optional<AudioClipDefinition> audio;
};

struct ArrangementStep {
    RECORD(ArrangementStep)
    std::string pattern;
    uint32_t repeat = 1;
    std::vector<std::string> with;
};

/// A new song has its name, no patterns, no arrangement and the defaults. In a music bank a pair of
/// another length is refused as `an array of length 2`.
struct SongDefinition {
    RECORD(SongDefinition)
    std::string name;
    uint32_t tempo = 120;
    bool loop = false;
    record::Pair<uint32_t> timeSignature = {{4, 4}};
    std::map<std::string, PatternDefinition> patterns;
    std::vector<ArrangementStep> arrangement;
    std::optional<uint32_t> gridResolution, drumResolution;
};

struct MusicBank {
    RECORD(MusicBank)
    std::optional<std::string> version, author, description;
    std::map<std::string, SongDefinition> songs;
};

}  // namespace vorex
