// Files and DATA blocks.
#include "vorexcore/exec/files.h"

#include "vorexcore/eval/calls.h"
#include "vorexcore/eval/places.h"
#include "vorexcore/eval/statement_rules.h"
#include "vorexcore/exec/reports.h"
#include "vorexcore/exec/roles.h"
#include "vorexerror/trim.h"

namespace vorex {
namespace {

// variant is the number of the handle.

/// Reports a failure under the statement's name, and answers whether there was none.
template <class T>
bool worked(const Result<T>& result, std::string_view statement, ExecContext& c) {
    if (!result) c.report(statement, result.error());
    return bool(result);
}

// ---- DATA: args are the name and the values ----

void define_data(const Stmt& s, ExecContext& c) {
    const std::string name = display(s.args[0].eval(c));
    std::vector<GameValue> values = eval_all(std::span(s.args).subspan(1), c);
    if (!c.stopped()) c.program.files->define_data(name, std::move(values));
}

void build_data(Pair pair, Stmt& made, Builder& b) {
    made.args = b.expressions(pair);
    for (Pair line : pair.find(classic::data_lines).children())
        for (Expr& value : b.expressions(line)) made.args.push_back(std::move(value));
    made.run = define_data;
}

// ---- OPEN and CLOSE ----

void open_block(const Stmt& s, ExecContext& c) {
    const std::string name = display(s.args[0].eval(c));
    c.program.files->take(s.variant, c);
    open_data(c, s.variant, name);
}

template <FileMode mode>
void open_file(const Stmt& s, ExecContext& c) {
    if (mode != FileMode::Input && refuse_file_writing(c, "OPEN FOR OUTPUT/APPEND")) return;
    std::string path = display(s.args[0].eval(c));
    c.program.files->take(s.variant, c);
    if (c.stopped() || refuse_handle_in_use(c, s.variant, "OPEN")) return;
    worked(c.program.files->open(s.variant, std::move(path), mode, *c.program.loader), "OPEN", c);
}

void build_open(Pair pair, Stmt& made, Builder& b) {
    made.args = b.expressions(pair);
    made.variant = Builder::handle(pair.find(classic::file_handle));
    made.run = open_block;
    if (const Pair mode = pair.find(classic::file_mode)) {
        const std::string word = Builder::name(mode);
        made.run = word == "OUTPUT"   ? open_file<FileMode::Output>
                   : word == "APPEND" ? open_file<FileMode::Append>
                                      : open_file<FileMode::Input>;
    }
}

struct Handles : StmtDetail {
    std::vector<HandleNumber> numbers;
};

void build_close(Pair pair, Stmt& made, Builder&) {
    auto handles = std::make_shared<Handles>();
    for (Pair child : pair.children()) handles->numbers.push_back(Builder::handle(child));
    made.detail = std::move(handles);
    made.run = [](const Stmt& s, ExecContext& c) {
        for (const HandleNumber number : static_cast<const Handles&>(*s.detail).numbers) close_handle(c, number);
    };
}

void build_restore(Pair pair, Stmt& made, Builder&) {
    made.run = [](const Stmt&, ExecContext& c) { c.program.files->restore({}); };
    if (const Pair handle = pair.find(classic::file_handle)) {
        made.variant = Builder::handle(handle);
        made.run = [](const Stmt& s, ExecContext& c) { c.program.files->restore(s.variant); };
    }
}

// ---- reading: args are the variables ----

/// The next value of a DATA block, or the next line of a file, as a number if it says one.
std::optional<GameValue> next_value(HandleNumber handle, ExecContext& c) {
    FileHandles& files = *c.program.files;
    if (files.kind(handle) == FileHandles::Kind::data) {
        auto value = files.read_value(handle);
        if (!worked(value, "READ", c)) return {};
        return std::move(*value);
    }
    const auto line = files.read_line(handle);
    if (!worked(line, "READ", c)) return {};
    if (!*line) {
        c.report(Report::read_end_of_file);
        return {};
    }
    return parse_number_text(trim(**line)).value_or(**line);
}

void read(const Stmt& s, ExecContext& c) {
    for (const Expr& variable : s.args) {
        auto value = next_value(s.variant, c);
        if (!value) return;
        store(variable, std::move(*value), c);
    }
}

void line_input(const Stmt& s, ExecContext& c) {
    const auto line = c.program.files->read_line(s.variant);
    if (worked(line, "LINE INPUT", c)) store(s.args[0], line->value_or(""), c);
}

template <void (*run)(const Stmt&, ExecContext&)>
void build_read(Pair pair, Stmt& made, Builder& b) {
    for (Pair child : pair.children())
        if (child.rule() == classic::ident)
            made.args.push_back(b.target(child));
        else
            made.variant = Builder::handle(child);
    made.run = run;
}

// ---- writing ----

void print_file(const Stmt& s, ExecContext& c) {
    std::string line;
    for (const Expr& item : s.args) {
        if (&item != &s.args.front()) line += ' ';
        display(line, item.eval(c));
    }
    if (!c.stopped()) worked(c.program.files->write_line(s.variant, std::move(line)), "PRINT #", c);
}

void build_print_file(Pair pair, Stmt& made, Builder& b) {
    made.variant = Builder::handle(pair.find(classic::file_handle));
    made.args = b.expressions(pair.find(classic::print_list));
    made.run = print_file;
}

constexpr StatementRule rules[] = {
    {classic::data_block, build_data},
    {classic::open_data_stmt, build_open},
    {classic::open_file_stmt, build_open},
    {classic::close_stmt, build_close},
    {classic::restore_stmt, build_restore},
    {classic::read_stmt, build_read<read>},
    {classic::line_input_stmt, build_read<line_input>},
    {classic::print_file_stmt, build_print_file},
};

}  // namespace

const std::span<const StatementRule> file_statements = rules;

}  // namespace vorex
