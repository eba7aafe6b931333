#include "vorexcore/host/sound/instrument_settings.h"

#include <type_traits>

#include "vorexcore/host/sound/handlers.h"
#include "vorexcore/value/array.h"
#include "vorexcore/value/letters.h"

namespace vorex {
namespace {

/// A row of a table: how an argument goes into a part of an instrument. They are applied in the table's order.
template <class Part>
struct Setting {
    Name name;
    Result<> (*apply)(Call& call, Name name, Part& part);
};

template <class Part, std::size_t count>
Result<> apply_table(const Setting<Part> (&table)[count], Call& call, Part& part) {
    for (const Setting<Part>& setting : table)
        if (call.given(setting.name)) TRY(setting.apply(call, setting.name, part));
    return {};
}

// ---- kinds of settings ----

template <auto member>
Result<> number(Call& call, Name name, auto& part) {
    part.*member = call.number(name);
    return {};
}

template <auto member>
Result<> flag(Call& call, Name name, auto& part) {
    part.*member = call.integer(name) != 0;
    return {};
}

template <auto member>
Result<> text(Call& call, Name name, auto& part) {
    part.*member = call.text(name);
    return {};
}

constexpr std::string_view kind_of(FilterType) { return "filter type"; }
constexpr std::string_view kind_of(WaveType) { return "waveform"; }
constexpr std::string_view kind_of(LoopMode) { return "loop mode"; }
constexpr std::string_view kind_of(PitchMode) { return "pitch mode"; }
constexpr std::string_view kind_of(MorphMode) { return "morph mode"; }

/// One of the names that a bank file has for the values of an enumeration, in any case.
template <auto member>
Result<> word(Call& call, Name name, auto& part) {
    using Choice = std::remove_reference_t<decltype(part.*member)>;
    const std::string given = call.text(name);
    std::vector<std::string> words;
    for (const record::Case& value : record::values_of<Choice>) {
        if (same_letters(trim(given), value.name)) {
            part.*member = static_cast<Choice>(words.size());
            return {};
        }
        words.push_back(lower_case(value.name));
    }
    return failure(Report::instrument_word_unknown, {given, kind_of(Choice()), words});
}

/// A record with a table of its own, for what `reach` finds in the part, or adds to it.
template <const auto& table, auto reach>
Result<> group(Call& call, Name name, auto& part) {
    for (Call& inner : call.records(name)) TRY(apply_table(table, inner, reach(part)));
    return {};
}

// ---- what a group starts from when it is new ----

template <class Group>
Group& or_new(std::optional<Group>& group, Group start) {
    return group ? *group : group.emplace(std::move(start));
}

ADSREnvelope& envelope_of(InstrumentDefinition& instrument) { return instrument.envelope; }
FilterDefinition& filter_of(InstrumentDefinition& instrument) {
    return or_new(instrument.filter, {.type = FilterType::Lowpass, .cutoff = 20000, .resonance = 0.7});
}
FilterEnvelope& filter_envelope_of(InstrumentDefinition& instrument) {
    return or_new(filter_of(instrument).envelope, {.attack = 0.01, .decay = 0.1, .sustain = 1, .release = 0.1});
}
LFODefinition& vibrato_of(InstrumentDefinition& instrument) {
    return or_new(instrument.vibrato, {.type = LFOType::Vibrato, .rate = 5});
}
LFODefinition& tremolo_of(InstrumentDefinition& instrument) {
    return or_new(instrument.tremolo, {.type = LFOType::Tremolo, .rate = 5});
}
template <class Part>
PitchEnvelope& pitch_envelope_of(Part& part) {
    return or_new(part.pitchEnvelope, {.start = 1, .end = 1, .time = 0.1});
}
ADSREnvelope& fm_envelope_of(InstrumentLayer& layer) {
    return or_new(layer.fmEnvelope, {.attack = 0.01, .decay = 0.1, .sustain = 0.7, .release = 0.2});
}
LayerSample& sample_of(InstrumentLayer& layer) { return or_new(layer.sample, {}); }
WavetableData& wavetable_of(InstrumentLayer& layer) { return or_new(layer.wavetable, {}); }
UnisonSettings& unison_of(InstrumentLayer& layer) {
    return or_new(wavetable_of(layer).unison, {.voices = 1, .blend = 0.5});
}

// ---- settings with rules of their own ----

Result<> harmonics(Call& call, Name name, InstrumentLayer& layer) {
    std::vector<GameValue> levels = call.list(name);
    if (const auto* array = levels.size() == 1 ? levels[0].get_if<Array>() : nullptr) levels = array->elements();
    layer.harmonics.emplace();
    for (const GameValue& level : levels) layer.harmonics->push_back(to_f64(level));
    return {};
}

Result<> fm_target(Call& call, Name name, InstrumentLayer& layer) {
    const std::int64_t target = call.integer(name);
    if (target < -1) return failure(Report::fmtarget_range, {target});
    layer.fmTarget.reset();
    if (target >= 0) layer.fmTarget = static_cast<record::usize>(target);
    return {};
}

Result<> base_note(Call& call, Name name, LayerSample& sample) {
    const std::int64_t note = call.integer(name);
    if (note < 0 || note > 127) return failure(Report::basenote_range, {note});
    sample.baseNote = static_cast<std::uint8_t>(note);
    return {};
}

Result<> loop_points(Call& call, Name name, LayerSample& sample) {
    const auto [first, second] = two_values(call, name);
    const std::int64_t start = to_i64(first), end = to_i64(second);
    if (start < 0 || end < 0) return failure(Report::loop_point_negative);
    if (end <= start) return failure(Report::loop_points_order, {end, start});
    const std::uint32_t last = TRY(within_32_bits(end, "LOOP end"));
    sample.loopPoints = {static_cast<std::uint32_t>(start), last};
    return {};
}

Result<> wavetable_file(Call& call, Name name, WavetableData& wavetable) {
    wavetable.source = WavetableSource::Wav{call.text(name)};
    return {};
}

Result<> frame_size(Call& call, Name name, WavetableData& wavetable) {
    const std::int64_t size = call.integer(name);
    if (size < 1) return failure(Report::framesize_range, {size});
    wavetable.frameSize = TRY(within_32_bits(size, "FRAMESIZE"));
    return {};
}

Result<> voices(Call& call, Name name, UnisonSettings& unison) {
    const std::int64_t count = call.integer(name);
    if (count < 1 || count > 16) return failure(Report::unison_voices_range, {count});
    unison.voices = static_cast<std::uint32_t>(count);
    return {};
}

// A sample or wavetable that is left without a file goes away.

Result<> drop_empty_sample(Call&, Name, InstrumentLayer& layer) {
    const auto& sample = layer.sample;
    if (sample && sample->wavPath.empty() && sample->wavHandle.value_or("").empty()) layer.sample.reset();
    return {};
}

Result<> drop_empty_wavetable(Call&, Name, InstrumentLayer& layer) {
    const auto* file = wavetable_of(layer).source.value.get_if<WavetableSource::Wav>();
    if (file && file->wavPath.empty()) layer.wavetable.reset();
    return {};
}

// ---- the tables ----

constexpr Setting<ADSREnvelope> envelope_settings[] = {
    {Name::attack, number<&ADSREnvelope::attack>},
    {Name::decay, number<&ADSREnvelope::decay>},
    {Name::sustain, number<&ADSREnvelope::sustain>},
    {Name::release, number<&ADSREnvelope::release>},
};

constexpr Setting<FilterDefinition> filter_settings[] = {
    {Name::type, word<&FilterDefinition::type>},
    {Name::cutoff, number<&FilterDefinition::cutoff>},
    {Name::resonance, number<&FilterDefinition::resonance>},
};

constexpr Setting<FilterEnvelope> filter_envelope_settings[] = {
    {Name::attack, number<&FilterEnvelope::attack>},   {Name::decay, number<&FilterEnvelope::decay>},
    {Name::sustain, number<&FilterEnvelope::sustain>}, {Name::release, number<&FilterEnvelope::release>},
    {Name::peak, number<&FilterEnvelope::peak>},
};

constexpr Setting<LFODefinition> oscillator_settings[] = {
    {Name::rate, number<&LFODefinition::rate>},
    {Name::depth, number<&LFODefinition::depth>},
    {Name::delay, number<&LFODefinition::delay>},
};

constexpr Setting<PitchEnvelope> pitch_settings[] = {
    {Name::from_, number<&PitchEnvelope::start>},
    {Name::to_, number<&PitchEnvelope::end>},
    {Name::time, number<&PitchEnvelope::time>},
    {Name::absolute, flag<&PitchEnvelope::absolute>},
};

constexpr Setting<LayerSample> sample_settings[] = {
    {Name::path, text<&LayerSample::wavPath>},
    {Name::basenote, base_note},
    {Name::loop, loop_points},
    {Name::loopmode, word<&LayerSample::loopMode>},
    {Name::pitchmode, word<&LayerSample::pitchMode>},
};

constexpr Setting<WavetableData> wavetable_settings[] = {
    {Name::path, wavetable_file},
    {Name::framesize, frame_size},
    {Name::position, number<&WavetableData::position>},
    {Name::morph, word<&WavetableData::morph>},
};

constexpr Setting<UnisonSettings> unison_settings[] = {
    {Name::voices, voices},
    {Name::detune, number<&UnisonSettings::detuneCents>},
    {Name::blend, number<&UnisonSettings::blend>},
    {Name::spread, number<&UnisonSettings::stereoSpread>},
    {Name::phaserandom, number<&UnisonSettings::phaseRandom>},
};

constexpr Setting<InstrumentDefinition> instrument_settings[] = {
    {Name::name, text<&InstrumentDefinition::name>},
    {Name::volume, number<&InstrumentDefinition::volume>},
    {Name::pan, number<&InstrumentDefinition::pan>},
    {Name::percussion, flag<&InstrumentDefinition::percussion>},
    {Name::fixedfreq, number<&InstrumentDefinition::fixedFrequency>},
    {Name::envelope, group<envelope_settings, envelope_of>},
    {Name::filter, group<filter_settings, filter_of>},
    {Name::filterenvelope, group<filter_envelope_settings, filter_envelope_of>},
    {Name::vibrato, group<oscillator_settings, vibrato_of>},
    {Name::tremolo, group<oscillator_settings, tremolo_of>},
    {Name::pitchenvelope, group<pitch_settings, pitch_envelope_of<InstrumentDefinition>>},
};

constexpr Setting<InstrumentLayer> layer_settings[] = {
    {Name::wave, word<&InstrumentLayer::wave>},
    {Name::volume, number<&InstrumentLayer::volume>},
    {Name::detune, number<&InstrumentLayer::detune>},
    {Name::octave, number<&InstrumentLayer::octave>},
    {Name::duty, number<&InstrumentLayer::dutyCycle>},
    {Name::harmonics, harmonics},
    {Name::fmtarget, fm_target},
    {Name::fmdepth, number<&InstrumentLayer::fmDepth>},
    {Name::feedback, number<&InstrumentLayer::feedback>},
    {Name::fmenvelope, group<envelope_settings, fm_envelope_of>},
    {Name::pitchenvelope, group<pitch_settings, pitch_envelope_of<InstrumentLayer>>},
    {Name::sample, group<sample_settings, sample_of>},
    {Name::sample, drop_empty_sample},
    {Name::wavetable, group<wavetable_settings, wavetable_of>},
    {Name::wavetable, drop_empty_wavetable},
    {Name::unison, group<unison_settings, unison_of>},
};

}  // namespace

Result<> apply_settings(Call& call, InstrumentDefinition& instrument) {
    return apply_table(instrument_settings, call, instrument);
}

Result<> apply_settings(Call& call, InstrumentLayer& layer) { return apply_table(layer_settings, call, layer); }

}  // namespace vorex
