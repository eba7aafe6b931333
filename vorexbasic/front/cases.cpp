// SELECT CASE becomes a hidden variable and an IF; an ENUM becomes a namespace of constants.
#include <fmt/format.h>

#include <algorithm>

#include "vorexbasic/front/resolver.h"
#include "vorexerror/ascii.h"

namespace vorex::basic2 {

using Kind = Basic2Statement::Kind;
using enum Basic2BinaryOp;

// Answers false, with the frames untouched, when the line is not a SELECT CASE. Otherwise the
// value goes into a hidden variable, so it is worked out once, however many cases compare with it.
bool Resolver::open_select(const WrittenChain& chain) {
    const Atoms atoms = chain[0].head();
    if (!has_word(atoms, 0, "select") || !has_word(atoms, 1, "case")) return false;
    if (chain.size() > 1 || !chain[0].is_one_expression() || atoms.size() == 2) fail_at(line, "select-needs-value");

    // No program can write a name that begins with a blank.
    const std::string hidden = fmt::format(" select {} {}", line, frames.size());
    Chain value = chain_of(condition(atoms.subspan(2)));
    // This has to come before open(): the top frame is still the enclosing one, so the variable
    // lands ahead of the IF and not inside it.
    frames.back().block().push_back({Kind::local, line, hidden, {}, std::move(value)});
    // case_test finds the hidden variable through last_name of the innermost frame.
    open(Frame::select, "SELECT", {Kind::if_, line}).last_name = hidden;
    return true;
}

// Joins the tests from left to right. With h for the hidden variable, "CASE 1, 2, IS > 5" becomes
// ((h = 1) Or (h = 2)) Or (h > 5).
bool Resolver::begin_case(const WrittenChain& chain) {
    const WrittenStage& stage = chain[0];
    if (!has_word(stage.head(), 0, "case")) return false;
    if (chain.size() > 1 || !stage.modifiers.empty()) fail_at(line, "case-needs-value");
    Basic2Expr any = case_test(stage.head().subspan(1));
    for (const auto& atoms : std::span(stage.expressions).subspan(1))
        any = make_binary(Or, std::move(any), case_test(atoms), line);
    begin_branch(Frame::select, std::move(any));
    return true;
}

Basic2Expr Resolver::case_test(Atoms atoms) {
    const auto compared = [this](Basic2BinaryOp op, Basic2Expr other) {
        return make_binary(op, make_name(frames.back().last_name), std::move(other), line);
    };
    if (atoms.empty()) fail_at(line, "case-needs-value");
    // A lone "is", or one with no comparison behind it, falls through and is read as an ordinary
    // expression.
    if (has_word(atoms, 0, "is") && atoms.size() > 1) {
        if (const auto op = comparison_of(atoms[1])) {
            if (atoms.size() == 2) fail_at(line, "case-needs-value");
            return compared(*op, condition(atoms.subspan(2)));
        }
    }
    Basic2Expr test = condition(atoms);
    // A range includes both of its ends: 3 to 7 becomes h >= 3 And h <= 7. Anything else is tested
    // for equality.
    if (test.kind != Basic2Expr::Kind::binary || test.binary != Range) return compared(Equal, std::move(test));
    return make_binary(And, compared(GreaterEqual, std::move(test.operands[0])),
                       compared(LessEqual, std::move(test.operands[1])), line);
}

bool Resolver::open_enum(const WrittenChain& chain) {
    const Atoms atoms = chain[0].head();
    const auto is_name = [](Pair atom) { return atom.rule() == rule::ident; };
    // A line with more than bare names, such as "enum = 5", is no ENUM.
    if (!has_word(atoms, 0, "enum") || !std::ranges::all_of(atoms, is_name)) return false;
    // Alone on its line, a declared "enum" is a use of that name; an undeclared one fails below
    // for want of a name.
    if (atoms.size() == 1 && is_declared("enum")) return false;
    if (chain.size() > 1 || !chain[0].is_one_expression() || atoms.size() != 2) fail_at(line, "enum-needs-name");
    open_namespace(Frame::enum_, atoms[1].text());
    return true;
}

void Resolver::add_members(Pair pair) {
    if (pair.rule() != rule::assignment && pair.rule() != rule::command) fail_at(line, "enum-only-names");
    const WrittenChain chain = split_chain(pair.find(rule::chain));
    if (chain.size() > 1 || !chain[0].modifiers.empty()) fail_at(line, "enum-only-names");

    std::span members(chain[0].expressions);
    if (pair.rule() == rule::assignment) {
        // The grammar has read `a = 1, b` as an assignment of a list.
        const auto target = children_of(pair.child());
        if (target.size() > 1) fail_at(line, "enum-only-names");
        // In "a = 1, b, c = 5" the target is a and the first expression its value 1. The loop
        // below then gets b and "c = 5".
        add_member(target[0], members[0]);
        members = members.subspan(1);
    }
    for (const Atoms atoms : members) {
        // "c =" with nothing behind it has no value but two atoms, so the next line refuses it.
        const bool has_value = has_operator(atoms, 1, "=") && atoms.size() > 2;
        if (atoms.size() > 1 && !has_value) fail_at(line, "enum-only-names");
        add_member(atoms[0], has_value ? atoms.subspan(2) : Atoms());
    }
}

void Resolver::add_member(Pair written, Atoms value) {
    if (written.rule() != rule::ident) fail_at(line, "enum-only-names");
    // An empty last_name marks the first member. It is copied here because the end of this method
    // overwrites it.
    const std::string name = small_letters(written.text()), previous = frames.back().last_name;
    // The first member defaults to 0, a later one to its predecessor plus 1, built as an
    // expression on that name: "a = 5, b, c" gives b = a + 1 and c = b + 1, so 6 and 7.
    Basic2Expr number = make_integer(0);
    if (!value.empty())
        number = condition(value);
    else if (!previous.empty())
        number = make_binary(Add, make_name(previous), make_integer(1), line);
    frames.back().block().push_back({Kind::enum_member, line, "", make_name(name), chain_of(std::move(number))});
    frames.back().last_name = name;
}

}  // namespace vorex::basic2
