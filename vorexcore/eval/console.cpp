// PRINT, GPRINT and INPUT.
#include "vorexcore/host/pictures/console.h"

#include "vorexcore/eval/places.h"
#include "vorexcore/eval/statement_rules.h"
#include "vorexcore/exec/reports.h"
#include "vorexcore/exec/roles.h"
#include "vorexcore/host/arguments.h"
#include "vorexerror/trim.h"

namespace vorex {
namespace {

using Context = ExecContext;

// ---- PRINT and GPRINT: args are the items, behind them the rate if there is one ----

enum PrintOption : std::uint8_t { SAME_LINE = 1, WORDS = 2, RATE = 4 };

std::string joined_items(const Stmt& s, Context& c, std::string_view between) {
    std::string text;
    for (const Expr& item : std::span(s.args).first(s.args.size() - bool(s.variant & RATE))) {
        if (&item != &s.args.front()) text += between;
        display(text, item.eval(c));
    }
    return text;
}

PrintStyle style_of(const Stmt& s, Context& c) {
    PrintStyle style{.newline = !(s.variant & SAME_LINE), .words = bool(s.variant & WORDS)};
    if (s.variant & RATE) style.rate = to_unsigned32(s.args.back().eval(c));
    return style;
}

void print(const Stmt& s, Context& c) {
    if (refuse_on_server(c, "PRINT", Report::render_on_server)) return;
    std::string text = joined_items(s, c, " ");
    print_text(c, std::move(text), style_of(s, c));
}

void gprint(const Stmt& s, Context& c) {
    std::string text = joined_items(s, c, "");
    draw_text(c, std::move(text), style_of(s, c));
}

void build_options(Stmt& made, Builder& b, bool same_line, Pair words, Pair rate) {
    made.variant = (same_line ? SAME_LINE : 0) | (words ? WORDS : 0) | (rate ? RATE : 0);
    if (rate) made.args.push_back(b.expression(rate.child()));
}

void build_print(Pair pair, Stmt& made, Builder& b) {
    made.args = b.expressions(pair.find(classic::print_list));
    build_options(made, b, bool(pair.find(classic::print_sep)), pair.find(classic::print_words),
                  pair.find(classic::print_rate));
    made.run = print;
}

void build_gprint(Pair pair, Stmt& made, Builder& b) {
    const Pair list = pair.find(classic::gfx_print_list);
    made.args = b.expressions(list);
    const bool ends_in_separator = std::ranges::distance(list.children()) % 2 == 0;
    build_options(made, b, ends_in_separator, pair.find(classic::gfx_print_words), pair.find(classic::gfx_print_rate));
    made.run = gprint;
}

// ---- INPUT: args are the variables ----

struct Question : StmtDetail {
    std::optional<std::string> prompt, cursor;
};

void input(const Stmt& s, Context& c) {
    const auto& question = static_cast<const Question&>(*s.detail);
    const auto line = input_line(c, question.prompt, question.cursor);
    if (!line) return;
    std::string_view rest = *line;
    for (const Expr& variable : s.args) {
        const std::size_t end = std::min(rest.find(','), rest.size());
        const std::string_view piece = rest.substr(0, end);
        store(variable, parse_number_text(trim(piece)).value_or(piece), c);
        rest.remove_prefix(std::min(end + 1, rest.size()));
    }
}

void build_input(Pair pair, Stmt& made, Builder& b) {
    auto question = std::make_shared<Question>();
    for (Pair child : pair.children()) switch (child.rule()) {
            case classic::ident: made.args.push_back(b.target(child)); break;
            case classic::input_prompt: question->prompt = Builder::unquoted(child.child()); break;
            case classic::input_with_cursor: question->cursor = Builder::unquoted(child.child()); break;
            default: break;
        }
    made.detail = std::move(question);
    made.run = input;
}

constexpr StatementRule rules[] = {
    {classic::print_stmt, build_print, "PRINT"},
    {classic::gfx_print_stmt, build_gprint, "GPRINT"},
    {classic::input_stmt, build_input, "INPUT"},
};

}  // namespace

const std::span<const StatementRule> console_statements = rules;

}  // namespace vorex
