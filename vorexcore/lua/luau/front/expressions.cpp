#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "vorexcore/lua/luau/front/translator.h"

namespace vorex::lua {
namespace {

constexpr int rank_of_concatenation = 4, rank_of_signs = 7, rank_of_power = 8;

/// How tightly an operator binds; 0 for any other token.
int rank_of(const Token& token) {
    // By their ranks. The signs in front of a value have the one that is empty here.
    constexpr std::string_view operators[][6] = {
        {}, {"or"}, {"and"}, {"<", ">", "<=", ">=", "==", "~="}, {".."}, {"+", "-"}, {"*", "/", "//", "%"}, {}, {"^"}};
    if (token.kind == Token::mark || token.kind == Token::keyword)
        for (int rank = 1; rank <= rank_of_power; ++rank)
            if (std::ranges::count(operators[rank], token.written)) return rank;
    return 0;
}

}  // namespace

bool Translator::expression(int above) {
    const Deeper deeper(*this);
    const Place begin = pieces.size();
    bool is_true = false;
    if (pass("not") || pass("-") || pass("#")) {
        expression(rank_of_signs);
    } else {
        is_true = operand();
        if (skip("::")) {
            skip_type();
            put_before(begin, "(");  // a cast leaves one value of a call's
            write(")");
        }
    }
    for (int rank; (rank = rank_of(peek())) > above; is_true = false) {
        if (rank == rank_of_concatenation) {
            concatenation(begin);
        } else if (skip("//")) {
            put_before(begin, "_LUAU_divide(");
            write(",(");
            expression(rank);
            write("))");
        } else {
            write(next());
            expression(rank == rank_of_power ? rank - 1 : rank);
        }
    }
    return is_true;
}

void Translator::expressions() {
    do expression();
    while (pass(","));
}

/// Lua's own would write only 14 digits of a number.
void Translator::concatenation(Place begin) {
    put_before(begin, "_LUAU_concat(");
    while (skip("..")) {
        write(",(");
        expression(rank_of_concatenation);
        write(")");
    }
    write(")");
}

bool Translator::operand() {
    if (skip_attributes() && !is("function")) refuse_next("'function' after an attribute");
    if (is(Token::number) || is(Token::text) || is(Token::backtick_text) || is("true")) {
        write(next());
    } else if (is("{")) {
        table();
    } else if (is(Token::first_piece)) {
        backtick_text();
    } else if (is("function")) {
        write(peek());
        function_body(next());
    } else {
        if (is("...") && !function.takes_more) refuse("'...' stands in a function that doesn't take it");
        if (is("if"))
            choice();
        else if (!pass("nil") && !pass("false") && !pass("..."))
            path();
        return false;
    }
    return true;
}

/// `(c) and (a) or (b)` would go wrong where `a` is false, so then each value travels in a table.
void Translator::choice() {
    Choice choice{.begin = write("(", next().line)};
    const auto value = [&](Place before, std::string opening_text) {
        const Place opening = write(std::move(opening_text));
        const bool is_true = expression();
        choice.branches.push_back({before, opening, write(")")});
        return is_true;
    };
    bool all_are_true = true;
    do {
        const Place before = write(choice.branches.empty() ? "(" : "or(");
        expression();
        expect("then");
        all_are_true &= value(before, ")and(");
    } while (skip("elseif"));
    expect("else");
    value(write("or"), "(");
    choice.end = write(all_are_true ? ")" : ")[1]");
    if (!all_are_true)
        for (const Choice::Branch& branch : choice.branches) {
            pieces[branch.opening].text.insert(pieces[branch.opening].text.size() - 1, "{");
            pieces[branch.closing].text = ")}";
        }
    last_choice = std::move(choice);
}

bool Translator::choice_as_statement(Place begin, const std::string& use) {
    const Choice choice = std::exchange(last_choice, {});
    if (choice.branches.empty() || choice.begin != begin || choice.end + 1 != pieces.size()) return false;
    for (const Choice::Branch& branch : choice.branches) {
        const bool is_first = &branch == &choice.branches.front(), is_last = &branch == &choice.branches.back();
        pieces[branch.before].text = is_first ? "if(" : is_last ? "else" : "elseif(";
        pieces[branch.opening].text = (is_last ? "" : ")then ") + use + '(';
        pieces[branch.closing].text = ")";
    }
    pieces[choice.begin].text = "";
    pieces[choice.end].text = "end";
    return true;
}

void Translator::backtick_text() {
    write("_LUAU_join(", peek().line);
    do {
        write(next());
        write(",");
        if (is(Token::middle_piece) || is(Token::last_piece)) refuse("A backtick text holds '{}' without a value");
        expression();
        write(",");
    } while (is(Token::middle_piece));
    if (!is(Token::last_piece)) refuse_next("'}' in the backtick text");
    write(next());
    write(")");
}

void Translator::table() {
    const Token& opening = next();
    write(opening);
    while (!is("}")) {
        if (is("[")) {
            const Token& bracket = next();
            write(bracket);
            expression();
            write(expect("]", bracket));
            write(expect("="));
        } else if (is(Token::name) && is("=", 1)) {
            const Token& key = next();
            write(fmt::format("[\"{}\"]", key.written), key.line);
            write(next());
        }
        expression();
        if (!pass(",") && !pass(";")) break;
    }
    write(expect("}", opening));
}

Translator::Path Translator::path() {
    Path path{Path::variable, pieces.size(), pieces.size(), &peek()};
    std::string_view last_name;
    if (pass("(")) {
        path.kind = Path::bracket;
        expression();
        write(expect(")", *path.first));
    } else {
        last_name = expect_name("a value").written;
        if (const Local* local = find_local(last_name); local && local->skipped_from)
            throw Slip{path.first->line, fmt::format("'until' can't use '{}': the 'continue' of line {} jumps over it",
                                                     last_name, local->skipped_from)};
        write(variable_in_lua(last_name), path.first->line);
    }

    while (true) {
        const Place step = pieces.size();
        const Token& first = peek();
        const std::string_view object_name = std::exchange(last_name, {});
        if (skip(".")) {
            path.kind = Path::field;
            last_name = expect_name("the name of a field").written;
            write(field_in_lua(last_name), first.line);
        } else if (pass("[")) {
            path.kind = Path::index;
            expression();
            write(expect("]", first));
        } else if (skip(":")) {
            path.kind = Path::call;
            method_call(path.begin);
        } else if (is("(") || is("{") || is(Token::text)) {
            path.kind = Path::call;
            arguments();
        } else if (skip_instantiation()) {
            path.kind = Path::bracket;
        } else {
            return path;
        }
        path.last_step = step;
        path.object_name = object_name;
    }
}

void Translator::method_call(Place object) {
    const Token& name = expect_name("the name of a method");
    if (name.written == "goto") {
        put_before(object, "_LUAU_method(");
        write(",\"goto\")", name.line);
    } else {
        write(':' + std::string(name.written), name.line);
    }
    skip_instantiation();
    arguments();
}

void Translator::arguments() {
    if (is("{")) return table();
    if (is(Token::text)) {
        write(next());
        return;
    }
    if (is("(") && peek().line != tokens[at - 1].last_line)
        refuse("This '(' could call what stands before it, or begin a statement; write ';' between statements");
    const Token& opening = expect("(");
    write(opening);
    if (!is(")")) expressions();
    write(expect(")", opening));
}

void Translator::function_body(const Token& keyword, bool has_self, bool writes_self) {
    const Function outer = std::exchange(function, {.first_local = locals.size(), .takes_more = false});
    skip_generics();
    const Token& opening = expect("(");
    write(opening);
    if (has_self) declare("self");
    if (writes_self) write(is(")") ? "self" : "self,");
    for (bool more = !is(")"); more; more = !function.takes_more && pass(",")) {
        function.takes_more = pass("...");
        if (!function.takes_more) {
            const Token& name = expect_name("the name of a parameter");
            write(local_in_lua(name.written), name.line);
            declare(name.written);
        }
        skip_annotation();
    }
    write(expect(")", opening));
    skip_annotation();
    block();
    write(expect("end", keyword));
    locals.resize(function.first_local);
    function = outer;
}

}  // namespace vorex::lua
