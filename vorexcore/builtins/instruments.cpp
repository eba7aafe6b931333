// Functions that read the instruments that a program can play: its own and the built-in ones.
#include <fmt/format.h>

#include <functional>

#include "vorexcore/builtins/families.h"
#include "vorexcore/builtins/field_values.h"
#include "vorexcore/exec/context.h"
#include "vorexcore/media/sound/instrument_bank.h"
#include "vorexcore/media/sound/song_parts.h"

namespace vorex {
namespace {

InstrumentBank& bank_of(const BuiltinCall& call) { return InstrumentBank::of(call.context.program); }

GameValue refuse(const BuiltinCall& call, std::string_view message) {
    return call.refuse(message, bank_of(call).load_error());
}

/// By the first argument; reports one that isn't there.
std::optional<InstrumentDefinition> find_instrument(const BuiltinCall& call) {
    auto instrument = bank_of(call).find(call.integer(0));
    if (!instrument)
        refuse(call, fmt::format("there is no instrument {0}. Built-in instruments are 0 to 66; "
                                 "INSTRUMENTEXISTS({0}) tells you whether a number is playable",
                                 call.integer(0)));
    return instrument;
}

// ---- a field, or what a function makes, of the part that the arguments name ----

template <auto field>
GameValue of_instrument(const BuiltinCall& call) {
    const auto instrument = find_instrument(call);
    return instrument ? field_value(std::invoke(field, *instrument)) : 0;
}

template <auto field>
GameValue of_layer(const BuiltinCall& call) {
    const auto instrument = find_instrument(call);
    if (!instrument) return 0;
    const std::int64_t index = call.integer(1);
    if (const auto found = check_layer(*instrument, call.integer(0), index); !found) return refuse(call, found.error());
    return field_value(std::invoke(field, instrument->layers[index]));
}

template <double ADSREnvelope::*phase>
double envelope(const InstrumentDefinition& instrument) {
    return instrument.envelope.*phase;
}
double volume(const InstrumentDefinition& instrument) { return instrument.volume.value_or(1); }
std::size_t layer_count(const InstrumentDefinition& instrument) { return instrument.layers.size(); }

std::string wave_name(const InstrumentLayer& layer) {
    return std::string(record::values_of<WaveType>[static_cast<std::size_t>(layer.wave)].name);
}
std::int64_t fm_target(const InstrumentLayer& layer) {
    return layer.fmTarget ? static_cast<std::int64_t>(*layer.fmTarget) : -1;
}
std::string sample_name(const InstrumentLayer& layer) {
    if (!layer.sample) return "";
    return layer.sample->wavPath.empty() ? layer.sample->wavHandle.value_or("") : layer.sample->wavPath;
}
int base_note(const InstrumentLayer& layer) { return layer.sample ? layer.sample->baseNote : 0; }

// ---- which there are ----

GameValue exists(const BuiltinCall& call) { return field_value(bank_of(call).find(call.integer(0)).has_value()); }

GameValue own_count(const BuiltinCall& call) { return field_value(bank_of(call).own_numbers().size()); }

GameValue own_number(const BuiltinCall& call) {
    const std::vector<std::uint32_t> numbers = bank_of(call).own_numbers();
    const std::int64_t index = call.integer(0);
    if (is_index(index, numbers.size())) return field_value(numbers[index]);
    const std::string valid = valid_indices(numbers.size(), "this program has not defined or changed any instruments");
    return refuse(call, fmt::format("index {} is out of range ({})", index, valid));
}

constexpr Builtin rows[] = {
    {"INSTRUMENTEXISTS", "number", exists, "Whether an instrument of this number can be played.", "Sound",
     Builtin::YES_NO},
    {"CUSTOMINSTRUMENTCOUNT", "", own_count, "How many instruments this program has defined or changed.", "Sound"},
    {"CUSTOMINSTRUMENTNUMBER", "index", own_number,
     "The number of an instrument this program has defined or changed, by its place among them in ascending order, "
     "from 0.",
     "Sound"},
    {"INSTRUMENTNAME$", "number", of_instrument<&InstrumentDefinition::name>, "An instrument's name.", "Sound"},
    {"INSTRUMENTVOLUME", "number", of_instrument<volume>, "How loud an instrument is; 1 when it does not say.",
     "Sound"},
    {"INSTRUMENTPAN", "number", of_instrument<&InstrumentDefinition::pan>,
     "Where an instrument sits, from -1 (left) to 1 (right); 0 when it does not say.", "Sound"},
    {"INSTRUMENTPERCUSSION", "number", of_instrument<&InstrumentDefinition::percussion>,
     "Whether an instrument plays as a drum.", "Sound", Builtin::YES_NO},
    {"INSTRUMENTATTACK", "number", of_instrument<envelope<&ADSREnvelope::attack>>,
     "How long a note takes to rise, in seconds.", "Sound"},
    {"INSTRUMENTDECAY", "number", of_instrument<envelope<&ADSREnvelope::decay>>,
     "How long a note takes to fall to the sustain level, in seconds.", "Sound"},
    {"INSTRUMENTSUSTAIN", "number", of_instrument<envelope<&ADSREnvelope::sustain>>,
     "The level a held note keeps, 0 to 1.", "Sound"},
    {"INSTRUMENTRELEASE", "number", of_instrument<envelope<&ADSREnvelope::release>>,
     "How long a note takes to fade once it ends, in seconds.", "Sound"},
    {"INSTRUMENTLAYERCOUNT", "number", of_instrument<layer_count>, "How many layers an instrument has.", "Sound"},
    {"LAYERWAVE$", "number, index", of_layer<wave_name>,
     "A layer's wave: sine, square, triangle, sawtooth, pulse, noise or custom.", "Sound"},
    {"LAYERVOLUME", "number, index", of_layer<&InstrumentLayer::volume>, "How loud a layer is.", "Sound"},
    {"LAYERDETUNE", "number, index", of_layer<&InstrumentLayer::detune>,
     "How far a layer is tuned from the note, in cents.", "Sound"},
    {"LAYEROCTAVE", "number, index", of_layer<&InstrumentLayer::octave>, "How many octaves up or down a layer plays.",
     "Sound"},
    {"LAYERDUTY", "number, index", of_layer<&InstrumentLayer::dutyCycle>,
     "A pulse wave's duty cycle; 0 when the layer does not say.", "Sound"},
    {"LAYERFMTARGET", "number, index", of_layer<fm_target>,
     "The index of the layer that this one modulates, or -1 when it is heard itself.", "Sound"},
    {"LAYERFMDEPTH", "number, index", of_layer<&InstrumentLayer::fmDepth>,
     "How much a layer modulates another; 0 when it does not say.", "Sound"},
    {"LAYERFEEDBACK", "number, index", of_layer<&InstrumentLayer::feedback>,
     "How much a layer modulates itself; 0 when it does not say.", "Sound"},
    {"LAYERSAMPLE$", "number, index", of_layer<sample_name>,
     "The file of a layer's recorded sound, or the sound's name when it came from no file, or an empty text when it "
     "has none.",
     "Sound"},
    {"LAYERBASENOTE", "number, index", of_layer<base_note>,
     "The note a layer's sound was recorded at (a MIDI note), or 0 when it has none.", "Sound"},
};

}  // namespace

const std::span<const Builtin> instrument_builtins = rows;

}  // namespace vorex
