#include "vorexcore/exec/databases.h"

#include <fmt/format.h>
#include <sqlite3.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cmath>
#include <cstring>
#include <filesystem>

#include "vorexchannel/wait.h"
#include "vorexcore/exec/loader.h"
#include "vorexcore/exec/memory_reserve.h"
#include "vorexcore/value/array.h"
#include "vorexcore/value/letters.h"
#include "vorexcore/value/object.h"
#include "vorexerror/log.h"

namespace vorex {
namespace {

struct CloseConnection {
    void operator()(sqlite3* connection) const { sqlite3_close_v2(connection); }
};
struct Finalize {
    void operator()(sqlite3_stmt* statement) const { sqlite3_finalize(statement); }
};
struct Free {
    void operator()(void* memory) const { sqlite3_free(memory); }
};
using Connection = std::unique_ptr<sqlite3, CloseConnection>;
using Prepared = std::unique_ptr<sqlite3_stmt, Finalize>;

Failure last_error(sqlite3* connection) { return {sqlite3_errmsg(connection)}; }

bool same_name(std::string_view left, std::string_view right) {
    return left.size() == right.size() &&
           sqlite3_strnicmp(left.data(), right.data(), static_cast<int>(left.size())) == 0;
}

Result<std::string> image_of(sqlite3* connection) {
    sqlite3_int64 size = 0;
    const std::unique_ptr<unsigned char, Free> image(sqlite3_serialize(connection, "main", &size, 0));
    if (!image && size != 0) return Failure{"SQLite could not serialize the database"};
    return std::string(reinterpret_cast<const char*>(image.get()), static_cast<std::size_t>(size));
}

/// What follows the statement that SQLite took, without blanks, semicolons and comments.
std::string_view rest_of(std::string_view text) {
    const auto drop = [&](std::string_view open, std::string_view close) {
        if (!text.starts_with(open)) return false;
        const std::size_t end = text.find(close, open.size());
        text.remove_prefix(end == text.npos ? text.size() : end + close.size());
        return true;
    };
    do text = trim(text);
    while (drop(";", "") || drop("--", "\n") || drop("/*", "*/"));
    return text;
}

/// On one line, and no longer than a glance takes.
std::string shortened(std::string_view text) {
    std::string line;
    for (const char byte : text) {
        const bool blank = byte == ' ' || (byte >= '\t' && byte <= '\r');
        if (!blank || !line.ends_with(' ')) line += blank ? ' ' : byte;
    }
    line.resize(byte_of_character(line, 48));
    return line;
}

Result<> bind(sqlite3_stmt* statement, const std::string& name, const GameValue& value) {
    const std::string place = "@" + name;
    if (const std::size_t at = place.find('\0'); at != place.npos)
        return Failure{fmt::format("nul byte found in provided data at position: {}", at)};
    const int index = sqlite3_bind_parameter_index(statement, place.c_str());
    if (index == 0) return Failure{place + " is not used by this statement"};
    int result = SQLITE_OK;
    if (value.is_text()) {
        const std::string& text = value.text();
        result = sqlite3_bind_text(statement, index, text.data(), static_cast<int>(text.size()), SQLITE_TRANSIENT);
    } else if (value.is_integer()) {
        result = sqlite3_bind_int64(statement, index, value.as_integer());
    } else if (value.is_float()) {
        result = sqlite3_bind_double(statement, index, value.as_float());
    } else {
        return Failure{fmt::format("{} was given {}, which has no SQL equivalent — pass a number or a string", place,
                                   kind_name(value))};
    }
    if (result != SQLITE_OK) return last_error(sqlite3_db_handle(statement));
    return {};
}

/// Unset when the cell is empty.
GameValue cell(sqlite3_stmt* statement, int column) {
    switch (sqlite3_column_type(statement, column)) {
        case SQLITE_INTEGER: return std::int64_t(sqlite3_column_int64(statement, column));
        case SQLITE_FLOAT: return nearest_finite(sqlite3_column_double(statement, column));  // of the text "1e999", too
        case SQLITE_BLOB: return sqlite3_column_bytes(statement, column);
        case SQLITE_NULL: return GameValue::unset();
        default: break;
    }
    const auto* text = reinterpret_cast<const char*>(sqlite3_column_text(statement, column));
    return valid_utf8({text ? text : "", static_cast<std::size_t>(sqlite3_column_bytes(statement, column))});
}

/// Ends a statement soon after a stop.
class Interrupt {
public:
    Interrupt(sqlite3* connection, const std::stop_token& stop) : connection(connection), stop(stop) {
        const auto stopped = [](void* self) -> int { return static_cast<Interrupt*>(self)->stop.stop_requested(); };
        sqlite3_progress_handler(connection, 1000, stopped, this);
    }
    ~Interrupt() { sqlite3_progress_handler(connection, 0, nullptr, nullptr); }

private:
    sqlite3* const connection;
    const std::stop_token stop;
};

}  // namespace

class DatabaseHandles::Database {
public:
    const std::string path;
    const bool writable;
    std::atomic<std::size_t> handles = 0;  // of all programs that share it
    // What programs make in place of a file that isn't there yet is no new game: then they go on to share this one.
    bool has_file = false;
    bool is_replaced = false;           // by a file that it must not overwrite
    std::atomic<bool> is_left = false;  // by a program that was stopped and couldn't wait to save it

