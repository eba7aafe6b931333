/*
 * Keeps a program's instruments and knows which of them the engine still lacks. Merging, defining
 * and removing mark numbers in changed; send_changed_instruments goes through these, and
 * send_instrument sends what differs from the JSON last noted in delivered. The program's own
 * instruments hide built-in ones of the same number. One lock guards the tables, and stored and
 * is_delivered rely on their caller to hold it.
 */
#include "vorexcore/media/sound/instrument_bank.h"

#include <algorithm>
#include <utility>

#include "vorexcore/exec/loader.h"
#include "vorexcore/exec/program.h"
#include "vorexcore/exec/reports.h"
#include "vorexcore/media/sound/audio_bus.h"
#include "vorexrecord/json.h"

namespace vorex {

Result<InstrumentBankFile> read_instrument_bank(std::string_view text) {
    InstrumentBankFile file;
    if (const auto refused = record::read_json(text, file)) return failure(Report::bank_text_invalid, {*refused});
    return file;
}

Result<> check_layer(const InstrumentDefinition& instrument, std::int64_t number, std::int64_t index) {
    const std::int64_t count = std::ssize(instrument.layers);
    if (index >= 0 && index < count) return {};
    // With three layers, index 3 fails and 2 is given as the highest. Without layers the highest
    // is given as 0 rather than -1.
    return failure(Report::instrument_layer_missing, {number, index, count, std::max<std::int64_t>(count - 1, 0)});
}

// ---- files ----

static bool is_number(const std::string& key) { return !instruments_by_number({.instruments = {{key, {}}}}).empty(); }

InstrumentBank& InstrumentBank::of(Program& program) {
    InstrumentBank& bank = *program.instruments;
    (void)bank.loading.ensure([&] {
        // Success is reported whatever happens, so the file is tried once only. What went wrong is
        // kept for load_error.
        bank.load(program);
        return Result<>();
    });
    return bank;
}

void InstrumentBank::load(Program& program) {
    const auto fail = [&](std::string why) {
        // Takes the lock itself, so it must not be called while the lock is held. merge has let go
        // of it by the time it returns.
        std::lock_guard hold(lock);
        fault = std::move(why);
    };
    const auto text = program.loader->read_text(own_file);
    if (!text) return fail(text.error());
    const auto instruments = merge(*text);
    if (!instruments) return fail(failure(Report::bank_invalid, {own_file, instruments.error()}).text);
    // The audio bus sends this file when it starts the engine.
    for (const auto& [number, instrument] : *instruments) record_delivered(number, instrument);
}

std::optional<std::string> InstrumentBank::load_error() const {
    std::lock_guard hold(lock);
    return fault;
}

Result<InstrumentTable> InstrumentBank::merge(const std::string& text) {
    const InstrumentBankFile file = TRY(read_instrument_bank(text));
    InstrumentTable instruments = instruments_by_number(file);
    std::lock_guard hold(lock);
    // A text that was merged before changes nothing, so instruments that were redefined since then
    // keep their new form. The caller still gets what the text holds.
    if (!merged_texts.insert(text).second) return instruments;

    // Only what the file states replaces the heading; the rest stays from earlier files. A key
    // that is no number is noted as the fault, but the numbered instruments are still taken.
    if (!file.name.empty()) heading.name = file.name;
    if (file.version) heading.version = file.version;
    if (file.author) heading.author = file.author;
    if (file.description) heading.description = file.description;
    for (const auto& [key, instrument] : file.instruments)
        if (!is_number(key)) fault = failure(Report::bank_key_not_number, {key}).text;
    for (const auto& [number, instrument] : instruments) {
        own[number] = instrument;
        changed.insert(number);
    }
    return instruments;
}

// Built-in instruments are left out unless the program has its own under that number.
InstrumentBankFile InstrumentBank::as_file() const {
    std::lock_guard hold(lock);
    InstrumentBankFile file = heading;
    for (const auto& [number, instrument] : own) file.instruments[std::to_string(number)] = instrument;
    return file;
}

// ---- instruments ----

const InstrumentDefinition* InstrumentBank::stored(std::uint32_t number) const {
    // The pointer leads into the tables, so it may only be used while the lock is held; find and
    // undelivered hand out copies.
    if (const auto found = own.find(number); found != own.end()) return &found->second;
    const auto found = builtin_instruments().find(number);
    return found == builtin_instruments().end() ? nullptr : &found->second;
}

std::optional<InstrumentDefinition> InstrumentBank::find(std::int64_t number) const {
    // A plain cast would turn -1 into 4294967295 and look up the wrong instrument.
    if (!std::in_range<std::uint32_t>(number)) return {};
    std::lock_guard hold(lock);
    const InstrumentDefinition* instrument = stored(static_cast<std::uint32_t>(number));
    return instrument ? std::optional(*instrument) : std::nullopt;
}

std::vector<std::uint32_t> InstrumentBank::own_numbers() const {
    std::lock_guard hold(lock);
    std::vector<std::uint32_t> numbers;
    for (const auto& [number, instrument] : own) numbers.push_back(number);
    return numbers;
}

void InstrumentBank::define(std::uint32_t number, InstrumentDefinition instrument) {
    std::lock_guard hold(lock);
    own[number] = std::move(instrument);
    changed.insert(number);
}

bool InstrumentBank::remove(std::uint32_t number) {
    std::lock_guard hold(lock);
    // A built-in instrument can't be removed, only one that hides it.
    if (!own.erase(number)) return false;
    // If a built-in one comes to light again, it now counts as undelivered and is sent. If there
    // is none, undelivered just drops the number.
    delivered.erase(number);
    changed.insert(number);
    return true;
}

// ---- the engine ----

std::vector<std::uint32_t> InstrumentBank::changed_numbers() const {
    std::lock_guard hold(lock);
    // A copy, so that sending can change the set while the caller goes through the numbers.
    return {changed.begin(), changed.end()};
}

bool InstrumentBank::is_delivered(std::uint32_t number) const {
    const InstrumentDefinition* instrument = stored(number);
    const auto sent = delivered.find(number);
    // A number without an instrument counts as delivered, which is why undelivered can use the
    // stored pointer without a check.
    return !instrument || (sent != delivered.end() && sent->second == record::to_json(*instrument));
}

std::optional<InstrumentDefinition> InstrumentBank::undelivered(std::uint32_t number) {
    std::lock_guard hold(lock);
    if (!is_delivered(number)) return *stored(number);
    changed.erase(number);
    return {};
}

void InstrumentBank::record_delivered(std::uint32_t number, const InstrumentDefinition& instrument) {
    std::lock_guard hold(lock);
    delivered[number] = record::to_json(instrument);
    // Sending happens without the lock, so the instrument may have been redefined meanwhile. Then
    // what was sent no longer matches, and the number stays marked for another round.
    if (is_delivered(number))
        changed.erase(number);
    else
        changed.insert(number);
}

Result<> send_instrument(Program& program, std::uint32_t number) {
    InstrumentBank& bank = InstrumentBank::of(program);
    const auto instrument = bank.undelivered(number);
    // Without audio the number stays marked, so it can still be sent later.
    if (!instrument || !program.audio) return {};
    // Noted as delivered only after this succeeds; a failure leaves the number marked.
    TRY(program.audio->load_instrument(number, *instrument));
    bank.record_delivered(number, *instrument);
    return {};
}

Result<> send_changed_instruments(Program& program) {
    // The first failure ends the round, and the numbers not reached stay marked for the next call.
    for (const std::uint32_t number : InstrumentBank::of(program).changed_numbers())
        TRY(send_instrument(program, number));
    return {};
}

}  // namespace vorex
