#include <fcntl.h>
#include <fmt/format.h>
#include <sqlite3.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <unistd.h>

#include <condition_variable>
#include <filesystem>
#include <mutex>
#include <optional>
#include <thread>
#include <unordered_map>
#include <utility>

#include "vorexcore/vorexnet_db/disk_reserve.h"
#include "vorexcore/vorexnet_db/driver.h"
#include "vorexcore/vorexnet_db/names.h"

namespace vorex {

namespace {

/// The files hold password hashes and secrets. One that everybody may read was made by an older release, or copied
/// here; whom else its owner lets in is left alone.
void close_to_others(const std::string& database) {
    for (const char* ending : {"", "-wal", "-shm"}) {
        const std::string file = database + ending;
        struct stat found {};
        if (stat(file.c_str(), &found) == 0 && S_ISREG(found.st_mode) && found.st_mode & S_IRWXO)
            chmod(file.c_str(), S_IRUSR | S_IWUSR);
    }
}

std::int64_t size_of(const std::string& file) {
    struct stat found {};
    return stat(file.c_str(), &found) == 0 ? found.st_size : 0;
}

using Connection = std::unique_ptr<sqlite3, decltype(&sqlite3_close)>;

constexpr int patience = 5000;  // milliseconds, with others who write to the file

Result<Connection> connect(const std::string& path) {
    sqlite3* opened = nullptr;
    const int flags = SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE | SQLITE_OPEN_URI | SQLITE_OPEN_NOMUTEX;
    const int state = sqlite3_open_v2(path.c_str(), &opened, flags, nullptr);
    Connection connection(opened, sqlite3_close);
    if (state != SQLITE_OK) return Failure{sqlite3_errmsg(opened)};
    if (sqlite3_db_readonly(opened, "main")) return Failure{sqlite3_errstr(SQLITE_READONLY)};
    sqlite3_busy_timeout(opened, patience);
    return connection;
}

/// What is written goes to the end of a log, so that it disturbs nobody who reads. From there somebody must carry it
/// into the database, which takes long when a backup has held it up: so that happens on a thread of its own.
class Log {
public:
    Log(Connection opened, sqlite3* writer, DiskReserve& reserve) : own(std::move(opened)), reserve(reserve) {
        sqlite3_exec(own.get(), "SELECT 1 FROM sqlite_master", nullptr, nullptr, nullptr);  // else it knows of no log
        sqlite3_wal_hook(
            writer,
            [](void* self, sqlite3*, const char*, int pages) {
                if (pages >= longest) static_cast<Log*>(self)->carry_over();
                return SQLITE_OK;
            },
            this);
    }

    /// Gives how many pages of the log are in the database now. Some ways to do it wait for those who read, but only
    /// for so many milliseconds: a backup takes long.
    int checkpoint(int mode, int patience = 0) {
        const std::lock_guard one_after_the_other(carrying);
        int pages = 0, done = 0;
        sqlite3_busy_timeout(own.get(), patience);  // others would wait with it
        sqlite3_wal_checkpoint_v2(own.get(), nullptr, mode, &pages, &done);
        return done;
    }

private:
    static constexpr int longest = 1000;  // pages of 4 KiB

    void carry_over() {
        {
            std::lock_guard hold(lock);
            is_long = true;
        }
        changed.notify_one();
    }

    void work(const std::stop_token& stop) {
        std::unique_lock hold(lock);
        while (changed.wait(hold, stop, [&] { return is_long; })) {
            is_long = false;
            hold.unlock();
            // Others write on meanwhile. Only for the little that has come in the end they wait, so that the log is
            // empty once and begins anew. Whatever a long reader forbids now, the next time will do.
            for (int before = 0, now = 0; now = checkpoint(SQLITE_CHECKPOINT_PASSIVE), now - before > longest;)
                before = now;
            checkpoint(SQLITE_CHECKPOINT_RESTART);
            reserve.fill();
            hold.lock();
        }
    }

    const Connection own;
    std::mutex carrying;
    DiskReserve& reserve;
    std::mutex lock;
    std::condition_variable_any changed;
    bool is_long = false;
    std::jthread thread{[this](const std::stop_token& stop) { work(stop); }};
};

class SqliteDriver : public StoreDriver {
public:
    SqliteDriver(std::string path, Connection opened)
        : path(std::move(path)), connection(std::move(opened)), reserve(file()) {}
    ~SqliteDriver() override {
        for (auto& [sql, statement] : statements) sqlite3_finalize(statement);
        if (!log) return;
        log.reset();
        connection.reset();
        reserve.fill();  // with what the log has taken up
    }

