#include "vorexaudio-protocol/instruments.h"

#include <stdexcept>

#include "vorexerror/numbers.h"
#include "vorexrecord/json.h"

extern const std::string_view builtin_instrument_bank;

namespace vorex {

using namespace record;

TABLE(ADSREnvelope, FIELD(attack), FIELD(decay), FIELD(sustain), FIELD(release));
TABLE(PitchEnvelope, FIELD(start), FIELD(end), FIELD(time), FIELD(absolute, omit));
TABLE(FilterEnvelope, FIELD(attack), FIELD(decay), FIELD(sustain), FIELD(release), FIELD(peak, omit));
TABLE(FilterDefinition, FIELD(type), FIELD(cutoff), FIELD(resonance), FIELD(envelope, omit));
TABLE(LFODefinition, FIELD(type), FIELD(rate), FIELD(depth), FIELD(delay, omit));
TABLE(LayerSample, FIELD(wavPath, defaulted), FIELD(wavHandle, omit | defaulted), FIELD(baseNote, defaulted),
      FIELD(loopPoints, omit | defaulted), FIELD(loopMode, defaulted), FIELD(pitchMode, defaulted));
TABLE(WavetableSource::Wav, FIELD(wavPath));
TABLE(WavetableSource::WavAnalyzed, FIELD(wavPath));
TABLE(WavetableSource::Inline, FIELD(frameCount), FIELD(samples));
CASES(WavetableSource, CASE_AS("wav", Wav), CASE_AS("wavAnalyzed", WavAnalyzed), CASE_AS("inline", Inline));
TABLE(UnisonSettings, FIELD(voices), FIELD(detuneCents), FIELD(blend), FIELD(stereoSpread), FIELD(phaseRandom));
TABLE(WavetableData, FIELD(source), FIELD(frameSize, defaulted), FIELD(position, defaulted), FIELD(unison, omit),
      FIELD(morph, defaulted));
TABLE(InstrumentLayer, FIELD(wave), FIELD(volume), FIELD(detune), FIELD(octave), FIELD(dutyCycle, omit),
      FIELD(harmonics, omit), FIELD(pitchEnvelope, omit), FIELD(fmTarget, omit), FIELD(fmDepth, omit),
      FIELD(feedback, omit), FIELD(fmEnvelope, omit), FIELD(sample, omit), FIELD(wavetable, omit));
TABLE(InstrumentDefinition, FIELD(name), FIELD(layers), FIELD(envelope), FIELD(filter, omit), FIELD(vibrato, omit),
      FIELD(tremolo, omit), FIELD(pitchEnvelope, omit), FIELD(volume, omit), FIELD(pan, omit), FIELD(percussion, omit),
      FIELD(fixedFrequency, omit));
TABLE(InstrumentBankFile, FIELD(name), FIELD(version, omit), FIELD(author, omit), FIELD(description, omit),
      FIELD(instruments));

InstrumentTable instruments_by_number(const InstrumentBankFile& bank) {
    InstrumentTable table;
    for (const auto& [key, instrument] : bank.instruments)
        if (const auto number = parse_number<std::uint32_t>(key)) table[*number] = instrument;
    return table;
}

const InstrumentTable& builtin_instruments() {
    static const InstrumentTable table = [] {
        InstrumentBankFile bank;
        if (const auto refused = read_json(builtin_instrument_bank, bank))
            throw std::logic_error("built-in instrument bank is malformed: " + *refused);
        return instruments_by_number(bank);
    }();
    return table;
}

InstrumentDefinition new_instrument() {
    InstrumentDefinition instrument{.name = "Unnamed", .envelope = {0.01, 0.1, 0.7, 0.2}};
    instrument.layers = {{.wave = WaveType::Square, .volume = 1}};
    instrument.volume = 1, instrument.pan = 0, instrument.percussion = false;
    return instrument;
}

}  // namespace vorex
