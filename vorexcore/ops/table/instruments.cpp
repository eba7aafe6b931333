// Instruments and their layers.
#include "vorexcore/ops/table/families.h"
#include "vorexcore/ops/table/shared.h"

namespace vorex::ops::table {
namespace {

// Describes the operations that define, change, load and save instruments, as constant tables.
// Settings that are themselves records, such as an envelope or a filter, get a field list and a
// RecordSpec, which `takes_record` then attaches to an option. The tables build upwards: small
// records feed the layer's fields, those feed the layer record, and that feeds the `layers` option
// of `instrument`. The same field lists are joined into the narrower set_ and create_ operations,
// so an edit to a shared list changes several operations at once. Each table must stand above the
// ones that use it, because constant expressions need it already defined.
constexpr std::string_view no_dict = "{op}(): {option} is a dict";
// The placeholders keep these two texts free of any operation or option name, which lets one
// record serve under several options. envelope_record, for instance, is behind both `envelope` and
// `fmenvelope`.
constexpr std::string_view no_such_field = "{op}(): {option} has no {field:?} (it takes {fields})";

constexpr std::string_view filter_types[] = {"lowpass", "highpass", "bandpass", "notch"};
constexpr std::string_view loopmodes[] = {"auto", "oneshot", "manual"};
constexpr std::string_view pitchmodes[] = {"resample", "stretch"};
constexpr std::string_view morphs[] = {"crossfade", "spectral"};

constexpr OpParam number_param{"number", K::Number, "The instrument's number.", REQUIRED};

// Tests for presence first, so leaving harmonics out is accepted. Used in three places: the layer
// record inside `instrument`, create_instrument_layer and set_instrument_layer, which is why the
// message takes the operation's name from {op}.
constexpr Refusal harmonics_are_numbers{
    [](const Given& given) { return given[N::harmonics] && !given.numbers(N::harmonics); },
    "{op}(): harmonics is a list of numbers"};

// Also the base of the filter envelope below, so a field added here appears in the note,
// modulation and filter envelopes together.
constexpr OpParam envelope_fields[] = {
    {"attack", K::Number, "How long it takes to rise."},
    {"decay", K::Number, "How long it takes to fall to the sustain level."},
    {"sustain", K::Number, "The level it holds while the note is held, 0 to 1."},
    {"release", K::Number, "How long it takes to fade once the note ends."},
};
constexpr RecordSpec envelope_record{envelope_fields, no_dict, no_such_field};

// The four envelope fields come first and `peak` last. It needs a RecordSpec of its own because
// `peak` must be accepted here but stay unknown to the plain envelope.
constexpr auto filterenvelope_fields =
    joined<OpParam>(envelope_fields, {{"peak", K::Number, "How far the filter opens at the top."}});
constexpr RecordSpec filterenvelope_record{filterenvelope_fields, no_dict, no_such_field};

constexpr OpParam filter_fields[] = {
    {"type", K::Text, R"("lowpass", "highpass", "bandpass" or "notch".)", OPTIONAL, filter_types},
    {"cutoff", K::Number, "Where it starts to cut, in Hz."},
    {"resonance", K::Number, "How much it rings at the cutoff."},
};
constexpr RecordSpec filter_record{filter_fields, no_dict, no_such_field};

constexpr OpParam vibrato_fields[] = {
    {"rate", K::Number, "How fast it wavers, in Hz."},
    {"depth", K::Number, "How far it wavers."},
    {"delay", K::Number, "How long after the note starts it begins."},
};
// Backs both `vibrato` and `tremolo`: the fields are the same, and the option decides whether
// pitch or volume wavers.
constexpr RecordSpec vibrato_record{vibrato_fields, no_dict, no_such_field};

// By default the ends are distances from the note: from=-12 with to=0 starts an octave low and
// rises to the note. With `absolute` the same two fields are read as notes themselves, so a pair
// written for one reading does not carry over to the other.
constexpr OpParam pitchenvelope_fields[] = {
    {"from", K::Number, "Where the pitch starts, in semitones from the note."},
    {"to", K::Number, "Where it ends."},
    {"time", K::Number, "How long it takes to get there."},
    {"absolute", K::TrueFalse, "Read `from` and `to` as notes of their own, not distances from the note."},
};
constexpr RecordSpec pitchenvelope_record{pitchenvelope_fields, no_dict, no_such_field};

constexpr OpParam sample_fields[] = {
    {"path", K::Text, "The sound file."},
    {"basenote", K::Number, "The note it was recorded at."},
    {"loop", K::Range, "The part that repeats while the note is held, in samples."},
    {"loopmode", K::Text, R"(How it repeats: "oneshot", "manual" or "auto".)", OPTIONAL, loopmodes},
    {"pitchmode", K::Text, "How it follows the note.", OPTIONAL, pitchmodes},
};
// Applies when a loop is given as something other than a range, for example a single number; a
// sample with no loop passes.
constexpr Refusal sample_refusals[] = {
    {other_than<N::loop, K::Range>, "{op}(): a sample's loop is a range, start ... end"},
};
constexpr RecordSpec sample_record{sample_fields, no_dict, no_such_field, sample_refusals};

constexpr OpParam wavetable_fields[] = {
    {"path", K::Text, "The file of waves."},
    {"framesize", K::Number, "How long each wave is."},
    {"position", K::Number, "Which wave plays, from 0 to 1."},
    {"morph", K::Text, R"(How it moves between waves: "crossfade" or "spectral".)", OPTIONAL, morphs},
};
constexpr RecordSpec wavetable_record{wavetable_fields, no_dict, no_such_field};

constexpr OpParam unison_fields[] = {
    {"voices", K::Number, "How many copies play at once."},
    {"detune", K::Number, "How far apart they are tuned."},
    {"blend", K::Number, "How loud the copies are against the first."},
    {"spread", K::Number, "How far apart they sit, left to right."},
    {"phaserandom", K::Number, "Start each copy at a different point in its wave."},
};
constexpr RecordSpec unison_record{unison_fields, no_dict, no_such_field};

// Used three ways: as the record for each item of `layers`, and joined into the create and set
// layer operations. `detune` is in cents and `octave` in octaves, so 1200 cents up covers the same
// distance as one octave. A field added here must also go into the none_of list of
// set_instrument_layer_refuses.
constexpr OpParam layer_fields[] = {
    {"wave", K::Text, R"("sine", "square", "triangle", "sawtooth", "pulse", "noise" or "custom".)"},
    {"volume", K::Number, "How loud the layer is (`VOLUME`)."},
    {"detune", K::Number, "How far it is tuned from the note, in cents (`DETUNE`)."},
    {"octave", K::Number, "How many octaves up or down it plays (`OCTAVE`)."},
    {"duty", K::Number, "A pulse wave's duty cycle (`DUTY`)."},
    {"harmonics", K::List, "A custom wave's harmonics, loudest first (`HARMONICS`)."},
    {"fmtarget", K::Number, "The layer this one modulates, or -1 to hear it itself (`FMTARGET`)."},
    {"fmdepth", K::Number, "How much it modulates it (`FMDEPTH`)."},
    takes_record("fmenvelope", K::Value, envelope_record,
                 "How the layer's modulation rises and falls over each note: a record of `attack`, `decay`, `sustain` "
                 "and `release` (`FMENVELOPE`)."),
    {"feedback", K::Number, "How much it modulates itself (`FEEDBACK`)."},
    takes_record("pitchenvelope", K::Value, pitchenvelope_record,
                 "Slide the layer's pitch as each note starts: a record of `from`, `to`, `time` and `absolute` "
                 "(`PITCHENVELOPE`)."),
    takes_record("sample", K::Value, sample_record,
                 "Play a recorded sound for the layer: a record of `path`, `basenote`, `loop`, `loopmode` and "
                 "`pitchmode` (`SAMPLE`)."),
    takes_record("wavetable", K::Value, wavetable_record,
                 "Play waves from a file, moving between them: a record of `path`, `framesize`, `position` and `morph` "
                 "(`WAVETABLE`)."),
    takes_record("unison", K::Value, unison_record,
                 "Play the layer as several copies at once, a little apart: a record of `voices`, `detune`, `blend`, "
                 "`spread` and `phaserandom` (`UNISON`)."),
};
constexpr Refusal layer_refusals[] = {harmonics_are_numbers};
// Here the operation's name is written out instead of using the shared texts, because this record
// is attached to `instrument` alone. The refusals are attached to the record so that harmonics are
// checked in each layer, not on the outer call.
constexpr RecordSpec layer_record{layer_fields, "instrument(): a layer is a dict",
                                  "instrument(): a layer has no {field:?} (it takes {fields})", layer_refusals};

// Every entry is optional and the instrument's number is kept out, so the list can follow
// number_param in both `instrument` and `set_instrument`. Vibrato and tremolo share a record, and
// `percussion` takes a general value because it can be a switch or an amount.
constexpr OpParam instrument_options[] = {
    {"name", K::Text, "What the instrument is called (`NAME`)."},
    {"volume", K::Number, "How loud it is (`VOLUME`)."},
    {"pan", K::Number, "Where it sits, from -1 (left) to 1 (right) (`PAN`)."},
    {"percussion", K::Value,
     "Play as a drum: on, off to play notes again, or how much (`PERCUSSION` / `NOPERCUSSION`)."},
    {"fixedfreq", K::Number, "Play every note at this frequency, in Hz (`FIXEDFREQ`)."},
    takes_record(
        "envelope", K::Value, envelope_record,
        "How each note rises, holds and fades: a record of `attack`, `decay`, `sustain` and `release` (`ENVELOPE`)."),
    takes_record("filter", K::Value, filter_record,
                 "Take some of the sound away: a record of `type` (\"lowpass\", \"highpass\", \"bandpass\" or "
                 "\"notch\"), `cutoff` and `resonance` (`FILTER`)."),
    takes_record("filterenvelope", K::Value, filterenvelope_record,
                 "How the filter's cutoff moves over each note: a record of `attack`, `decay`, `sustain`, `release` "
                 "and `peak` (`FILTERENVELOPE`)."),
    takes_record("vibrato", K::Value, vibrato_record,
                 "Make the pitch waver: a record of `rate`, `depth` and `delay` (`VIBRATO`)."),
    takes_record("tremolo", K::Value, vibrato_record,
                 "Make the volume waver: a record of `rate`, `depth` and `delay` (`TREMOLO`)."),
    takes_record(
        "pitchenvelope", K::Value, pitchenvelope_record,
        "Slide each note's pitch as it starts: a record of `from`, `to`, `time` and `absolute` (`PITCHENVELOPE`)."),
};

// `layers` is added for `instrument` only. It is a list, so layer_record describes each item
// rather than the whole value. By its help the given layers replace the existing ones; adding or
// changing a single layer is the work of the separate layer operations.
constexpr auto instrument_takes =
    joined<OpParam>({number_param}, instrument_options,
                    {takes_record("layers", K::List, layer_record,
                                  "Its layers, in place of the ones it has: a list of records, each with the settings "
                                  "of `create_instrument_layer` (`LAYER`).")});

constexpr auto set_instrument_takes = joined<OpParam>({number_param}, instrument_options);
// Names all eleven entries of instrument_options, so a call with just a number is refused as
// changing nothing. An option added there must be added here too, or a call giving only that
// option would be turned down. `instrument` has no such rule and accepts a number alone.
constexpr Refusal set_instrument_refuses[] = {
    {none_of<N::name, N::volume, N::pan, N::percussion, N::fixedfreq, N::envelope, N::filter, N::filterenvelope,
             N::vibrato, N::tremolo, N::pitchenvelope>,
     "set_instrument(): give at least one of the instrument's fields"},
};

// Also the option list of apply_instrument, which needs nothing but the number.
constexpr OpParam delete_instrument_takes[] = {number_param};

constexpr auto create_instrument_layer_takes = joined<OpParam>({number_param}, layer_fields);
constexpr Refusal create_instrument_layer_refuses[] = {harmonics_are_numbers};

constexpr OpParam delete_instrument_layer_takes[] = {
    number_param,
    {"index", K::Number, "The layer's place, from 0.", REQUIRED},
};

// Reuses the delete operation's list for its two leading options, number and index, which together
// say which layer is meant. Both are required, and the layer's fields follow them.
constexpr auto set_instrument_layer_takes = joined<OpParam>(delete_instrument_layer_takes, layer_fields);
// The none_of list matches the fourteen entries of layer_fields. number and index are left out on
// purpose: they pick the layer but change nothing, so set_instrument_layer(3, 0) alone is refused
// while adding volume=0.5 passes.
constexpr Refusal set_instrument_layer_refuses[] = {
    harmonics_are_numbers,
    {none_of<N::wave, N::volume, N::detune, N::octave, N::duty, N::harmonics, N::fmtarget, N::fmdepth, N::fmenvelope,
             N::feedback, N::pitchenvelope, N::sample, N::wavetable, N::unison>,
     "set_instrument_layer(): give at least one of the layer's fields"},
};

// `filename` is optional here because leaving it out has a meaning of its own, the game's own
// bank.
constexpr OpParam loadinstruments_takes[] = {
    {"filename", K::Text, "The instrument bank (.vbi), in the game folder; omitted, the game's own."},
    {"instrument", K::Number, "Load only this one (`INSTRUMENT`)."},
};

constexpr OpParam saveinstruments_takes[] = {
    filename_param,
    {"instrument", K::Number, "Save only this one (`INSTRUMENT`)."},
    {"name", K::Text, "What the bank is called (`NAME`)."},
    {"author", K::Text, "Who made it (`AUTHOR`)."},
    {"description", K::Text, "What it is (`DESCRIPTION`)."},
};

// `layer` counts from 0, the same as `index` in the layer operations, so layer=0 is the first
// layer and not a way to say every layer; that is done by omitting it.
constexpr OpParam setinstrumentwav_takes[] = {
    {"instrument", K::Number, "The instrument's number.", REQUIRED},
    {"handle", K::Text, R"(A sound loaded with `loadwav` or `loadmp3`; `""` takes it away.)", REQUIRED},
    {"layer", K::Number, "Only for this layer, from 0; omitted, every layer."},
    {"basepitch", K::Value, R"(The note it was recorded at: "C4", or a MIDI note number (`BASEPITCH`).)"},
    {"loop", K::Range, "The part that repeats while the note is held, `start ... end` in samples (`LOOP`)."},
};

constexpr OpParam instrumentmode_takes[] = {{"mode", K::Text, R"("modern" or "retro".)", REQUIRED}};

constexpr OpSpec rows[] = {
    {{"instrument", "Describe an instrument, or change one: its settings, then its layers.", instrument_takes, 1}},
    {{"set_instrument", "Change an instrument's settings: only the ones given.", set_instrument_takes, 1,
      set_instrument_refuses}},
    {{"delete_instrument", "Forget what this program made of an instrument; a built-in one is itself again.",
      delete_instrument_takes, 1}},
    {{"apply_instrument", "Let the music engine hear an instrument's changes now.", delete_instrument_takes, 1}},
    {{"create_instrument_layer", "Add a layer to an instrument.", create_instrument_layer_takes, 1,
      create_instrument_layer_refuses}},
    {{"set_instrument_layer", "Change one of an instrument's layers: only what is given.", set_instrument_layer_takes,
      2, set_instrument_layer_refuses}},
    {{"delete_instrument_layer", "Remove a layer from an instrument.", delete_instrument_layer_takes, 2}},
    {{"loadinstruments", "Load instruments from a bank file.", loadinstruments_takes, 1}},
    {{"saveinstruments", "Save the instruments this program has defined or changed to a bank file.",
      saveinstruments_takes, 1}},
    {{"setinstrumentwav", "Play a loaded sound as an instrument.", setinstrumentwav_takes, 2}},
    {{"instrumentmode", "Choose how instruments sound.", instrumentmode_takes, 1}},
};

}  // namespace

// This family is the last one `all()` walks, so a row here whose name also exists in an earlier
// family would be unreachable through `find()`.
constinit const std::span<const OpSpec> instruments = rows;

}  // namespace vorex::ops::table