    Database(std::string path, bool writable) : path(std::move(path)), writable(writable) {}

    Result<> connect(std::string image) {
        sqlite3* opened = nullptr;
        const int result = sqlite3_open_v2(":memory:", &opened, SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE, nullptr);
        Connection made(opened);
        if (!made) return Failure{"SQLite could not allocate a connection"};
        if (result != SQLITE_OK) return last_error(opened);
        if (!image.empty()) {
            // A database in memory has no write-ahead log, so one that was saved with it says that it has none.
            for (const std::size_t version : {18, 19})
                if (version < image.size() && image[version] == 2) image[version] = 1;
            auto* copy = static_cast<unsigned char*>(sqlite3_malloc64(image.size()));
            if (!copy) return Failure{"out of memory reading database"};
            std::memcpy(copy, image.data(), image.size());
            const auto size = static_cast<sqlite3_int64>(image.size());
            const unsigned flags = SQLITE_DESERIALIZE_FREEONCLOSE |
                                   (writable ? SQLITE_DESERIALIZE_RESIZEABLE : SQLITE_DESERIALIZE_READONLY);
            if (sqlite3_deserialize(opened, "main", copy, size, size, flags) != SQLITE_OK) return last_error(opened);
        }
        sqlite3_db_config(opened, SQLITE_DBCONFIG_ENABLE_FKEY, 1, nullptr);
        sqlite3_limit(opened, SQLITE_LIMIT_LENGTH, static_cast<int>(MAX_TEXT_BYTES));
        sqlite3_set_authorizer(opened, authorize, this);
        connection = std::move(made);
        return {};
    }

    /// Whether its pages can be read at all.
    Result<> check() {
        if (sqlite3_exec(connection.get(), "SELECT count(*) FROM sqlite_master", nullptr, nullptr, nullptr) !=
            SQLITE_OK)
            return last_error(connection.get());
        return {};
    }

    /// Waits for whoever uses it. Where that may be another program, whoever is stopped gives up, and gets none.
    std::unique_lock<std::timed_mutex> turn(const std::stop_token& stop) {
        std::unique_lock hold(lock, std::defer_lock);
        // By the clock that the sanitizer for threads knows.
        const auto soon = [] { return std::chrono::system_clock::now() + std::chrono::milliseconds(50); };
        while (!hold.try_lock_until(soon()) && !(stop.stop_requested() && handles > 1)) continue;
        return hold;
    }

