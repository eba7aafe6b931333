// What the store needs of a database. Everything else about SQL is the same for all of them.
#pragma once
#include <chrono>
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "vorexerror/result.h"

namespace vorex {

using StoreParameter = std::variant<std::monostate, std::int64_t, std::string_view>;
using StoreValue = std::variant<std::monostate, std::int64_t, std::string>;

struct StoreAnswer {
    std::vector<std::vector<StoreValue>> rows;
    std::int64_t changed = 0;  // rows that the statement wrote or removed
};

/// An open connection. The store uses it from one thread at a time.
class StoreDriver {
public:
    virtual ~StoreDriver() = default;

    /// Runs one statement; `$1` stands for the first parameter. Fails with the database's own words.
    virtual Result<StoreAnswer> query(const std::string& sql, std::span<const StoreParameter> parameters) = 0;

    /// How this database writes what the others write differently: `begin`, `i64`, `id`, `name`, `size`, `time`.
    /// Empty for any other name.
    virtual std::string_view word(std::string_view name) const = 0;

    virtual Result<bool> has_column(std::string_view table, std::string_view column) = 0;

    /// From now on the table's new rows get higher ids than this one.
    virtual Result<> raise_ids(std::string_view table, std::int64_t above) = 0;

    /// Whether the connection is lost. The next question will make a new one.
    virtual bool has_gone() const { return false; }

    /// Another connection to the same database, which can be read from it while this one writes. None where there can
    /// be no other.
    virtual std::unique_ptr<StoreDriver> reader() const { return nullptr; }

    /// Whether the transaction that has failed can do better now: the connection was lost in the middle of it, or the
    /// disk was full.
    virtual bool is_worth_repeating() const { return false; }

    /// Whether so much more can be saved, and others find room on the disk meanwhile.
    virtual bool has_room(std::uint64_t) { return true; }

    /// The file that everything lies in; empty when it isn't in one.
    virtual std::string file() const { return {}; }
};

/// Opens the file, or makes it together with the folders that are missing.
Result<std::unique_ptr<StoreDriver>> open_sqlite(const std::string& path);

/// Connects, and again whenever the connection was lost between two transactions. A statement fails when the database
/// has been silent for `patience`, or away for that long, or for the address's `connect_timeout` if that is longer.
/// Transactions of all servers with the same table prefix take turns.
Result<std::unique_ptr<StoreDriver>> open_postgres(const std::string& address, std::string_view table_prefix,
                                                   std::chrono::seconds patience = std::chrono::seconds(10));

}  // namespace vorex
