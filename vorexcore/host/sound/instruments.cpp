// Statements that define, change, load and save instruments. Each works on a copy, so one that fails changes nothing.
#include <fmt/format.h>

#include <algorithm>

#include "vorexcore/exec/files.h"
#include "vorexcore/host/families.h"
#include "vorexcore/host/sound/handlers.h"
#include "vorexcore/host/sound/instrument_settings.h"
#include "vorexcore/media/sound/audio_bus.h"
#include "vorexcore/media/sound/instrument_bank.h"
#include "vorexcore/value/letters.h"
#include "vorexrecord/json.h"

namespace vorex {
namespace {

// The sign is checked first so that a negative number gets its own report; within_32_bits then has
// only the upper bound to judge.
Result<std::uint32_t> read_number(Call& call, Name name = Name::number) {
    const std::int64_t number = call.integer(name);
    if (number < 0) return failure(Report::instrument_number_negative, {number});
    return within_32_bits(number, "instrument number");
}

// Refuses only a negative index. The upper bound depends on the instrument, so callers pass the
// index to check_layer once they have found it.
Result<std::int64_t> read_index(Call& call) {
    const std::int64_t index = call.integer(Name::index);
    if (index < 0) return failure(Report::instrument_layer_negative, {index});
    return index;
}

// Relies on new_instrument() having at least one layer, since the index isn't checked.
InstrumentLayer plain_layer() { return new_instrument().layers[0]; }

// Starts from the plain layer, so whatever the statement leaves out keeps its default.
Result<InstrumentLayer> read_layer(Call& call) {
    InstrumentLayer layer = plain_layer();
    TRY(apply_settings(call, layer));
    return layer;
}

/// One that isn't there is reported at once, since only this fault has a hint.
Result<InstrumentDefinition> existing(Call& call, std::uint32_t number) {
    const InstrumentBank& bank = InstrumentBank::of(call.program);
    if (auto instrument = bank.find(number)) return *std::move(instrument);
    Failure missing = failure(Report::instrument_missing, {number});
    // The bank's load error goes along as the hint. The failure is returned as well, so that TRY
    // in the caller ends the statement.
    call.refuse(missing.text, bank.load_error());
    return missing;
}

// Targets are indexes into the same layer list. With 2 layers, FMTARGET(2) on layer 0 is refused
// because only 0 and 1 exist, and FMTARGET(0) on layer 0 because it names itself. Without layers
// the loop never runs, so count - 1 can't wrap around.
Result<> check_fm_targets(const InstrumentDefinition& instrument, std::uint32_t number) {
    const std::size_t count = instrument.layers.size();
    for (std::size_t index = 0; index < count; ++index) {
        if (!instrument.layers[index].fmTarget) continue;
        const auto target = static_cast<std::size_t>(*instrument.layers[index].fmTarget);
        const std::string fault = fmt::format("instrument {} layer {} has FMTARGET({})", number, index, target);
        if (target >= count)
            return Failure{fmt::format("{}, but the instrument has {} layer(s) (valid targets are 0 to {})", fault,
                                       count, count - 1)};
        if (target == index) return Failure{fault + " pointing at itself; use FEEDBACK for self-modulation"};
    }
    return {};
}

// Checks the whole instrument and not just the layer that changed, because adding or removing a
// layer also changes which targets are valid. The bank gets the copy only when the check passes.
Result<> store(Call& call, std::uint32_t number, InstrumentDefinition instrument) {
    TRY(check_fm_targets(instrument, number));
    InstrumentBank::of(call.program).define(number, std::move(instrument));
    return {};
}

// ---- instruments ----

Result<> define_instrument(Call& call) {
    const std::uint32_t number = TRY(read_number(call));
    std::vector<InstrumentLayer> layers;
    // Each record is a Call of its own, so a layer's settings are read from its record and not
    // from the statement around it. All of them are read before the bank is asked, and the first
    // faulty one ends the statement.
    for (Call& layer : call.records(Name::layers)) layers.push_back(TRY(read_layer(layer)));
    // A number already in use is changed and not reset: settings that the statement leaves out
    // stay as they were.
    InstrumentDefinition instrument = InstrumentBank::of(call.program).find(number).value_or(new_instrument());
    TRY(apply_settings(call, instrument));
    // Layers that are given replace the old ones together. An instrument with three layers that is
    // given one ends up with one; given none, it keeps its three.
    if (!layers.empty()) instrument.layers = std::move(layers);
    // Keeps the rule that a defined instrument has a layer, which delete_layer keeps too.
    if (instrument.layers.empty()) instrument.layers.push_back(plain_layer());
    return store(call, number, std::move(instrument));
}

// Unlike define_instrument this needs the instrument to be there, and it leaves the number of
// layers to the layer statements.
Result<> set_instrument(Call& call) {
    const std::uint32_t number = TRY(read_number(call));
    InstrumentDefinition instrument = TRY(existing(call, number));
    TRY(apply_settings(call, instrument));
    return store(call, number, std::move(instrument));
}

Result<> delete_instrument(Call& call) {
    const std::uint32_t number = TRY(read_number(call));
    if (InstrumentBank::of(call.program).remove(number)) return {};
    return failure(Report::instrument_nothing_to_delete, {number});
}

Result<> apply_instrument(Call& call) {
    const std::uint32_t number = TRY(read_number(call));
    // Called only for its report on a missing instrument; the copy is dropped, since
    // send_instrument goes by the number.
    TRY(existing(call, number));
    return send_instrument(call.program, number);
}

// ---- layers ----

Result<> set_layer(Call& call) {
    const std::uint32_t number = TRY(read_number(call));
    const std::int64_t index = TRY(read_index(call));
    InstrumentDefinition instrument = TRY(existing(call, number));
    // Must come before the indexing below, which doesn't check its range.
    TRY(check_layer(instrument, number, index));
    TRY(apply_settings(call, instrument.layers[index]));
    return store(call, number, std::move(instrument));
}

// The new layer goes to the end, so the indexes of the others, and the FM targets that name them,
// stay right. On an instrument with two layers it becomes layer 2: it may target 0 or 1, while
// store refuses 2 as itself.
Result<> create_layer(Call& call) {
    const std::uint32_t number = TRY(read_number(call));
    InstrumentLayer layer = TRY(read_layer(call));
    InstrumentDefinition instrument = TRY(existing(call, number));
    instrument.layers.push_back(std::move(layer));
    return store(call, number, std::move(instrument));
}

Result<> delete_layer(Call& call) {
    const std::uint32_t number = TRY(read_number(call));
    const std::int64_t index = TRY(read_index(call));
    InstrumentDefinition instrument = TRY(existing(call, number));
    TRY(check_layer(instrument, number, index));
    // The last layer can't go, so that an instrument never ends up empty through this statement.
    if (instrument.layers.size() == 1) return failure(Report::instrument_last_layer, {number});
    // Later layers move down by one, while the FM targets keep their numbers.
    instrument.layers.erase(instrument.layers.begin() + index);
    const Result<> stored = store(call, number, std::move(instrument));
    // Adds an explanation to a refusal caused by the shift. If layer 2 of three targets layer 1
    // and layer 0 is deleted, it becomes layer 1 and points at itself. The bank then still holds
    // all three layers.
    return stored ? stored : Failure{stored.error() + failure(Report::instrument_fm_shifted, {index}).text};
}

// ---- files ----

Result<std::optional<std::uint32_t>> read_only_one(Call& call) {
    // No number means all instruments. It has to be an empty optional, since 0 is a valid number.
    if (!call.given(Name::instrument)) return std::nullopt;
    return TRY(read_number(call, Name::instrument));
}

// Parses the whole file but defines just the one instrument, so the others in the bank stay
// untouched. The engine is reached through send_changed_instruments and not with the file's text,
// which would bring it all the others.
Result<> load_one(Call& call, const std::string& file, const std::string& text, std::uint32_t number) {
    const InstrumentTable instruments = instruments_by_number(TRY(read_instrument_bank(text)));
    if (!instruments.contains(number)) return failure(Report::instrument_file_lacks, {file, number});
    InstrumentBank::of(call.program).define(number, instruments.at(number));
    return send_changed_instruments(call.program);
}

Result<> load_instruments(Call& call) {
    const std::string file = call.text(Name::filename, InstrumentBank::own_file);
    const auto only = TRY(read_only_one(call));
    const auto text = channel_blocking([&] { return call.program.loader->read_text(file); });
    // A game need not have an instrument file of its own, so only a file that the statement names
    // must be readable.
    if (!text && !call.given(Name::filename)) return {};
    if (!text) return failure(Report::instrument_file_unreadable, {file, text.error()});
    if (only) return load_one(call, file, *text, *only);

    InstrumentBank& bank = InstrumentBank::of(call.program);
    // The bank goes first: a text that it can't merge never reaches the engine.
    const auto instruments = bank.merge(*text);
    if (!instruments) return failure(Report::instrument_file_merge, {file, instruments.error()});
    // The statement also runs without audio, and then only the bank is filled.
    if (call.program.audio) TRY(call.program.audio->load_instrument_bank(*text));
    // Notes what the engine got with the text. If the engine refuses it, TRY has returned before
    // this and nothing counts as delivered.
    for (const auto& [number, instrument] : *instruments) bank.record_delivered(number, instrument);
    return {};
}

/// A handle means nothing in another run, so a file names its samples by their paths alone.
Result<> drop_handles(InstrumentBankFile& file) {
    for (auto& [number, instrument] : file.instruments)
        for (std::size_t index = 0; index < instrument.layers.size(); ++index) {
            auto& sample = instrument.layers[index].sample;
            if (!sample) continue;
            // Without its handle such a sample would have nothing left to name it. sample_of
            // leaves the path empty when the audio knows no source for a handle.
            if (sample->wavPath.empty()) return failure(Report::instrument_sample_without_file, {number, index});
            sample->wavHandle.reset();
        }
    return {};
}

Result<> save_instruments(Call& call) {
    const std::string path = call.text(Name::filename);
    const auto only = TRY(read_only_one(call));
    const auto name = optional_text(call, Name::name), author = optional_text(call, Name::author),
               description = optional_text(call, Name::description);
    // A copy of the bank in the form of a file, so the filtering and the dropped handles below
    // don't touch the bank.
    InstrumentBankFile file = InstrumentBank::of(call.program).as_file();
    if (name) file.name = *name;
    if (author) file.author = author;
    if (description) file.description = description;
    // The file keys its instruments by the number as text, hence to_string.
    if (only) std::erase_if(file.instruments, [&](const auto& entry) { return entry.first != std::to_string(*only); });
    if (file.instruments.empty())
        return only ? failure(Report::instrument_nothing_to_save, {*only}) : failure(Report::bank_nothing_to_save);
    // Runs after the filter, so a sample without a file in another instrument doesn't stop the
    // saving of this one.
    TRY(drop_handles(file));

    std::string text;
    if (const auto refused = record::save_json(text, file)) return failure(Report::bank_not_written, {*refused});
    return write_file(call.program, path, text);
}

// ---- how the engine plays them ----

void instrument_mode(Call& call) {
    const std::string mode = lower_case(call.text(Name::mode));
    if (mode == "modern" || mode == "retro")
        succeeded(call, call.program.audio->send(AudioCommand::SetInstrumentMode{mode}));
    else
        call.refuse(Report::instrument_mode_unknown, {mode});
}

/// "C4" is 60, "Bb3" 58.
std::optional<std::int64_t> note_by_name(std::string_view written) {
    // The position of a letter is its distance from C in semitones: c 0, d 2, e 4, f 5, g 7, a 9,
    // b 11. The blanks hold the places of the notes between, which # and b reach.
    constexpr std::string_view scale = "c d ef g a b";
    const std::string small = lower_case(trim(written));
    std::string_view name = small;
    if (name.empty() || scale.find(name[0]) == scale.npos) return {};
    // The 12 makes octave 4 of C come out as 12 + 0 + 48 = 60.
    std::int64_t note = 12 + static_cast<std::int64_t>(scale.find(name[0]));
    name.remove_prefix(1);
    // The first letter is already gone, so a b here is a flat: "bb3" gives 12 + 11 - 1 + 36 = 58.
    if (name.starts_with('#') || name.starts_with('b')) {
        note += name[0] == '#' ? 1 : -1;
        name.remove_prefix(1);
    }
    const auto octave = parse_integer(name);
    // The limit to 32 bits keeps the multiplication by 12 below from overflowing.
    if (!octave || !std::in_range<std::int32_t>(*octave)) return {};
    return note + 12 * *octave;
}

/// A4, unless a note is given by its number or its name.
std::uint8_t read_base_note(Call& call) {
    std::optional<std::int64_t> note;
    if (const auto given = call.value(Name::basepitch))
        note = given->is_number() ? to_i64(*given) : note_by_name(display(*given));
    // An unreadable name or a note out of range isn't reported but gives the default. G9 is 127
    // and still counts; G#9 would be 128 and falls back.
    return note && *note >= 0 && *note <= 127 ? static_cast<std::uint8_t>(*note) : LayerSample().baseNote;
}

// A negative value becomes 0 without a report; only one too large for 32 bits fails.
Result<std::uint32_t> raised_to_zero(const GameValue& value, std::string_view what) {
    return within_32_bits(std::max<std::int64_t>(to_i64(value), 0), what);
}

Result<AudioCommand::SetInstrumentWav> read_binding(Call& call, std::uint32_t number) {
    AudioCommand::SetInstrumentWav binding{number};
    if (const auto layer = call.value(Name::layer)) binding.layer = TRY(raised_to_zero(*layer, "layer index"));
    binding.wav_handle = call.text(Name::handle);
    binding.base_note = read_base_note(call);
    // Without LOOP the command keeps its default loop behavior.
    if (!call.given(Name::loop)) return binding;
    const auto [first, second] = two_values(call, Name::loop);
    const std::uint32_t start = TRY(raised_to_zero(first, "LOOP start")), end = TRY(raised_to_zero(second, "LOOP end"));
    binding.loop_behavior = LoopBehavior::Manual{start, end};
    return binding;
}

// Puts the command that the engine got into the bank's form. An empty handle gives no sample,
// which takes the sample off the layers it is stored in.
std::optional<LayerSample> sample_of(const AudioCommand::SetInstrumentWav& binding, const AudioBus& audio) {
    if (binding.wav_handle.empty()) return {};
    LayerSample sample{audio.loaded_source(binding.wav_handle).value_or(""), binding.wav_handle, binding.base_note};
    if (const auto* loop = binding.loop_behavior.value.get_if<LoopBehavior::Manual>()) {
        sample.loopPoints = {loop->start, loop->end};
        sample.loopMode = LoopMode::Manual;
    }
    return sample;
}

/// The bank notes it as well, or the next change of the instrument would take it from the engine again.
Result<> set_instrument_wav(Call& call) {
    const std::int64_t number = call.integer(Name::instrument);
    if (number < 0 || number > 255) {
        call.refuse(Report::instrument_wav_number, {number});
        return {};
    }
    const auto binding = TRY(read_binding(call, static_cast<std::uint32_t>(number)));
    InstrumentBank& bank = InstrumentBank::of(call.program);
    auto instrument = bank.find(number);
    // Only an instrument in the bank has layers to check against; for others the engine alone
    // judges the layer.
    if (instrument && binding.layer) TRY(check_layer(*instrument, number, *binding.layer));
    // The engine goes first, so the bank doesn't note a sample that it refused.
    TRY(call.program.audio->send(binding));
    if (!instrument) return {};
    // Without a layer the sample goes to each of them; with layer 1 of three, only index 1
    // changes.
    for (std::size_t index = 0; index < instrument->layers.size(); ++index)
        if (!binding.layer || binding.layer == index)
            instrument->layers[index].sample = sample_of(binding, *call.program.audio);
    bank.define(binding.instrument, *std::move(instrument));
    return {};
}

// The handlers marked Needs::audio use the audio without testing for it, so they depend on that
// mark, while load_instruments tests for itself. instrument_mode stands without reported<> because
// it returns nothing and reports its own outcome.
constexpr Statement rows[] = {
    {"INSTRUMENT", "instrument", reported<define_instrument>, Role::load},
    {"SET INSTRUMENT", "set_instrument", reported<set_instrument>, Role::load},
    {"DELETE INSTRUMENT", "delete_instrument", reported<delete_instrument>, Role::load},
    {"APPLY INSTRUMENT", "apply_instrument", reported<apply_instrument>, Role::load},
    {"SET INSTRUMENT LAYER", "set_instrument_layer", reported<set_layer>, Role::load},
    {"CREATE INSTRUMENT LAYER", "create_instrument_layer", reported<create_layer>, Role::load},
    {"DELETE INSTRUMENT LAYER", "delete_instrument_layer", reported<delete_layer>, Role::load},
    {"LOADINSTRUMENTS", "loadinstruments", reported<load_instruments>, Role::load},
    {"SAVEINSTRUMENTS", "saveinstruments", reported<save_instruments>, Role::load},
    {"INSTRUMENTMODE", "instrumentmode", instrument_mode, Role::audio, Needs::audio},
    {"SETINSTRUMENTWAV", "setinstrumentwav", reported<set_instrument_wav>, Role::audio, Needs::audio},
};

}  // namespace

const std::span<const Statement> instrument_statements = rows;

}  // namespace vorex
