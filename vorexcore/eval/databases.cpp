// SQL blocks and the databases that they run on.
#include "vorexcore/eval/databases.h"

#include <fmt/format.h>

#include "vorexcore/eval/places.h"
#include "vorexcore/eval/statement_rules.h"
#include "vorexcore/exec/databases.h"
#include "vorexcore/exec/files.h"
#include "vorexcore/exec/reports.h"
#include "vorexerror/report.h"
#include "vorexerror/trim.h"

namespace vorex {
namespace {

// ---- SQL ... END SQL: args[0] is the name ----

struct SqlDefinition : StmtDetail {
    SqlBlock block;
};

// Quoted text loses its quotes, and everything else is read as a number, with 0 standing in for
// what parse_float can't read.
GameValue sql_literal(Pair sql_default_value) {
    const Pair literal = sql_default_value.child();
    if (literal.rule() == classic::string) return Builder::unquoted(literal);
    return sql_number(parse_float(literal.trimmed()).value_or(0));
}

// Sorts the lines of the body by their rule: the statement itself, the parameters in the order of
// their USE lines, and the NULLS entries. Other lines are skipped. Both the SQL statement and
// define_sql_from_text read their blocks here, so the two accept the same lines.
SqlBlock read_sql(Pair pair) {
    SqlBlock block;
    for (Pair line : pair.find(classic::sql_body).children()) {
        if (line.rule() == classic::sql_text) block.sql = trim(line.text());
        if (line.rule() == classic::sql_use) {
            // Names of parameters and columns are those of the SQL, letter by letter.
            SqlBlock::Parameter& parameter = block.parameters.emplace_back();
            parameter.name = line.find(classic::ident).trimmed();
            // Another type than STRING, or none, leaves the type that a new Parameter starts with.
            if (Builder::name(line.find(classic::sql_param_type)) == "STRING") parameter.type = SqlBlock::Type::STRING;
            if (const Pair value = line.find(classic::sql_default_value)) parameter.otherwise = sql_literal(value);
        }
        // One NULLS line may list several columns, each with its own literal.
        if (line.rule() == classic::sql_nulls)
            for (Pair null : line.children())
                block.nulls.push_back({std::string(null.find(classic::ident).trimmed()),
                                       sql_literal(null.find(classic::sql_default_value))});
    }
    return block;
}

// The block is read once, while the program is built; only its name waits until the statement
// runs, since it may be any expression.
void build_sql(Pair pair, Stmt& made, Builder& b) {
    auto definition = std::make_shared<SqlDefinition>();
    definition->block = read_sql(pair);
    made.args = b.expressions(pair);
    made.detail = std::move(definition);
    // The cast holds because detail and run are set together here. Whoever changes one must change
    // the other.
    made.run = [](const Stmt& s, ExecContext& c) {
        define_sql_block(c, display(s.args[0].eval(c)), static_cast<const SqlDefinition&>(*s.detail).block);
    };
}

// ---- OPEN DATABASE: variant is the number of the handle ----

template <bool writable>
void open(const Stmt& s, ExecContext& c) {
    // The path is evaluated before the number is taken, so whatever the expression does comes
    // ahead of any change to the handle.
    std::string path = display(s.args[0].eval(c));
    c.program.files->take(s.variant, c);
    open_database(c, std::move(path), writable, s.variant);
}

void build_open(Pair pair, Stmt& made, Builder& b) {
    made.args = b.expressions(pair);
    made.variant = Builder::handle(pair.find(classic::file_handle));
    const Pair mode = pair.find(classic::database_mode);
    // The mode is settled while building, by picking one of two instances of open. Without a mode,
    // or with another than OUTPUT, the database is opened with writable false.
    made.run = mode && Builder::name(mode) == "OUTPUT" ? open<true> : open<false>;
}

// ---- CALL SQL: args are the name, the arguments, and the variable behind INTO ----

struct SqlNames : StmtDetail {
    std::vector<std::string> arguments;
    bool has_into = false;
};

// Names and values travel apart: the name of argument i is in the detail, its value in args[i +
// 1], as args[0] is the name of the block. With two arguments and INTO, args holds four
// expressions: name, first, second, target.
void call(const Stmt& s, ExecContext& c) {
    const auto& names = static_cast<const SqlNames&>(*s.detail);
    const std::string name = display(s.args[0].eval(c));
    SqlArguments arguments;
    for (std::size_t i = 0; i < names.arguments.size(); ++i)
        arguments.emplace_back(names.arguments[i], s.args[i + 1].eval(c));
    SqlCall result = call_sql(c, s.variant, name, arguments);
    // After a failure the variable behind INTO keeps its value, and without INTO the rows are
    // dropped.
    if (result.failed || !names.has_into) return;
    if (!result.rows.is_set()) return c.report(Report::sql_into_without_rows, {name});
    // The target is the last of args because build_call appends it after the arguments.
    store(s.args.back(), std::move(result.rows), c);
}

void build_call(Pair pair, Stmt& made, Builder& b) {
    auto names = std::make_shared<SqlNames>();
    // This must yield the name alone, since call counts the arguments from args[1] on.
    made.args = b.expressions(pair);
    made.variant = Builder::handle(pair.find(classic::file_handle));
    if (const Pair list = pair.find(classic::sql_arg_list))
        for (Pair argument : list.children()) {
            names->arguments.emplace_back(argument.find(classic::ident).trimmed());
            made.args.push_back(b.expression(argument.find(classic::expression)));
        }
    if (const Pair into = pair.find(classic::ident)) {
        names->has_into = true;
        // Built as a target rather than an expression, because call stores into it.
        made.args.push_back(b.target(into));
    }
    made.detail = std::move(names);
    made.run = call;
}

constexpr StatementRule rules[] = {
    {classic::sql_def, build_sql},
    {classic::open_database_stmt, build_open},
    {classic::call_sql_stmt, build_call},
};

}  // namespace

const std::span<const StatementRule> database_statements = rules;

// Wraps the body in a SQL block with an empty name and parses it as a program, so that the grammar
// of the language serves here too. The empty name is never read; the block is defined under the
// name given by the caller. A parse error is reported and still returns success, while a missing
// block comes back as a Failure.
Result<> define_sql_from_text(ExecContext& context, std::string_view name, std::string_view body) {
    // Blanks and line ends behind the body are cut. For a body of nothing else, find_last_not_of
    // gives npos, and npos + 1 wraps to 0, which leaves an empty body.
    const std::string text =
        fmt::format("SQL \"\"\n{}\nEND SQL\n", body.substr(0, body.find_last_not_of(" \t\r\n") + 1));
    const ParsedText parsed = classic_grammar().parse(classic::program, text);
    if (!parsed) {
        context.report("SQL", format_parse_error(parsed.error().text),
                       "A SQL block holds USE lines for its parameters, then the statement.");
        return {};
    }
    // Goes down from the program by first children until it meets the block, or runs out of pairs.
    Pair block = parsed.pair();
    while (block && block.rule() != classic::sql_def) block = block.child();
    if (!block) return Failure{"a SQL block holds one statement"};
    define_sql_block(context, name, read_sql(block));
    return {};
}

}  // namespace vorex
