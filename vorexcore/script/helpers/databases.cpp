// SQL blocks and the databases that they run on.
#include "vorexcore/exec/databases.h"

#include <fmt/format.h>

#include "vorexcore/script/helper.h"
#include "vorexcore/value/letters.h"

namespace vorex::script {
namespace {

using enum ops::ParamKind;

/// Unset for what is neither a number nor a text.
GameValue sql_value(const GameValue& value) {
    if (value.is_float()) return sql_number(value.as_float());
    return value.is_integer() || value.is_text() ? value : GameValue::unset();
}

Result<SqlBlock> block_of(HelperCall& call) {
    SqlBlock block{.sql = std::string(trim(call.text("text")))};
    const Object defaults(TRY(call.fields("defaults")));
    for (const auto& [name, given] : TRY(call.fields("params"))) {
        const std::string type = upper_case(display(given));
        if (type != "NUMBER" && type != "STRING")
            return Failure{fmt::format("parameter {} is NUMBER or STRING, not {}", name, type)};
        const GameValue otherwise = defaults.get(name);
        if (otherwise.is_set() && !sql_value(otherwise).is_set())
            return Failure{"a SQL default or NULL value is a number or a string"};
        block.parameters.push_back(
            {name, type == "STRING" ? SqlBlock::Type::STRING : SqlBlock::Type::NUMBER, sql_value(otherwise)});
    }
    for (const auto& [column, given] : TRY(call.fields("nulls"))) {
        if (!sql_value(given).is_set()) return Failure{fmt::format("nulls[{}] is a number or a string", column)};
        block.nulls.push_back({column, sql_value(given)});
    }
    return block;
}

Answer define_sql(HelperCall& call) {
    auto block = block_of(call);
    if (!block) return Refusal{Refusal::value, block.error()};
    define_sql_block(call.context, call.text("name"), *std::move(block));
    return {};
}

Answer open(HelperCall& call) {
    const std::string mode = call.text("mode", "r");
    if (mode != "r" && mode != "rw")
        return Refusal{Refusal::value, "mode is 'r' (read-only, FOR INPUT) or 'rw' (FOR OUTPUT)"};
    if (!call.may_run("OPEN DATABASE")) return {};
    const Session::FreeHandle handle(call.session);
    if (!handle.number) return Refusal{Refusal::system, "every file handle (1-255) is in use"};
    open_database(call.context, call.text("path"), mode == "rw", *handle.number);
    return *handle.number;
}

Result<HandleNumber> handle_of(const HelperCall& call) {
    const GameValue handle = call["handle"];
    if (!handle.is_integer() || handle.as_integer() < 0 || handle.as_integer() > UINT8_MAX)
        return Failure{"this database is closed"};
    return static_cast<HandleNumber>(handle.as_integer());
}

Answer call_block(HelperCall& call) {
    const HandleNumber handle = TRY(handle_of(call));
    const SqlArguments values = TRY(call.fields("values"));
    const SqlCall result = call_sql(call.context, handle, call.text("block"), values);
    if (result.rows.is_set()) return result.rows;
    return make_object({{"rows_affected", result.changes.rows}, {"last_id", result.changes.last_id}});
}

Answer close(HelperCall& call) {
    if (call.optional("handle")) close_handle(call.context, TRY(handle_of(call)));
    return {};
}

constexpr ops::OpParam define_takes[] = {
    {"name", Text, "What a database's `call` knows it by.", required},
    {"text", Text, "One statement, whose values stand in it as @name.", required},
    {"params", Value, "For each of those, \"NUMBER\" or \"STRING\"."},
    {"defaults", Value, "What they are when a call leaves them out."},
    {"nulls", Value, "For columns that may be NULL, what that reads as."},
};
constexpr ops::OpParam open_takes[] = {
    {"path", Text, "From the game's folder.", required},
    {"mode", Value, "\"r\" to read, \"rw\" to write too; else \"r\"."},
};
constexpr ops::OpParam call_takes[] = {
    {"handle", Number, "Of the database; not given once it is closed."},
    {"block", Text, "The statement's name.", required},
    {"values", Value, "A record of its parameters."},
};

constexpr Helper rows[] = {
    {takes("define_sql", define_takes, "Give a SQL statement a name."), define_sql, Gives::value, "SQL"},
    {takes("open_database", open_takes, "A database of the game, with `call` and `close`. Closing saves it."), open,
     Gives::database},
    hidden({takes("call_sql", call_takes, "A list of rows, or the rows_affected and last_id of a write."), call_block,
            Gives::rows, "CALL SQL"}),
    hidden({takes("close_database", std::span(call_takes).first(1), "Saves it and frees its handle."), close}),
};

}  // namespace

std::span<const Helper> database_helpers() { return rows; }

}  // namespace vorex::script