    Result<SqlResult> run(const SqlBlock& block, const SqlArguments& arguments, const std::stop_token& stop) {
        const auto hold = turn(stop);
        if (!hold) return Failure{sqlite3_errstr(SQLITE_INTERRUPT)};
        if (!connection) return Failure{"the database was closed"};
        sqlite3_set_last_insert_rowid(connection.get(), 0);
        auto result = [&] {
            const Interrupt interrupt(connection.get(), stop);
            return execute(block, arguments);
        }();
        if (lasting) renew();
        if (result) modified = true;
        return result;
    }

    /// For whose turn it is.
    Result<> save(FileLoader& loader, bool and_end) {
        if (is_replaced && modified) {
            warn("[VorexCore] Warning: '{}' stays as another program has saved it since it was opened", path);
        } else if (writable && modified) {
            const auto saved = within_memory([&]() -> Result<> {
                return loader.write(path, TRY(image_of(connection.get())), FileLoader::Content::bytes);
            });
            if (!saved) return Failure{fmt::format("Cannot save '{}': {}", path, saved.error())};
            modified = false;
            has_file = true;
        }
        if (and_end) connection.reset();
        return {};
    }

private:
    /// Refuses what would reach another file or the process, and notes what would outlast its statement.
    static int authorize(void* self, int action, const char* first, const char* second, const char* schema,
                         const char*) {
        constexpr std::string_view of_the_process[] = {"temp_store_directory", "data_store_directory",
                                                       "hard_heap_limit", "soft_heap_limit"};
        auto& database = *static_cast<Database*>(self);
        const std::string_view name = first ? first : "";
        switch (action) {
            case SQLITE_ATTACH:  // VACUUM attaches a nameless one for its own use
                if (!first || !name.empty()) return SQLITE_DENY;
                database.lasting = true;
                break;
            case SQLITE_PRAGMA:
                if (std::ranges::any_of(of_the_process, [&](auto pragma) { return same_name(name, pragma); }))
                    return SQLITE_DENY;
                database.lasting = true;
                break;
            case SQLITE_FUNCTION:  // that one takes and shows addresses in memory
                if (same_name(second, "fts3_tokenizer")) return SQLITE_DENY;
                break;
            case SQLITE_TRANSACTION:
            case SQLITE_SAVEPOINT: database.lasting = true; break;
            default:
                if (schema && std::string_view(schema) == "temp") database.lasting = true;
        }
        return SQLITE_OK;
    }

    /// A fresh connection to the same database. Without memory for it the old one goes on.
    void renew() {
        lasting = false;
        if (!sqlite3_get_autocommit(connection.get()))
            sqlite3_exec(connection.get(), "ROLLBACK", nullptr, nullptr, nullptr);
        if (auto image = image_of(connection.get())) (void)connect(std::move(*image));
        lasting = false;
    }

    Result<SqlResult> execute(const SqlBlock& block, const SqlArguments& arguments) {
        sqlite3* const database = connection.get();
        if (block.sql.find('\0') != block.sql.npos)
            return Failure{"the statement contains a NUL byte, which SQL cannot express"};
        sqlite3_stmt* prepared = nullptr;
        const char* rest = nullptr;
        if (sqlite3_prepare_v2(database, block.sql.c_str(), -1, &prepared, &rest) != SQLITE_OK)
            return last_error(database);
        const Prepared statement(prepared);
        if (!statement) return Failure{"the block contains no statement to run"};
        if (const std::string_view more = rest_of(rest); !more.empty())
            return SqlSeveral{
                fmt::format("a SQL block holds one statement, and this one is followed by another (`{}`). "
                            "Give each statement its own named block and CALL them in order.",
                            shortened(more))};
        for (const auto& [name, value] : arguments) TRY(bind(prepared, name, value));

        const int columns = sqlite3_column_count(prepared);
        if (columns == 0) {
            const int before = sqlite3_total_changes(database);
            if (const int result = sqlite3_step(prepared); result != SQLITE_ROW && result != SQLITE_DONE)
                return last_error(database);
            // SQLite keeps the count of an earlier statement when this one changes no rows.
            const bool changed = sqlite3_total_changes(database) != before;
            return SqlResult(SqlChanges{changed ? sqlite3_changes(database) : 0, sqlite3_last_insert_rowid(database)});
        }
        return read_rows(prepared, columns, block);
    }

