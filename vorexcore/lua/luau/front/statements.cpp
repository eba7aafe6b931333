#include <fmt/format.h>

#include <algorithm>
#include <optional>
#include <span>
#include <utility>

#include "vorexcore/lua/luau/front/translator.h"

namespace vorex::lua {
namespace {

bool is_compound_assignment(const Token& token) {
    constexpr std::string_view marks[] = {"+=", "-=", "*=", "/=", "//=", "%=", "^=", "..="};
    return std::ranges::find(marks, token.written) != std::end(marks);
}

}  // namespace

// ---- blocks ----

void Translator::mark(std::uint32_t line) {
    if (lines == Lines::marked && std::exchange(function.marked_line, line) != line) write("_LUAU_line();", line);
}

bool Translator::at_end_of_block() const {
    return is(Token::end) || is("end") || is("else") || is("elseif") || is("until");
}

void Translator::block() {
    const std::size_t outer_locals = locals.size();
    while (!at_end_of_block() && statement()) {}
    locals.resize(outer_locals);
}

// What follows the first `continue` gets a block of its own, so that the jump enters the scope of no local.
void Translator::loop_body() {
    Loop loop;
    Loop* const outer = std::exchange(function.loop, &loop);
    function.marked_line = 0;
    if (at_end_of_block()) mark(tokens[at - 1].line);
    std::optional<std::size_t> first_skipped;
    for (bool goes_on = true; goes_on && !at_end_of_block();) {
        const Place begin = pieces.size();
        goes_on = statement();
        if (!loop.first_continue || first_skipped) continue;
        put_before(begin, "do ");
        first_skipped = locals.size();
    }
    function.loop = outer;
    if (!first_skipped) return;
    write("end ::continue::");
    for (std::size_t i = *first_skipped; i < locals.size(); ++i) locals[i].skipped_from = loop.first_continue;
}

void Translator::do_loop_body() {
    const std::size_t outer_locals = locals.size();
    const Token& opening = expect("do");
    write(opening);
    loop_body();
    write(expect("end", opening));
    locals.resize(outer_locals);
}

// ---- statements ----

/// Such a word is a name wherever a call or an assignment can begin with it.
bool Translator::is_soft_keyword(std::string_view word) const {
    constexpr std::string_view after_a_name[] = {"(", "{", "[", ".", ":", ",", "=", "<"};
    return is(word) && !is(Token::text, 1) && !is_compound_assignment(peek(1)) &&
           std::ranges::find(after_a_name, peek(1).written) == std::end(after_a_name);
}

bool Translator::statement() {
    const Deeper deeper(*this);
    if (skip_attributes() && !is("function") && !((is("local") || is("const")) && is("function", 1)))
        refuse_next("a function after an attribute");
    const Token& first = peek();
    const bool is_type = is_soft_keyword("type") || (is("export") && is("type", 1));
    if (!is_type) mark(first.line);
    const bool jumps = is("return") || is("break") || is_soft_keyword("continue");
    if (jumps) {
        jump_statement();
    } else if (is("if")) {
        if_statement();
    } else if (pass("while")) {
        expression();
        do_loop_body();
    } else if (pass("do")) {
        block();
        write(expect("end", first));
    } else if (is("for")) {
        for_statement();
    } else if (is("repeat")) {
        repeat_statement();
    } else if (is("function")) {
        function_statement();
    } else if (is("local") || is_soft_keyword("const")) {
        local_statement();
    } else if (is_type) {
        skip_type_statement();
    } else {
        assignment_or_call();
    }
    skip(";");
    write(";");  // a translated statement may begin with a bracket
    return !jumps;
}

void Translator::jump_statement() {
    if (const Place keyword = pieces.size(); pass("return")) {
        if (lines == Lines::marked) write("_LUAU_results(");
        if (!at_end_of_block() && !is(";")) expressions();
        if (lines == Lines::marked) write(")");
        if (choice_as_statement(keyword + 1, "return")) pieces[keyword].text = "";
        return;
    }
    if (!function.loop) refuse(fmt::format("'{}' stands outside a loop", peek().written));
    if (pass("break")) return;
    if (!function.loop->first_continue) function.loop->first_continue = peek().line;
    write("goto continue", next().line);
}

void Translator::if_statement() {
    const Token& opening = peek();
    do {
        write(next());
        expression();
        write(expect("then"));
        block();
    } while (is("elseif"));
    if (pass("else")) block();
    write(expect("end", opening));
}

std::vector<std::string_view> Translator::bindings() {
    std::vector<std::string_view> names;
    do {
        const Token& name = expect_name("the name of a variable");
        write(local_in_lua(name.written), name.line);
        names.push_back(name.written);
        skip_annotation();
    } while (pass(","));
    return names;
}

void Translator::for_statement() {
    const std::size_t outer_locals = locals.size();
    write(next());
    const std::vector<std::string_view> names = bindings();
    if (names.size() == 1 && pass("=")) {
        expression();
        write(expect(","));
        expression();
        if (pass(",")) expression();
    } else {
        write(expect("in"));
        write("_LUAU_iterate(");
        expressions();
        write(")");
    }
    for (int i = 0; i < 3; ++i) declare("");  // Lua's own, in which it counts
    for (const std::string_view name : names) declare(name);
    do_loop_body();
    locals.resize(outer_locals);
}

void Translator::repeat_statement() {
    const std::size_t outer_locals = locals.size();
    const Token& opening = next();
    write(opening);
    loop_body();
    write(expect("until", opening));
    expression();
    locals.resize(outer_locals);
}

void Translator::local_statement() {
    const bool is_constant = is("const");
    write("local", next().line);
    if (const Token& keyword = peek(); pass("function")) {
        const Token& name = expect_name("the name of a function");
        write(local_in_lua(name.written), name.line);
        declare(name.written, is_constant);
        return function_body(keyword);
    }
    const std::vector<std::string_view> names = bindings();
    if (const Place mark = pieces.size(); pass("=")) {
        const std::size_t first_token = at;
        expressions();
        const std::string name = local_in_lua(names.front());
        if (unused_name(names.front(), first_token, "") == name && choice_as_statement(mark + 1, name + '='))
            pieces[mark].text = ";";
    } else if (is_constant) {
        throw Slip{tokens[at - 1].line, "A constant needs a value"};
    }
    for (const std::string_view name : names) declare(name, is_constant);
}

void Translator::function_statement() {
    const Token& keyword = next();
    const Token& first = expect_name("the name of a function");
    if (!is(".") && !is(":")) check_assignable(first);
    std::string target = variable_in_lua(first.written);
    while (skip(".")) target += field_in_lua(expect_name("the name of a field").written);
    const std::size_t method_at = target.size();
    const bool is_method = skip(":");
    if (is_method) target += field_in_lua(expect_name("the name of a method").written);

    // A name that Lua reserves has become an index, and then only an assignment will do.
    const bool is_assignment = target.find('[') != target.npos;
    if (is_method && !is_assignment) target[method_at] = ':';
    write(is_assignment ? target + "=function" : "function " + target, keyword.line);
    function_body(keyword, is_method, is_method && is_assignment);
}

// ---- assignments ----

void Translator::assignment_or_call() {
    if (!is(Token::name) && !is("(")) refuse_next("a statement");
    const auto check = [&](const Path& target) {
        if (target.kind == Path::call || target.kind == Path::bracket)
            throw Slip{target.first->line, "Only a variable or a field can be assigned"};
        if (target.kind == Path::variable) check_assignable(*target.first);
    };
    const std::size_t first_token = at;
    const Path first = path();
    if (!is("=") && !is(",") && !is_compound_assignment(peek())) {
        if (first.kind == Path::call) return;
        throw Slip{first.first->line, "This is no statement: an assignment or a call was expected"};
    }
    check(first);
    if (is_compound_assignment(peek())) return compound_assignment(first);
    const bool is_only = !is(",");
    while (pass(",")) check(path());
    write(expect("="));
    const std::size_t value = at;
    expressions();
    if (is_only && first.kind != Path::variable && is_sum_of(first_token, value)) mark_adding(first.begin);
}

/// How many brackets a token opens, or closes if negative.
static int opens(const Token& token) {
    const auto is_one_of = [&](auto&... marks) { return ((token.written == marks) || ...); };
    return is_one_of("(", "[", "{") - is_one_of(")", "]", "}");
}

/// How many tokens the brackets take up with which the code begins; 0 if it doesn't.
static std::size_t size_of_brackets(std::span<const Token> code) {
    if (code.empty() || code.front().written != "(") return 0;
    int depth = 0;
    const auto closing = std::ranges::find_if(code, [&](const Token& token) { return (depth += opens(token)) == 0; });
    return closing - code.begin() + 1;
}

/// How many tokens say `place`, `(place)` or `(place or 0)` at the beginning of the code, with something behind them.
static std::size_t size_of_place(std::span<const Token> place, std::span<const Token> code) {
    const auto begins_with_place = [&](std::span<const Token> tokens) {
        return tokens.size() > place.size() &&
               std::ranges::equal(place, tokens.first(place.size()), {}, &Token::written, &Token::written);
    };
    if (begins_with_place(code)) return place.size();
    const std::size_t size = size_of_brackets(code);
    if (size == 0 || size == code.size() || !begins_with_place(code.subspan(1))) return 0;
    const auto rest = code.subspan(1 + place.size(), size - 1 - place.size());
    // Beside any other default, a sum doesn't begin with the field.
    constexpr std::string_view nothing[] = {"0", R"("")", "''"};
    const bool or_nothing =
        rest.size() == 3 && rest[0].written == "or" && std::ranges::find(nothing, rest[1].written) != std::end(nothing);
    return rest.size() == 1 || or_nothing ? size : 0;
}

/// Whether the tokens from `sum` to here say `place + ...`, `place - ...` or `place .. ...`, and nothing looser.
bool Translator::is_sum_of(std::size_t place, std::size_t sum) const {
    const std::span<const Token> all = tokens;
    std::span<const Token> value = all.subspan(sum, at - sum);
    while (!value.empty() && size_of_brackets(value) == value.size()) value = value.subspan(1, value.size() - 2);
    const std::size_t first = size_of_place(all.subspan(place, sum - 1 - place), value);
    const std::string_view sign = first ? value[first].written : "";
    if (sign != "+" && sign != "-" && sign != "..") return false;

    constexpr std::string_view looser[] = {",", "or", "and", "<", ">", "<=", ">=", "==", "~="};
    int depth = 0;
    bool is_choice = false;  // all that follows `if` belongs to that
    return std::ranges::none_of(value.subspan(first), [&](const Token& token) {
        depth += opens(token);
        is_choice |= depth == 0 && token.written == "if";
        return depth == 0 && !is_choice &&
               (std::ranges::find(looser, token.written) != std::end(looser) ||
                (token.written == ".." && sign != ".."));
    });
}

/// Around the statement that begins there and ends here, see `adding_local`.
void Translator::mark_adding(Place begin) {
    if (!has_room_for_mark()) return;
    put_before(begin, fmt::format("do local {};", adding_local));
    write("end");
}

/// One that none of the tokens from there to here is, so that it hides nothing from them.
std::string Translator::unused_name(std::string_view wish, std::size_t first_token, std::string_view other) const {
    std::string name = local_in_lua(wish);
    const auto is_that = [&](const Token& token) {
        return token.kind == Token::name && local_in_lua(token.written) == name;
    };
    while (name == other || std::any_of(&tokens[first_token], &tokens[at], is_that)) name += '_';
    return name;
}

void Translator::compound_assignment(const Path& target) {
    const Place end = pieces.size();
    std::string_view mark = next().written;
    mark.remove_suffix(1);
    const std::string_view helper = mark == ".." ? "_LUAU_concat" : mark == "//" ? "_LUAU_divide" : "";
    const std::size_t first_token = at;
    const Place operation = write("");
    expression();
    write("))");

    // A plain name or literal may be read twice. Anything else is kept in locals, named so that Lua's errors make
    // sense.
    const bool has_plain_object = target.last_step <= target.begin + 1 && !pieces[target.begin].wrappings;
    const bool has_plain_key = target.kind != Path::index || end == target.last_step + 3;
    const bool adds = target.kind != Path::variable && (mark == "+" || mark == "-" || mark == "..");
    std::string place, again;
    if (has_plain_object && has_plain_key) {
        place = joined(target.begin, end);
    } else {
        std::string names = unused_name(target.object_name.empty() ? "table" : target.object_name, first_token, "");
        if (target.kind == Path::field) {
            place = names + std::exchange(pieces[target.last_step].text, "");
        } else {
            const std::string key = unused_name("key", first_token, names);
            place = fmt::format("{}[{}]", names, key);
            names += ',' + key;
            pieces[target.last_step].text = ",";
            pieces[end - 1].text = "";
        }
        if (adds && has_room_for_mark()) names += fmt::format(",{}", adding_local);
        put_before(target.begin, fmt::format("do local {}=", names));
        again = ';' + place;
        write("end");
    }
    pieces[operation].text = fmt::format("{}={}({}{}(", again, helper, place, helper.empty() ? mark : ",");
    if (adds && again.empty()) mark_adding(target.begin);
}

}  // namespace vorex::lua
