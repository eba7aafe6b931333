// A game's own databases, and the SQL blocks that it runs on them.
#pragma once
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <shared_mutex>
#include <stop_token>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "vorexcore/exec/files.h"
#include "vorexcore/value/value.h"

namespace vorex {

/// One statement, whose values stand in it as @name.
struct SqlBlock {
    enum class Type : std::uint8_t { NUMBER, STRING };  // declared, but any number or text is taken
    struct Parameter {
        std::string name;
        Type type = Type::NUMBER;
        GameValue otherwise = GameValue::unset();  // DEFAULT
    };
    struct Null {
        std::string column;
        GameValue value;
    };
    std::string sql;
    std::vector<Parameter> parameters;
    std::vector<Null> nulls;  // what an empty cell of a column reads as
};
/// A number of a USE or NULLS line: an INTEGER when it is whole.
GameValue sql_number(double number);
using SqlArguments = std::vector<std::pair<std::string, GameValue>>;

/// What a block gave.
struct SqlChanges {
    std::int64_t rows = 0, last_id = 0;
};
struct SqlNull {
    std::string column;
    std::size_t row = 0;  // from 1
};
/// The block holds more than one statement, so none of them has run.
struct SqlSeveral {
    std::string message;
};
using SqlResult = std::variant<GameValue, SqlChanges, SqlNull, SqlSeveral>;  // the rows: a list of objects

/// Each open handle has a live connection to a database in memory, which those that may write the same file share, so
/// that none undoes what another has written. The file is written when a handle is closed. No statement reaches any
/// other file, and nothing that one sets for its connection outlives it.
class DatabaseHandles {
    class Database;

public:
    /// What is open for writing, in one program or in all of those that save the same files.
    struct Shared {
        /// Who shares a database stays the same while one is opened or closed. Nobody waits for a statement with it.
        std::mutex opening;
        std::vector<std::shared_ptr<Database>> databases;
    };
    /// To be called before anything is opened.
    void share(std::shared_ptr<Shared> with) { shared = std::move(with); }

    DatabaseHandles();
    ~DatabaseHandles();

    void define(std::string_view name, SqlBlock block);
    std::shared_ptr<const SqlBlock> block(std::string_view name) const;
    std::vector<std::string> block_names() const;  // in capitals and ascending byte order

    bool is_open(HandleNumber number) const;
    /// A writable database is made when there is none.
    Result<> open(HandleNumber number, std::string path, bool writable, FileLoader& loader);
    /// Saves it if it is writable and was used. On failure it stays open. False: it wasn't open. Whoever is stopped
    /// while another program uses it leaves the saving to that one.
    Result<bool> close(HandleNumber number, FileLoader& loader, const std::stop_token& stop = {});
    std::vector<std::string> close_all(FileLoader& loader, const std::stop_token& stop = {});
    /// Statements on one database run one after the other. A stop interrupts one that takes long. With a loader, this
    /// also saves what another program has left to it.
    Result<SqlResult> run(HandleNumber number, const SqlBlock& block, const SqlArguments& arguments,
                          const std::stop_token& stop, FileLoader* loader = nullptr);

    /// Something else is in the file now, such as a new game. What other programs have open replaces it no more.
    void note_save(std::string_view path);

private:
    std::shared_ptr<Database> find(HandleNumber number) const;
    // With `opening` held:
    std::shared_ptr<Database> find_writable(std::string_view path) const;
    void let_go(const std::shared_ptr<Database>& database);

    std::shared_ptr<Shared> shared = std::make_shared<Shared>();
    mutable std::shared_mutex lock;
    std::map<std::string, std::shared_ptr<const SqlBlock>> blocks;
    std::map<HandleNumber, std::shared_ptr<Database>> databases;
};

// The statements of every language: they report their faults and answer whether they worked.

bool define_sql_block(ExecContext& context, std::string_view name, SqlBlock block);
bool open_database(ExecContext& context, std::string path, bool writable, HandleNumber number);
struct SqlCall {
    bool failed = false;
    GameValue rows = GameValue::unset();  // of a statement that gives some
    SqlChanges changes = {};              // of one that doesn't
};
/// A statement without rows sets SQLROWSAFFECTED and SQLLASTID.
SqlCall call_sql(ExecContext& context, HandleNumber number, std::string_view name, const SqlArguments& arguments);

}  // namespace vorex
