// The instruments of a program, and which of them the sound engine has yet to hear of.
#pragma once
#include <cstdint>
#include <map>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "vorexaudio-protocol/instruments.h"
#include "vorexcore/media/sound/first_use.h"

namespace vorex {

class Program;

/// What a program has defined, changed or loaded hides the built-in instrument of the same number. Any thread may call
/// it; instruments are copied out and stored back whole.
class InstrumentBank {
public:
    static constexpr std::string_view own_file = "instruments.vbi";

    /// The program's bank, with the game's own file in it.
    static InstrumentBank& of(Program& program);
    /// Why the game's own file, or a part of some file, couldn't be used: the hint for a missing instrument.
    std::optional<std::string> load_error() const;

    /// Its own or a built-in one. None for a number that no instrument can have.
    std::optional<InstrumentDefinition> find(std::int64_t number) const;
    std::vector<std::uint32_t> own_numbers() const;  // ascending
    void define(std::uint32_t number, InstrumentDefinition instrument);
    /// False if it has no instrument of its own with that number.
    bool remove(std::uint32_t number);

    /// Takes in a bank file, unless it has taken in that very text before. Answers the instruments of the file.
    Result<InstrumentTable> merge(const std::string& text);
    /// Its own instruments, under the name, author and description of the files that it took in.
    InstrumentBankFile as_file() const;

    // ---- keeping the engine up to date ----

    std::vector<std::uint32_t> changed_numbers() const;  // ascending
    /// The instrument, if the engine doesn't hold exactly this. Otherwise it no longer counts as changed.
    std::optional<InstrumentDefinition> undelivered(std::uint32_t number);
    /// The engine now holds this. If that isn't what the bank holds, the number counts as changed.
    void record_delivered(std::uint32_t number, const InstrumentDefinition& instrument);

private:
    void load(Program& program);
    // Under the lock.
    const InstrumentDefinition* stored(std::uint32_t number) const;
    bool is_delivered(std::uint32_t number) const;

    FirstUse loading;
    mutable std::mutex lock;  // guards what follows
    InstrumentTable own;
    InstrumentBankFile heading{.name = "VorexBasic Instruments", .version = "1.0"};
    std::optional<std::string> fault;
    std::set<std::string> merged_texts;
    std::set<std::uint32_t> changed;
    std::map<std::uint32_t, std::string> delivered;  // as JSON
};

Result<InstrumentBankFile> read_instrument_bank(std::string_view text);

/// Fails for an index that names none of the instrument's layers.
Result<> check_layer(const InstrumentDefinition& instrument, std::int64_t number, std::int64_t index);

/// Sends an instrument to the program's sound engine, unless that holds it already.
Result<> send_instrument(Program& program, std::uint32_t number);
/// The same for all that have changed; before every note.
Result<> send_changed_instruments(Program& program);

}  // namespace vorex
