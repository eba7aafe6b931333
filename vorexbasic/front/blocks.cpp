// Pairs the lines that open and close blocks, and resolves the statements that have a rule of their own.
#include <fmt/format.h>

#include <algorithm>
#include <ranges>

#include "vorexbasic/front/names.h"
#include "vorexbasic/front/resolve.h"
#include "vorexbasic/front/resolver.h"
#include "vorexerror/ascii.h"

namespace vorex::basic2 {

using Kind = Basic2Statement::Kind;

Block resolve_statements(const ParsedSource& source, const Basic2Declarations& table, const std::string& path) {
    return in_file(source.file().path, [&] { return Resolver(source, table, path).resolve_file(); });
}

// The builder calls back for the body of a function literal. Expressions and statements therefore
// resolve each other in turn, sharing one stack of frames and one current line.
Resolver::Resolver(const ParsedSource& source, const Basic2Declarations& table, std::string outer_path)
    : source(source),
      table(table),
      outer_path(std::move(outer_path)),
      builder(source, [this](Pair body) { return resolve_literal(body); }) {}

Block& Resolver::Frame::block() {
    // While branches exist and no ELSE was met, statements go to the newest branch. Otherwise they
    // go to the body, which is the inside of a loop or namespace, and the ELSE part of an IF or
    // SELECT.
    return statement.branches.empty() || in_else ? statement.body : statement.branches.back().body;
}

const std::string& Resolver::path() const { return frames.back().path.empty() ? outer_path : frames.back().path; }

bool Resolver::is_declared(std::string_view word) const {
    return table.keywords.contains(word) || table.functions.contains(word);
}

Block Resolver::resolve_file() { return resolve_lines(Frame::root, source.lines()); }

Block Resolver::resolve_literal(Pair body) {
    const auto lines = children_of(body);
    // All lines are checked before the first is resolved, so a declaration is reported ahead of
    // other mistakes in the literal.
    for (const Pair pair : lines)
        if (is_declaration(pair))
            fail_at(source.line_of(pair), "function-cannot-declare", {{"found", capital_letters(pair.child().text())}});
    // Resolving the body moves the current line on. It is put back because the statement around
    // the literal isn't finished, and its later errors belong to its own line.
    const std::uint32_t outer_line = line;
    Block block = resolve_lines(Frame::literal, lines);
    line = outer_line;
    return block;
}

// Puts a frame on the stack, feeds it the lines and takes it off again. No END can close a root or
// literal frame, so if another kind is on top afterwards, a block inside was left open.
Block Resolver::resolve_lines(Frame::Kind kind, std::span<const Pair> lines) {
    open(kind, "the program", {Kind::chain, line});
    for (const Pair pair : lines) resolve_line(pair);
    if (const Frame& open = frames.back(); open.kind != kind)
        fail_at(open.statement.line, "block-never-closed",
                {{"block", open.name}, {"closer", open.kind == Frame::do_ ? "LOOP" : "END " + open.name}});
    Block block = std::move(frames.back().statement.body);
    frames.pop_back();
    return block;
}

void Resolver::resolve_line(Pair pair) {
    if (pair.rule() == rule::doc_comment) return;
    // Set before anything else is resolved: new statements and most errors take their line from
    // here.
    line = source.line_of(pair);
    // END comes before the special blocks, since TYPE would refuse it and ENUM would read it as a
    // member.
    if (pair.rule() == rule::end) return close_by_end(pair);
    if (resolve_inside_special_block(pair)) return;

    const auto add = [this](Basic2Statement statement) { frames.back().block().push_back(std::move(statement)); };
    const auto written_condition = [&] { return condition(children_of(pair.find(rule::expr))); };
    switch (pair.rule()) {
        case rule::import:
            // The root frame alone makes a size of 1, so more means that some block is open.
            if (frames.size() > 1) fail_at(line, "import-inside-block");
            return add({Kind::import, line, std::string(pair.find(rule::string).child().text())});
        case rule::namespace_open: return open_namespace(Frame::namespace_, pair.find(rule::ident).text());
        case rule::type_open:
            open(Frame::type, "TYPE",
                 {Kind::type, line, qualify_name(frames.back().path, small_letters(pair.find(rule::ident).text()))});
            return;
        case rule::function_open: return open_function(pair);
        case rule::if_line: return add(one_line_if(pair));
        // Only opens the frame; falling through then adds the first condition just as ELSEIF adds
        // the later ones.
        case rule::if_open: open(Frame::if_, "IF", {Kind::if_, line}); [[fallthrough]];
        case rule::else_if: return begin_branch(Frame::if_, written_condition());
        case rule::else_open: return begin_branch(Frame::if_, {});
        case rule::while_open: open(Frame::while_, "WHILE", {Kind::while_, line, "", written_condition()}); return;
        // Starts out as a WHILE loop. If there is no test here, close_by_loop changes its kind.
        case rule::do_open: open(Frame::do_, "DO", {Kind::while_, line, "", loop_test(pair)}); return;
        case rule::loop_close: return close_by_loop(pair);
        case rule::command: return resolve_command(pair);
        default:
            // Other declarations leave no statement behind.
            if (!is_declaration(pair)) add(simple_statement(pair));
    }
}

/// TYPE, ENUM and SELECT CASE hold lines of their own kinds. Answers whether the line was one.
bool Resolver::resolve_inside_special_block(Pair pair) {
    const Frame::Kind inside = frames.back().kind;
    // A field leaves no statement either; the line only has to stand inside a TYPE.
    if (pair.rule() == rule::field) {
        if (inside != Frame::type) fail_at(line, "field-outside-type");
        return true;
    }
    // END was dealt with earlier, so whatever else arrives inside a TYPE is wrong.
    if (inside == Frame::type) fail_at(line, "type-only-fields");
    if (inside == Frame::enum_) {
        add_members(pair);
        return true;
    }
    if (pair.rule() == rule::case_else) {
        begin_branch(Frame::select, {});
        return true;
    }
    // WEND is read as an ordinary command, so it has to be caught before the line is resolved as a
    // call.
    if (pair.rule() == rule::command && close_by_wend(pair)) return true;
    if (inside != Frame::select) return false;
    if (pair.rule() == rule::command && begin_case(split_chain(pair.child()))) return true;
    // Until a CASE or CASE ELSE has come there is no branch to put a line into. Afterwards
    // ordinary lines get past this and join the newest branch.
    if (const Frame& select = frames.back(); select.statement.branches.empty() && !select.in_else)
        fail_at(line, "select-needs-case", {{"opened", select.statement.line}});
    return false;
}

void Resolver::resolve_command(Pair pair) {
    WrittenChain chain = split_chain(pair.child());
    // Openers with a rule of their own are tried first, then a closing NEXT. Only what remains is
    // resolved as a call or a keyword.
    if (open_select(chain) || open_enum(chain)) return;
    if (is_closing_next(chain)) return close_by_next(chain[0]);
    Basic2Statement statement = command_statement(std::move(chain));
    // A statement of another kind is complete on its own line. One of kind keyword opens a block
    // and is added to its surroundings when that closes.
    if (statement.kind != Kind::keyword) return frames.back().block().push_back(std::move(statement));

    const KeywordBinding& binding = table.keywords.at(statement.value[0].name);
    // The frame is named by the keyword's last word in capitals, which is what close_by_end
    // compares with the words after END.
    Frame& frame = open(Frame::keyword, capital_letters(name_after_last_dot(binding.name)), std::move(statement));
    // Both pointers lead into the table, which therefore has to stay in place while the frame is
    // open.
    frame.binding = &binding;
    frame.allow = &binding.allow;
}

Basic2Statement Resolver::simple_statement(Pair pair) {
    Basic2Statement statement{Kind::assign, line};
    const auto name = [&] { return small_letters(pair.find(rule::ident).text()); };
    switch (pair.rule()) {
        case rule::return_stmt: statement.kind = Kind::return_; break;
        case rule::local:
            statement.kind = Kind::local;
            statement.name = name();
            break;
        case rule::atomic:
        case rule::const_stmt:
            statement.kind = pair.rule() == rule::atomic ? Kind::atomic : Kind::constant;
            // One frame that runs apart is enough to refuse the line, however many ordinary blocks
            // lie between.
            if (std::ranges::any_of(frames, &Frame::runs_apart))
                fail_at(line, pair.rule() == rule::atomic ? "atomic-inside-function" : "const-inside-function");
            statement.expression = make_name(name());
            break;
        case rule::assignment: statement.expression = builder.target(pair.child()); break;
        case rule::break_stmt:
        case rule::continue_stmt:
            // Looks outwards for a loop but stops at a frame that runs apart, so BREAK inside a
            // function can't leave a loop around that function. Keywords bound in block form count
            // as loops.
            for (const Frame& frame : frames | std::views::reverse) {
                if (frame.runs_apart()) break;
                if (frame.kind == Frame::while_ || frame.kind == Frame::do_ || frame.is(BindForm::block))
                    return {pair.rule() == rule::break_stmt ? Kind::break_ : Kind::continue_, line};
            }
            fail_at(line, "outside-loop", {{"word", capital_letters(pair.child().text())}});
        default: fail_at(line, "field-outside-type");
    }
    // ATOMIC, CONST and assignments have a target by now; RETURN and LOCAL have none to check.
    if (statement.expression) refuse_keyword(*statement.expression);
    if (const Pair value = pair.find(rule::chain)) statement.value = resolve_value(value);
    return statement;
}

void Resolver::refuse_keyword(const Basic2Expr& target) const {
    // Follows the first operand down to the leftmost part, since that is where the name of a
    // target such as `a.b` stands.
    const Basic2Expr* root = &target;
    while (!root->operands.empty()) root = &root->operands[0];
    if (root->kind == Basic2Expr::Kind::name && visible_keyword(root->text))
        fail_at(line, "keyword-assigned", {{"keyword", capital_letters(root->text)}});
}

Basic2Statement Resolver::one_line_if(Pair pair) {
    Basic2Statement statement{Kind::if_, line};
    // Four parts mean that there is no ELSE. An IF after ELSE becomes a further branch instead of
    // a nested statement: `IF a THEN x ELSE IF b THEN y ELSE z` gives branches for a and b, and a
    // body of z.
    while (true) {
        const auto parts = children_of(pair);  // IF condition THEN statement ELSE other
        statement.branches.push_back({condition(children_of(parts[1])), line});
        statement.branches.back().body.push_back(statement_after_then(parts[3]));
        if (parts.size() == 4) return statement;
        pair = parts[5];
        if (pair.rule() != rule::if_line) break;
    }
    statement.body.push_back(statement_after_then(pair));
    return statement;
}

// What follows THEN or ELSE has to be complete on this line, so a NEXT that would close a loop and
// a keyword that would open a block are both refused.
Basic2Statement Resolver::statement_after_then(Pair pair) {
    if (pair.rule() != rule::command) return simple_statement(pair);
    WrittenChain chain = split_chain(pair.child());
    if (is_closing_next(chain)) fail_at(line, "block-after-then");
    Basic2Statement statement = command_statement(std::move(chain));
    if (statement.kind == Kind::keyword) fail_at(line, "block-after-then");
    return statement;
}

Basic2Expr Resolver::condition(Atoms atoms) {
    Basic2Expr built = builder.expression(atoms);
    // A condition isn't a stage of a chain, so there is no chain value for it to use.
    if (contains(built, Basic2Expr::Kind::chain_value)) fail_at(line, "chain-value-outside-chain");
    return built;
}

std::optional<Basic2Expr> Resolver::loop_test(Pair pair) {
    const Pair written = pair.find(rule::expr);
    if (!written) return {};
    Basic2Expr test = condition(children_of(written));
    if (!pair.find(rule::until)) return test;
    // UNTIL is turned round, so that all loops go on while their test holds: `UNTIL x = 5` becomes
    // NOT (x = 5).
    return make_unary(Basic2UnaryOp::Not, std::move(test), line);
}

Resolver::Frame& Resolver::open(Frame::Kind kind, std::string name, Basic2Statement statement) {
    check_nesting(frames.size(), line);
    // A new frame starts with the path of the one around it; namespaces, enums and functions
    // extend it afterwards.
    frames.push_back({kind, std::move(name), std::move(statement), frames.empty() ? "" : frames.back().path});
    return frames.back();
}

void Resolver::open_namespace(Frame::Kind kind, std::string_view written) {
    Frame& frame =
        open(kind, kind == Frame::enum_ ? "ENUM" : "NAMESPACE", {Kind::namespace_, line, small_letters(written)});
    // The statement keeps the short name and the frame gets the full path: opening `b` inside `a`
    // gives the name `b` and the path `a.b`.
    frame.path = qualify_name(frame.path, frame.statement.name);
}

void Resolver::open_function(Pair pair) {
    Frame& frame = open(Frame::function, "FUNCTION", {Kind::function, line});
    // Unlike a namespace, a function's statement carries the full name. The lookup below relies on
    // the function having been declared under it already.
    frame.path = frame.statement.name = qualify_name(frame.path, small_letters(written_function_name(pair)));
    frame.allow = &table.functions.at(frame.path).allow;
}

// Takes the frame off before adding its statement, so that the statement lands in the block around
// it. The caller makes sure that the top frame isn't the root or a literal.
void Resolver::close_block() {
    Basic2Statement statement = std::move(frames.back().statement);
    frames.pop_back();
    frames.back().block().push_back(std::move(statement));
}

void Resolver::close_by_end(Pair pair) {
    // sizeof counts the ending zero as well, so it gives 4 and skips END with the blank after it:
    // `END IF` leaves `IF`.
    const std::string words = capital_letters(joined_words(pair, " ").substr(sizeof "END"));
    const Frame& frame = frames.back();
    const std::uint32_t opened = frame.statement.line;
    // These two frames belong to resolve_lines, which takes them off itself.
    if (frame.kind == Frame::root || frame.kind == Frame::literal)
        fail_at(line, "end-without-opener", {{"block", words}});
    if (frame.kind == Frame::do_) fail_at(line, "do-closed-by-loop", {{"found", words}, {"opened", opened}});
    if (words != frame.name)
        fail_at(line, "end-mismatch", {{"found", words}, {"expected", frame.name}, {"opened", opened}});
    close_block();
}

void Resolver::close_by_loop(Pair pair) {
    if (frames.back().kind != Frame::do_) fail_at(line, "loop-without-do");
    std::optional<Basic2Expr> test = loop_test(pair);
    Basic2Statement& loop = frames.back().statement;
    // A loop may be tested at its start or at its end, but not at both.
    if (loop.expression && test) fail_at(line, "loop-two-tests", {{"opened", loop.line}});
    if (!loop.expression) {
        loop.kind = Kind::do_loop;
        // A test at the end is kept as a branch, which tells it from one at the start. It is added
        // when the body is complete, because from then on Frame::block would answer the branch's
        // body instead of the loop's.
        if (test) loop.branches.push_back({std::move(*test), line});
    }
    close_block();
}

bool Resolver::close_by_wend(Pair pair) {
    if (!is_word(pair.trimmed(), "wend")) return false;
    const Frame& innermost = frames.back();
    if (innermost.kind == Frame::while_) {
        close_block();
        return true;
    }
    // Where no WHILE is innermost, a program's own keyword or function of this name is used as
    // usual.
    if (is_declared("wend")) return false;
    // Finds out which message fits. With a WHILE further out, the innermost block is the one left
    // open, and is named; the search doesn't leave a literal.
    for (const Frame& frame : frames | std::views::reverse) {
        if (frame.kind == Frame::literal) break;
        if (frame.kind == Frame::while_)
            fail_at(line, "end-mismatch",
                    {{"found", "WHILE"}, {"expected", innermost.name}, {"opened", innermost.statement.line}});
    }
    fail_at(line, "wend-without-while");
}

/// Whether a line is `NEXT`, `NEXT a` or `NEXT a, b` inside a loop, rather than a call of something named so.
bool Resolver::is_closing_next(const WrittenChain& chain) const {
    const WrittenStage& stage = chain[0];
    if (chain.size() > 1 || !stage.modifiers.empty() || !has_word(stage.head(), 0, "next")) return false;
    // The first expression holds NEXT and perhaps one name, the others one name each. `NEXT a, b`
    // is thus read as `NEXT a` and `b`, while anything longer, or not ending in a name, is a call.
    for (const auto& atoms : stage.expressions)
        if (atoms.size() > (&atoms == &stage.expressions[0] ? 2 : 1) || atoms.back().rule() != rule::ident)
            return false;
    for (const Frame& frame : frames | std::views::reverse) {
        if (frame.runs_apart()) break;
        if (frame.is(BindForm::block)) return true;
    }
    // Outside a loop the line can only be a call, which needs something declared as `next`.
    if (!is_declared("next")) fail_at(line, "next-without-loop");
    return false;
}

void Resolver::close_by_next(const WrittenStage& stage) {
    const Frame& frame = frames.back();
    const Basic2Statement& loop = frame.statement;
    // A loop exists somewhere around, but it has to be the innermost block to be closed.
    if (!frame.is(BindForm::block)) fail_at(line, "next-mismatch", {{"expected", frame.name}, {"opened", loop.line}});
    std::vector<std::string> names;
    for (const auto& atoms : stage.expressions)
        for (const Pair atom : atoms) names.push_back(small_letters(atom.text()));
    // The first word collected is NEXT itself. If nothing else is left, the loop closes whatever
    // its names are; otherwise they must all be there, in the loop's order.
    names.erase(names.begin());
    if (!names.empty() && names != loop.bound_names) {
        const std::string expected = fmt::to_string(fmt::join(loop.bound_names, ", "));
        fail_at(line, "next-wrong-names",
                {{"found", fmt::to_string(fmt::join(names, ", "))},
                 {"expected", expected.empty() ? "nothing by name" : expected},
                 {"keyword", frame.name},
                 {"opened", loop.line}});
    }
    close_block();
}

// Serves IF and SELECT alike; no condition means ELSE or CASE ELSE.
void Resolver::begin_branch(Frame::Kind kind, std::optional<Basic2Expr> condition) {
    Frame& frame = frames.back();
    const bool is_case = kind == Frame::select;
    if (frame.kind != kind) fail_at(line, is_case ? "case-without-select" : "else-without-if");
    if (frame.in_else) fail_at(line, is_case ? "case-after-else" : "else-not-last");
    // From here on Frame::block answers the statement's body, so the lines of an ELSE need no
    // branch of their own.
    frame.in_else = !condition;
    if (condition) frame.statement.branches.push_back({std::move(*condition), line});
}

}  // namespace vorex::basic2