    Result<SqlResult> read_rows(sqlite3_stmt* statement, int columns, const SqlBlock& block) {
        std::vector<std::string> names;
        std::vector<const GameValue*> empty(static_cast<std::size_t>(columns));
        for (int i = 0; i < columns; ++i) {
            const char* name = sqlite3_column_name(statement, i);
            names.push_back(valid_utf8(name ? name : ""));
            for (const auto& null : block.nulls)
                if (!empty[static_cast<std::size_t>(i)] && same_name(null.column, names.back()))
                    empty[static_cast<std::size_t>(i)] = &null.value;
        }
        std::vector<GameValue> rows;
        std::optional<SqlNull> null;  // the statement runs to its end all the same
        int result;
        while ((result = sqlite3_step(statement)) == SQLITE_ROW) {
            if (null) continue;
            if (rows.size() == MAX_ARRAY_ELEMENTS)
                return Failure{"the statement gives more rows than an array can hold"};
            std::vector<Object::Field> fields;
            for (std::size_t i = 0; i < names.size() && !null; ++i) {
                GameValue value = cell(statement, static_cast<int>(i));
                if (!value.is_set() && !empty[i]) null = SqlNull{names[i], rows.size() + 1};
                if (!value.is_set() && empty[i]) value = *empty[i];
                fields.emplace_back(names[i], std::move(value));
            }
            if (!null) rows.push_back(make_object(std::move(fields)));
        }
        if (result != SQLITE_DONE) return last_error(sqlite3_db_handle(statement));
        if (null) return SqlResult(std::move(*null));
        return SqlResult(make_list(std::move(rows)));
    }

