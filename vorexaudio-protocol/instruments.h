// Instruments: layers of waves, samples or wavetables under one envelope.
#pragma once
#include "vorexrecord/record.h"

namespace vorex {

enum class PitchMode : uint8_t { Resample, Stretch };
NAMES(PitchMode, "resample", "stretch");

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

struct WavetableSource {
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

    UNION(WavetableSource, Wav, WavAnalyzed, Inline)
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

/// A sample or wavetable replaces the wave. With `fmTarget` the layer isn't heard but bends the frequency of another.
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

/// Goes by its number; the name is only shown.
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

/// A `.vbi` file. The keys of `instruments` are numbers in decimal.
struct InstrumentBankFile {
    RECORD(InstrumentBankFile)
    std::string name;
    std::optional<std::string> version, author, description;
    std::map<std::string, InstrumentDefinition> instruments;
};

using InstrumentTable = std::map<std::uint32_t, InstrumentDefinition>;

/// The instruments of a bank by their numbers. A key that is no number counts for nothing.
InstrumentTable instruments_by_number(const InstrumentBankFile& bank);
/// Instruments 0 to 66, which every game has unless it defines its own.
const InstrumentTable& builtin_instruments();
/// What a program's new instrument starts as: one square wave.
InstrumentDefinition new_instrument();

}  // namespace vorex