    /// SQLite maps the log's index into memory. On a disk without room for that, touching it would end the process.
    bool has_room_for_index() {
        if (disk_space() < 2 * index_size) reserve.lend(1 << 20);
        return disk_space() >= 2 * index_size;
    }

    /// Fails for a file that was named by mistake, which then stays as it is.
    Result<> look() {
        TRY(run("SELECT 1 FROM sqlite_master", {}));
        close_to_others(file());
        return {};
    }

    /// Fails where the disk can't do it, such as some that are reached over a network. Then all is as it was.
    Result<> keep_log() {
        const auto mode = TRY(query("PRAGMA journal_mode = WAL", {}));
        if (mode.rows.empty() || mode.rows[0][0] != StoreValue("wal")) return Failure{"this database has no log"};
        TRY(query("BEGIN IMMEDIATE", {}));
        TRY(query("COMMIT", {}));
        TRY(query("PRAGMA journal_size_limit = 16777216", {}));
        TRY(query("PRAGMA secure_delete = FAST", {}));  // else removing a large file writes as much as saving it
        page_size = number("PRAGMA page_size"), pages = number("PRAGMA page_count");
        take_room_for_index();
        take_room_for_log();
        reserve.take_back();
        log.emplace(TRY(connect(path)), connection.get(), reserve);
        return {};
    }

    /// Works without memory that is shared with others. A disk that is full has to keep the log.
    Result<> go_alone() {
        TRY(run("PRAGMA locking_mode = EXCLUSIVE", {}));
        TRY(look());
        if (const auto done = run("PRAGMA journal_mode = DELETE", {}); !done) {
            if (!was_full) return Failure{done.error()};
            reserve.take_back();  // which says so
            return {};
        }
        TRY(run("PRAGMA locking_mode = NORMAL", {}));
        return look();
    }

    Result<StoreAnswer> query(const std::string& sql, std::span<const StoreParameter> parameters) override {
        if (!log) return run(sql, parameters);
        if (sql == "COMMIT") return commit();
        if (was_full && sql == word("begin")) make_room();
        auto answer = run(sql, parameters);
        if (sql == "ROLLBACK") end_loan();
        return answer;
    }

    bool is_worth_repeating() const override { return log && was_full; }

    bool has_room(std::uint64_t bytes) override {
        constexpr std::int64_t for_others = 2 * DiskReserve::usual_size, plenty = 256 << 20;
        const auto left = [&] { return room() + number("PRAGMA freelist_count") * page_size - std::int64_t(bytes); };
        if (!log || left() > plenty) return true;
        // Others may fill the disk at any time. Then the reserve must do for all that isn't in the database yet.
        if (missing() > DiskReserve::usual_size / 4 || left() < for_others) {
            log->checkpoint(SQLITE_CHECKPOINT_TRUNCATE, 500);
            take_room_for_log();
        }
        return left() >= for_others;
    }