    std::timed_mutex lock;
    Connection connection;
    bool modified = false;
    bool lasting = false;
};

DatabaseHandles::DatabaseHandles() = default;
DatabaseHandles::~DatabaseHandles() = default;

GameValue sql_number(double number) {
    return std::trunc(number) == number || std::isnan(number) ? GameValue(to_integer(number)) : GameValue(number);
}

void DatabaseHandles::define(std::string_view name, SqlBlock block) {
    auto made = std::make_shared<const SqlBlock>(std::move(block));
    std::unique_lock hold(lock);
    blocks[upper_case(name)].swap(made);
}

std::shared_ptr<const SqlBlock> DatabaseHandles::block(std::string_view name) const {
    std::shared_lock hold(lock);
    const auto found = blocks.find(upper_case(name));
    return found == blocks.end() ? nullptr : found->second;
}

std::vector<std::string> DatabaseHandles::block_names() const {
    std::shared_lock hold(lock);
    std::vector<std::string> names;
    for (const auto& [name, block] : blocks) names.push_back(name);
    return names;
}

std::shared_ptr<DatabaseHandles::Database> DatabaseHandles::find(HandleNumber number) const {
    std::shared_lock hold(lock);
    const auto found = databases.find(number);
    return found == databases.end() ? nullptr : found->second;
}

std::shared_ptr<DatabaseHandles::Database> DatabaseHandles::find_writable(std::string_view path) const {
    const auto normal = [](const std::filesystem::path& any) { return any.lexically_normal(); };
    for (const auto& database : shared->databases)
        if (normal(database->path) == normal(path)) return database;
    return nullptr;
}

void DatabaseHandles::let_go(const std::shared_ptr<Database>& database) {
    if (--database->handles == 0) std::erase(shared->databases, database);
}

bool DatabaseHandles::is_open(HandleNumber number) const { return find(number) != nullptr; }

Result<> DatabaseHandles::open(HandleNumber number, std::string path, bool writable, FileLoader& loader) {
    return channel_blocking([&]() -> Result<> {
        const std::lock_guard in_order(shared->opening);
        auto database = writable ? find_writable(path) : nullptr;
        if (!database) {
            database = std::make_shared<Database>(path, writable);
            std::string image = TRY(loader.find(path, FileLoader::Content::bytes)).value_or("");
            if (image.empty() && !writable) return Failure{fmt::format("Cannot read database '{}'", path)};
            database->has_file = !image.empty();
            auto connected = database->connect(std::move(image));
            if (connected) connected = database->check();
            if (!connected) return Failure{fmt::format("'{}' is not a readable database: {}", path, connected.error())};
        }
        std::unique_lock hold(lock);
        if (!databases.emplace(number, database).second)
            return Failure{fmt::format("Handle #{} is already in use", number)};
        if (++database->handles == 1 && writable) shared->databases.push_back(std::move(database));
        return {};
    });
}

Result<bool> DatabaseHandles::close(HandleNumber number, FileLoader& loader, const std::stop_token& stop) {
    return channel_blocking([&]() -> Result<bool> {
        const auto database = find(number);
        if (!database) return false;
        const auto turn = database->turn(stop);
        if (!turn) database->is_left = true;
        const std::lock_guard in_order(shared->opening);
        if (find(number) != database) return false;  // another thread was faster
        if (turn) TRY(database->save(loader, database->handles == 1));
        let_go(database);
        std::unique_lock hold(lock);
        databases.erase(number);
        return true;
    });
}

std::vector<std::string> DatabaseHandles::close_all(FileLoader& loader, const std::stop_token& stop) {
    std::vector<std::string> failures;
    for (unsigned number = 0; number <= 255; ++number)
        if (const auto closed = close(static_cast<HandleNumber>(number), loader, stop); !closed)
            failures.push_back(closed.error());
    const std::lock_guard in_order(shared->opening);
    std::unique_lock hold(lock);
    for (const auto& [number, database] : databases) let_go(database);  // what can't be saved
    databases.clear();
    return failures;
}

void DatabaseHandles::note_save(std::string_view path) {
    const std::lock_guard in_order(shared->opening);
    const auto database = find_writable(path);
    const std::shared_lock hold(lock);
    const bool is_own = std::ranges::any_of(databases, [&](const auto& one) { return one.second == database; });
    if (!database || !database->has_file || is_own) return;
    database->is_replaced = true;
    std::erase(shared->databases, database);
}

Result<SqlResult> DatabaseHandles::run(HandleNumber number, const SqlBlock& block, const SqlArguments& arguments,
                                       const std::stop_token& stop, FileLoader* loader) {
    const auto database = find(number);
    if (!database) return Failure{fmt::format("No database open on handle #{}", number)};
    for (const auto& [name, value] : arguments)
        if (std::ranges::none_of(block.parameters, [&](auto& known) { return same_name(known.name, name); }))
            return Failure{fmt::format("@{} is not declared by this SQL block", name)};
    SqlArguments bound;
    for (const auto& parameter : block.parameters) {
        const auto given =
            std::ranges::find_if(arguments, [&](auto& argument) { return same_name(argument.first, parameter.name); });
        bound.emplace_back(parameter.name, given == arguments.end() ? parameter.otherwise : given->second);
        if (!bound.back().second.is_set())
            return Failure{fmt::format("@{} has no value and no DEFAULT", parameter.name)};
    }
    return channel_blocking([&] {
        auto result = database->run(block, bound, stop);
        if (loader && database->is_left.exchange(false)) {
            const auto turn = database->turn(stop);
            const std::lock_guard in_order(shared->opening);
            if (turn) (void)database->save(*loader, false);  // if that fails, a later close() tells
        }
        return result;
    });
}

}  // namespace vorex
