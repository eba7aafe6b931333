#include "vorexcore/lua/luau/front/translator.h"

#include <fmt/format.h>

#include <algorithm>

namespace vorex::lua {
namespace {

constexpr std::size_t deepest = 190;  // Lua's own parser gives up at 200
constexpr std::size_t most_locals = 200;
constexpr std::string_view too_deep = "This is nested too deeply";
constexpr std::string_view helper_prefix = "_LUAU";

/// Such a name gets one more `_`: Lua reserves it, or another name has become it.
bool is_taken(std::string_view name) {
    const std::string_view stem = name.substr(0, name.find_last_not_of('_') + 1);
    return stem == "goto" || stem == "_ENV" || name.starts_with(helper_prefix);
}

}  // namespace

std::variant<std::string, Slip> translate(std::string_view source, Lines lines) {
    try {
        return Translator(source, lines).file();
    } catch (Slip& slip) { return std::move(slip); }
}

std::vector<std::string> required_names(std::string_view source) try {
    std::vector<std::string> names;
    const auto tokens = read_tokens(source);
    for (auto token = tokens.begin(); token->kind != Token::end; ++token) {
        if (token->kind != Token::name || token->written != "require") continue;
        const auto& name = token[1].written == "(" ? token[2] : token[1];
        if (name.kind == Token::text || name.kind == Token::backtick_text)
            names.emplace_back(name.written.substr(1, name.written.size() - 2));
    }
    return names;
} catch (const Slip&) { return {}; }

std::string_view written_name(std::string_view name) {
    if (name.starts_with('(')) return {};
    if (!is_taken(name)) return name;
    return name.ends_with('_') ? name.substr(0, name.size() - 1) : std::string_view();
}

std::string Translator::file() {
    block();
    if (!is(Token::end)) refuse_next("the end of the file");
    std::string text = fmt::format("local {}=... return function({}...)", helper_names,
                                   lines == Lines::marked ? std::string(file_parameter) + ',' : "");
    std::uint32_t line = 1;
    for (const Piece& piece : pieces) {
        for (; line < piece.line; ++line) text += '\n';
        text += ' ';
        text += piece.text;
    }
    return text + " end";
}

// ---- tokens in ----

const Token& Translator::peek(std::size_t ahead) const { return tokens[std::min(at + ahead, tokens.size() - 1)]; }

const Token& Translator::next() {
    const Token& token = peek();
    at += token.kind != Token::end;
    return token;
}

bool Translator::skip(std::string_view word) {
    if (!is(word)) return false;
    next();
    return true;
}

const Token& Translator::expect(std::string_view word) {
    if (!is(word)) refuse_next(fmt::format("'{}'", word));
    return next();
}

const Token& Translator::expect(std::string_view word, const Token& opening) {
    if (!is(word)) refuse_next(fmt::format("'{}' (to close '{}' of line {})", word, opening.written, opening.line));
    return next();
}

const Token& Translator::expect_name(std::string_view what) {
    if (!is(Token::name)) refuse_next(what);
    return next();
}

void Translator::refuse(std::string message) const { throw Slip{peek().line, std::move(message)}; }

void Translator::refuse_next(std::string_view wanted) const {
    const std::string found = is(Token::end)               ? "the end of the file"
                              : peek().kind >= Token::text ? "a text"
                                                           : fmt::format("'{}'", peek().written.substr(0, 40));
    refuse(fmt::format("Expected {}, got {}", wanted, found));
}

Translator::Deeper::Deeper(Translator& translator) : depth(translator.depth) {
    if (depth == deepest) translator.refuse(std::string(too_deep));
    ++depth;
}

// ---- pieces out ----

Translator::Place Translator::write(std::string text, std::uint32_t line) {
    pieces.push_back({std::move(text), line});
    return pieces.size() - 1;
}

Translator::Place Translator::write(const Token& token) {
    return write(token.literal.empty() ? std::string(token.written) : token.literal, token.line);
}

bool Translator::pass(std::string_view word) {
    if (!is(word)) return false;
    write(next());
    return true;
}

void Translator::put_before(Place place, std::string_view text) {
    if (++pieces[place].wrappings > deepest) refuse(std::string(too_deep));
    pieces[place].text.insert(0, text);
}

void Translator::drop_from(Place place) {
    pieces.resize(place);
    last_choice = {};
}

std::string Translator::joined(Place from, Place to) const {
    std::string text;
    for (; from < to; ++from) text += pieces[from].text + ' ';
    return text;
}

// ---- names ----

void Translator::declare(std::string_view name, bool is_constant) {
    if (locals.size() - function.first_local == most_locals)
        throw Slip{tokens[at - 1].line, fmt::format("A function has at most {} local variables", most_locals)};
    locals.push_back({name, is_constant});
}

bool Translator::has_room_for_mark() const {
    constexpr std::size_t of_statement = 3;  // with a table and a key that are read twice
    return locals.size() - function.first_local + of_statement <= most_locals;
}

const Translator::Local* Translator::find_local(std::string_view name) const {
    const auto found = std::find_if(locals.rbegin(), locals.rend(), [&](auto& local) { return local.name == name; });
    return found == locals.rend() ? nullptr : &*found;
}

std::string Translator::local_in_lua(std::string_view name) { return std::string(name) + (is_taken(name) ? "_" : ""); }

std::string Translator::variable_in_lua(std::string_view name) const {
    return is_taken(name) && !find_local(name) ? "_ENV" + field_in_lua(name) : local_in_lua(name);
}

std::string Translator::field_in_lua(std::string_view name) {
    return name == "goto" ? "[\"goto\"]" : '.' + std::string(name);
}

void Translator::check_assignable(const Token& variable) const {
    if (const Local* local = find_local(variable.written); local && local->is_constant)
        throw Slip{variable.line, fmt::format("'{}' is a constant, and can't be assigned", variable.written)};
}

}  // namespace vorex::lua
