#include <fcntl.h>
#include <fmt/format.h>
#include <sqlite3.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>
#include <unordered_map>

#include "vorexcore/vorexnet_db/driver.h"
#include "vorexcore/vorexnet_db/names.h"

namespace vorex {

namespace {

/// The file holds password hashes and secrets. One that everybody may read was made by an older release; whom else its
/// owner lets in is left alone.
void close_to_others(const char* file) {
    struct stat found {};
    if (stat(file, &found) == 0 && S_ISREG(found.st_mode) && found.st_mode & S_IRWXO) chmod(file, S_IRUSR | S_IWUSR);
}

class SqliteDriver : public StoreDriver {
public:
    explicit SqliteDriver(sqlite3* connection) : connection(connection) {}
    ~SqliteDriver() override {
        for (auto& [sql, statement] : statements) sqlite3_finalize(statement);
        sqlite3_close(connection);
    }

    Result<StoreAnswer> query(const std::string& sql, std::span<const StoreParameter> parameters) override {
        auto& statement = statements[sql];
        if (!statement && sqlite3_prepare_v3(connection, sql.c_str(), int(sql.size()), SQLITE_PREPARE_PERSISTENT,
                                             &statement, nullptr) != SQLITE_OK)
            return fault();
        const std::unique_ptr<sqlite3_stmt, int (*)(sqlite3_stmt*)> running(statement, finish);
        // To SQLite `$2` is a name, and names get their places in the order in which they first appear.
        for (int number = 1; const auto& parameter : parameters) {
            const int place = sqlite3_bind_parameter_index(statement, fmt::format("${}", number++).c_str());
            if (!bind(statement, place, parameter)) return fault();
        }

        StoreAnswer answer;
        int state;
        while ((state = sqlite3_step(statement)) == SQLITE_ROW) {
            auto& row = answer.rows.emplace_back();
            for (int column = 0; column < sqlite3_column_count(statement); ++column)
                row.push_back(TRY(value(statement, column)));
        }
        if (state != SQLITE_DONE) return fault();
        answer.changed = sqlite3_changes(connection);
        return answer;
    }

    std::string_view word(std::string_view name) const override {
        constexpr std::pair<std::string_view, std::string_view> words[] = {
            {"begin", "BEGIN IMMEDIATE"},  // a lock taken only when writing begins could be refused halfway
            {"i64", "INTEGER"},
            {"id", "INTEGER PRIMARY KEY AUTOINCREMENT"},
            {"name", "username COLLATE NOCASE"},
            {"size", "LENGTH(CAST(content AS BLOB))"},
            {"time", "TEXT"},
        };
        for (auto& [known, text] : words)
            if (known == name) return text;
        return {};
    }

    Result<bool> has_column(std::string_view table, std::string_view column) override {
        const StoreParameter names[] = {table, column};
        return !TRY(query("SELECT 1 FROM pragma_table_info($1) WHERE name = $2", names)).rows.empty();
    }

    std::string file() const override {
        const char* name = sqlite3_db_filename(connection, "main");
        return name ? name : "";
    }

private:
    Failure fault() const { return {sqlite3_errmsg(connection)}; }

    static int finish(sqlite3_stmt* statement) {
        sqlite3_reset(statement);
        return sqlite3_clear_bindings(statement);
    }

    /// Texts stay where they are until the statement has run.
    static bool bind(sqlite3_stmt* statement, int place, const StoreParameter& parameter) {
        if (auto* number = std::get_if<std::int64_t>(&parameter))
            return sqlite3_bind_int64(statement, place, *number) == SQLITE_OK;
        if (auto* text = std::get_if<std::string_view>(&parameter))
            return sqlite3_bind_text64(statement, place, text->data() ? text->data() : "", text->size(), SQLITE_STATIC,
                                       SQLITE_UTF8) == SQLITE_OK;
        return sqlite3_bind_null(statement, place) == SQLITE_OK;
    }

    static Result<StoreValue> value(sqlite3_stmt* statement, int column) {
        switch (sqlite3_column_type(statement, column)) {
            case SQLITE_NULL: return StoreValue();
            case SQLITE_INTEGER: return StoreValue(std::int64_t(sqlite3_column_int64(statement, column)));
            case SQLITE_TEXT: {
                auto* text = reinterpret_cast<const char*>(sqlite3_column_text(statement, column));
                return StoreValue(std::string(text, std::size_t(sqlite3_column_bytes(statement, column))));
            }
            default:
                return Failure{fmt::format("Invalid column type at index: {}, name: {}", column,
                                           sqlite3_column_name(statement, column))};
        }
    }

    sqlite3* connection;
    std::unordered_map<std::string, sqlite3_stmt*> statements;  // the store asks the same few dozen all the time
};

}  // namespace

Result<std::unique_ptr<StoreDriver>> open_sqlite(const std::string& path) {
    if (!is_sqlite_name(path)) {
        const auto folder = std::filesystem::path(path).parent_path();
        std::error_code fault;
        if (!folder.empty() && !std::filesystem::create_directories(folder, fault) && fault)
            return Failure{fmt::format("create_dir_all {}: {}", folder.string(), fault.message())};
        const int file = open(path.c_str(), O_CREAT | O_EXCL | O_WRONLY | O_CLOEXEC, S_IRUSR | S_IWUSR);
        if (file >= 0) close(file);
    }
    sqlite3* connection = nullptr;
    const int flags = SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE | SQLITE_OPEN_URI | SQLITE_OPEN_NOMUTEX;
    const int state = sqlite3_open_v2(path.c_str(), &connection, flags, nullptr);
    auto driver = std::make_unique<SqliteDriver>(connection);
    if (state != SQLITE_OK) return Failure{fmt::format("open sqlite {}: {}", path, sqlite3_errmsg(connection))};
    sqlite3_busy_timeout(connection, 5000);
    // Fails for a file that was named by mistake, which then stays as it is.
    TRY(driver->query("SELECT 1 FROM sqlite_master", {}).in(fmt::format("open sqlite {}: ", path)));
    close_to_others(driver->file().c_str());
    return driver;
}

}  // namespace vorex
