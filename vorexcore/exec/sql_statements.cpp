// SQL, OPEN DATABASE and CALL SQL, for every language.
#include <fmt/format.h>
#include <fmt/ranges.h>

#include "vorexcore/exec/context.h"
#include "vorexcore/exec/databases.h"
#include "vorexcore/exec/reports.h"
#include "vorexcore/exec/roles.h"
#include "vorexcore/value/letters.h"

namespace vorex {

/// A USE or NULLS line that couldn't be read is still part of the SQL, where it would fail in words about SQL.
static bool refuse_unread_line(ExecContext& context, std::string_view sql) {
    std::string_view line;
    for (std::string_view rest = sql; line.empty() && !rest.empty();) {
        const std::size_t end = std::min(rest.find('\n'), rest.size());
        line = trim(rest.substr(0, end));
        rest.remove_prefix(std::min(end + 1, rest.size()));
    }
    const std::string capitals = upper_case(line);
    const std::string_view word = std::string_view(capitals).substr(0, capitals.find_first_of(" \t"));
    const bool is_use = word == "USE";
    if (!is_use && word != "NULLS") return false;

    const std::string_view before = is_use ? " DEFAULT " : "=";
    const std::size_t at = capitals.find(before);
    bool negative = false;
    for (std::size_t piece = at; piece != capitals.npos; piece = capitals.find(',', piece + 1)) {
        const std::size_t start = piece == at ? piece + before.size() : piece + 1;
        negative |= trim(std::string_view(capitals).substr(start)).starts_with('-');
    }
    if (is_use && negative)
        context.report(
            "SQL", fmt::format("A USE line's DEFAULT can't be negative: `{}`.", line),
            "Leave the DEFAULT out and give the value every time, or give a DEFAULT of 0 or more and turn it "
            "round in the SQL: `-@drift`.");
    else if (is_use)
        context.report("SQL",
                       fmt::format("I can't read this USE line, so it would go to the database as SQL: `{}`.", line),
                       "A USE line is `USE NUMBER name` or `USE STRING name`, with a `DEFAULT` of a number or a string "
                       "if it can be left out: `USE NUMBER least DEFAULT 0`.");
    else if (negative)
        context.report(
            "SQL", fmt::format("A NULLS value can't be negative: `{}`.", line),
            "Give it a value of 0 or more that a real one can't be, like `NULLS seconds = 0`, or let the SQL "
            "choose one: `SELECT COALESCE(seconds, -1) AS seconds`.");
    else
        context.report("SQL",
                       fmt::format("I can't read this NULLS line, so it would go to the database as SQL: `{}`.", line),
                       "A NULLS line is columns and the number or string each reads as when it's empty: `NULLS seconds "
                       "= 0, name = \"\"`.");
    return true;
}

bool define_sql_block(ExecContext& context, std::string_view name, SqlBlock block) {
    if (context.stopped()) return false;
    if (trim(name).empty()) {
        context.report("SQL", "A SQL block needs a name",
                       "Name it so CALL SQL can find it: SQL \"topScores\" ... END SQL");
        return false;
    }
    if (refuse_unread_line(context, block.sql)) return false;
    context.program.databases->define(name, std::move(block));
    return true;
}

bool open_database(ExecContext& context, std::string path, bool writable, HandleNumber number) {
    if (context.stopped()) return false;
    if (writable && refuse_file_writing(context, "OPEN DATABASE")) return false;
    if (refuse_handle_in_use(context, number, "OPEN DATABASE")) return false;
    Program& program = context.program;
    const auto opened = program.databases->open(number, std::move(path), writable, *program.loader);
    if (!opened && writable)
        context.report("OPEN DATABASE", opened.error(),
                       "A writable database is created if it does not exist, so this is usually a path that cannot be "
                       "written, or a file that is not a database.");
    else if (!opened)
        context.report(Report::database_unreadable, {opened.error()});
    return static_cast<bool>(opened);
}

SqlCall call_sql(ExecContext& context, HandleNumber number, std::string_view name, const SqlArguments& arguments) {
    if (context.stopped()) return {.failed = true};
    Program& program = context.program;
    const auto fail = [&](std::string_view message, std::optional<std::string> hint) {
        context.report("CALL SQL", message, hint);
        return SqlCall{.failed = true};
    };
    const auto block = program.databases->block(name);
    if (!block) {
        const auto known = program.databases->block_names();
        return fail(fmt::format("There is no SQL block called \"{}\"", name),
                    known.empty()
                        ? "No SQL blocks are registered yet. A block must run before it can be called — declare "
                          "it at the top of the program, like a BEHAVIOR."
                        : fmt::format("Registered blocks: {}", fmt::join(known, ", ")));
    }
    auto result = program.databases->run(number, *block, arguments, context.stopping, program.loader.get());
    if (!result) return fail(result.error(), {});
    if (const auto* several = std::get_if<SqlSeveral>(&*result))
        return fail(
            several->message,
            "SQL blocks are named and called one at a time, so each needs its own block: SQL \"makeRuns\" ... END "
            "SQL, SQL \"makeScores\" ... END SQL, then CALL SQL each in turn.");
    if (const auto* null = std::get_if<SqlNull>(&*result)) {
        context.report(Report::sql_null, {name, null->column, null->row});
        return {.failed = true};
    }
    if (const auto* changes = std::get_if<SqlChanges>(&*result)) {
        context.assign_by_name("SQLROWSAFFECTED", changes->rows);
        context.assign_by_name("SQLLASTID", changes->last_id);
        return {.changes = *changes};
    }
    return {.rows = std::get<GameValue>(std::move(*result))};
}

}  // namespace vorex
