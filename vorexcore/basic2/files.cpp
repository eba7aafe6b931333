// Text files, by line and whole, and databases.
#include "vorexcore/basic2/files.h"

#include <fmt/format.h>

#include "vorexcore/basic2/declarations.h"
#include "vorexcore/basic2/game_calls.h"
#include "vorexcore/basic2/runner.h"
#include "vorexcore/basic2/values.h"
#include "vorexcore/exec/databases.h"
#include "vorexcore/exec/roles.h"
#include "vorexcore/ops/rows.h"
#include "vorexcore/value/object.h"
#include "vorexerror/ascii.h"

namespace vorex::basic2 {

HandleNumber basic2_file_handle_arg(const HostCall& call, std::string_view statement) {
    const Value& file = call[0];
    if (file.is(Kind::integer) && file.integer() >= 1 && file.integer() <= 255) return file.integer();
    refuse_call(fmt::format("{} takes a file that `OPEN` gave, and this is {}", statement, value_kind_phrase(file)));
}

namespace {

/// Also as in other languages: `OPEN("a.txt", "w")`, "write", "output" or "r". Anything else might mean to add to it.
bool is_for_output(const Value& given) {
    if (!given.is(Kind::text)) return given.is_true();
    const std::string mode = small_letters(text_of(given));
    const bool output = mode.starts_with('w') || mode.starts_with('o');
    if (!output && !mode.starts_with('r'))
        refuse_call(fmt::format(
            "OPEN doesn't know \"{}\": `!! output` writes a file afresh, and `!! append` adds to it", mode));
    return output;
}

Value open(HostCall& call) {
    const bool output = is_for_output(call[1]), append = call[2].is_true();
    if (output && append)
        refuse_call("OPEN writes a file afresh with `output` or adds to it with `append`, and this has both");
    ExecContext& context = context_of(call);
    if ((output || append) && refuse_file_writing(context, "OPEN")) return {};

    const script::Session::FreeHandle handle(Runner::of(call).session);
    if (!handle.number)
        refuse_call("OPEN has no room for another file: 255 are open. `CLOSE` the ones that are finished with");
    const FileMode mode = output ? FileMode::Output : append ? FileMode::Append : FileMode::Input;
    const auto opened =
        context.program.files->open(*handle.number, value_to_text(call[0]), mode, *context.program.loader);
    if (!opened) context.report("OPEN", opened.error());
    return *handle.number;
}

Value write(HostCall& call) {
    const HandleNumber file = basic2_file_handle_arg(call, "WRITE");
    ExecContext& context = context_of(call);
    const auto written = context.program.files->write_line(file, joined_with_spaces(array_of(call[1]).values()));
    if (!written) context.report("WRITE", written.error());
    return {};
}

Value readline(HostCall& call) {
    ExecContext& context = context_of(call);
    const auto line = context.program.files->read_line(basic2_file_handle_arg(call, "READLINE"));
    if (!line) context.report("READLINE", line.error());
    return line && *line ? new_text(**line) : Value();
}

Value close(HostCall& call) {
    close_handle(context_of(call), basic2_file_handle_arg(call, "CLOSE"));
    return {};
}

Value savetext(HostCall& call) {
    static const ops::StatementRows& save = *ops::find_rows("savetext");
    const vorex::Operand arguments[] = {{.name = Name::filename, .given = value_to_text(call[0])},
                                        {.name = Name::text, .given = value_to_text(call[1])}};
    save.run(arguments, context_of(call));
    return {};
}

Value database(HostCall& call) {
    refuse_in_memory_buffer(call, "OPEN DATABASE");
    const script::Session::FreeHandle handle(Runner::of(call).session);
    if (!handle.number)
        refuse_call(
            "OPEN_DATABASE has no room for another: 255 files and databases are open. `CLOSE` the ones that are "
            "finished with");
    open_database(context_of(call), value_to_text(call[0]), call[1].is_true(), *handle.number);
    return *handle.number;
}

Value sql(HostCall& call) {
    const HandleNumber handle = basic2_file_handle_arg(call, "CALL_SQL");
    const Value& given = call[2];
    if (!given.is_nothing() && !given.is(Kind::map))
        refuse_call(
            fmt::format("CALL_SQL's values are a map of names to values, and this is {}", value_kind_phrase(given)));
    std::vector<Object::Field> values;
    for (const auto& [name, value] : value_to_view(given))
        values.emplace_back(name, converted(value, "CALL_SQL: " + name));
    const GameValue result =
        run_helper(call, "call_sql", {handle, value_to_text(call[1]), make_object(std::move(values))});
    return game_value_to_basic2(call.heap(), result);
}

using enum NativeRow::Sort;
constexpr NativeRow rows[] = {
    {"open", in_game, open},         {"options.open.output", option},      {"options.open.append", option},
    {"write", in_game, write},       {"readline", in_game, readline},      {"close", in_game, close},
    {"savetext", in_game, savetext}, {"open_database", in_game, database}, {"options.open_database.writable", option},
    {"call_sql", in_game, sql},
};

}  // namespace

const Family files_family{rows};

}  // namespace vorex::basic2
