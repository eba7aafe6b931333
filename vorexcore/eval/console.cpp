// PRINT and INPUT.
#include "vorexcore/host/console.h"

#include "vorexcore/eval/places.h"
#include "vorexcore/eval/statement_rules.h"
#include "vorexcore/exec/roles.h"
#include "vorexcore/host/arguments.h"
#include "vorexerror/trim.h"

namespace vorex {
namespace {

using Context = ExecContext;

// ---- PRINT: args are the items, behind them the rate if there is one ----

enum PrintOption : std::uint8_t { SAME_LINE = 1, WORDS = 2, RATE = 4 };

void print(const Stmt& s, Context& c) {
    if (refuse_on_server(c, "PRINT", Report::render_on_server)) return;
    const bool has_rate = s.variant & RATE;
    std::string text;
    for (const Expr& item : std::span(s.args).first(s.args.size() - has_rate)) {
        if (&item != &s.args.front()) text += ' ';
        display(text, item.eval(c));
    }
    PrintStyle style{.newline = !(s.variant & SAME_LINE), .words = bool(s.variant & WORDS)};
    if (has_rate) style.rate = to_unsigned32(s.args.back().eval(c));
    print_text(c, std::move(text), style);
}

void build_print(Pair pair, Stmt& made, Builder& b) {
    made.args = b.expressions(pair.find(classic::print_list));
    if (pair.find(classic::print_sep)) made.variant |= SAME_LINE;
    if (pair.find(classic::print_words)) made.variant |= WORDS;
    if (const Pair rate = pair.find(classic::print_rate)) {
        made.variant |= RATE;
        made.args.push_back(b.expression(rate.child()));
    }
    made.run = print;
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
    {classic::input_stmt, build_input, "INPUT"},
};

}  // namespace

const std::span<const StatementRule> console_statements = rules;

}  // namespace vorex