    std::string_view word(std::string_view name) const override {
        constexpr std::pair<std::string_view, std::string_view> words[] = {
            {"begin", "BEGIN IMMEDIATE"},  // a lock taken only when writing begins could be refused halfway
            {"i64", "INTEGER"},
            {"id", "INTEGER PRIMARY KEY AUTOINCREMENT"},
            {"name", "username COLLATE NOCASE"},
            {"length", "LENGTH(CAST(content AS BLOB))"},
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

    Result<> raise_ids(std::string_view table, std::int64_t above) override {
        const StoreParameter values[] = {table, above};
        const auto raised =
            TRY(query("UPDATE sqlite_sequence SET seq = MAX(seq, $2) WHERE name = $1 COLLATE NOCASE", values));
        if (!raised.changed) TRY(query("INSERT INTO sqlite_sequence (name, seq) VALUES ($1, $2)", values));
        return {};
    }

    std::unique_ptr<StoreDriver> reader() const override {
        auto other = log ? connect(path) : Failure{"it would hold up who writes"};
        if (!other) return nullptr;
        return std::make_unique<SqliteDriver>(path, std::move(*other));
    }

    std::string file() const override {
        const char* name = sqlite3_db_filename(connection.get(), "main");
        return name ? name : "";
    }

private:
    Result<StoreAnswer> run(const std::string& sql, std::span<const StoreParameter> parameters) {
        auto& statement = statements[sql];
        if (!statement && sqlite3_prepare_v3(connection.get(), sql.c_str(), int(sql.size()), SQLITE_PREPARE_PERSISTENT,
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
        answer.changed = sqlite3_changes(connection.get());
        return answer;
    }

    std::int64_t number(const std::string& pragma) {
        const auto answer = run(pragma, {});
        return answer ? std::get<std::int64_t>(answer->rows.at(0).at(0)) : 0;
    }

    /// What the disk can still take, once all that is in the log has its place in the database.
    std::int64_t room() { return disk_space() + reserve.size() - missing(); }
    std::int64_t disk_space() const {
        struct statvfs disk {};
        if (statvfs(file().c_str(), &disk)) return std::numeric_limits<std::int32_t>::max();  // nobody can tell
        return std::int64_t(disk.f_bavail * disk.f_frsize);
    }

    /// By how much the database will grow when the log is carried over.
    std::int64_t missing() {
        return std::max<std::int64_t>(number("PRAGMA page_count") * page_size - size_of(file()), 0);
    }

    /// What couldn't be carried over would keep the log from ever beginning anew, and then nobody could save.
    Result<StoreAnswer> commit() {
        const std::int64_t now = number("PRAGMA page_count");
        if (now > pages && room() < 0) {
            was_full = true;
            return Failure{sqlite3_errstr(SQLITE_FULL)};
        }
        auto answer = run("COMMIT", {});
        if (answer) pages = now;
        if (answer) end_loan();
        return answer;
    }

    /// The log begins anew. The reserve gives only what that takes, since others may be waiting for any room.
    void make_room() {
        was_full = false;
        log->checkpoint(SQLITE_CHECKPOINT_RESTART, 500);
        if (missing() == 0 && take_room_for_log()) return;
        has_borrowed = true;
        reserve.lend(missing() + shortest_log);
        take_room_for_log();
        log->checkpoint(SQLITE_CHECKPOINT_RESTART, 500);
    }
    /// Through the file that SQLite has open: if we closed one of our own, all its locks would go, too.
    void take_room_for_index() const {
        std::error_code gone;
        for (const auto& open : std::filesystem::directory_iterator("/proc/self/fd", gone))
            if (std::filesystem::read_symlink(open, gone) == file() + "-shm")
                fallocate(std::stoi(open.path().filename()), 0, 0, index_size);
    }
    bool take_room_for_log() const {
        const int log = ::open((file() + "-wal").c_str(), O_WRONLY | O_CLOEXEC);
        const bool is_taken = log >= 0 && ::fallocate(log, 0, 0, shortest_log) == 0;
        if (log >= 0) ::close(log);
        return is_taken;
    }
    void end_loan() {
        if (std::exchange(has_borrowed, false)) reserve.take_back();
    }

    Failure fault() {
        const int code = sqlite3_errcode(connection.get());
        if (code == SQLITE_FULL || code == SQLITE_IOERR) was_full = true;  // the latter where the index can't grow
        return {sqlite3_errmsg(connection.get())};
    }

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

    static constexpr std::int64_t shortest_log = 2 << 20, index_size = 128 << 10;

    const std::string path;
    Connection connection;
    std::unordered_map<std::string, sqlite3_stmt*> statements;  // the store asks the same few dozen all the time
    std::int64_t page_size = 0, pages = 0;                      // as many as the last transaction has left
    bool was_full = false;                                      // the disk, since the last one began
    bool has_borrowed = false;
    DiskReserve reserve;
    std::optional<Log> log;  // none for a reader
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
    const std::string step = fmt::format("open sqlite {}: ", path);
    auto driver = std::make_unique<SqliteDriver>(path, TRY(connect(path).in(step)));
    if (!driver->has_room_for_index() || !driver->look() || !driver->keep_log()) {
        driver = std::make_unique<SqliteDriver>(path, TRY(connect(path).in(step)));
        TRY(driver->go_alone().in(step));
    }
    return driver;
}

}  // namespace vorex
