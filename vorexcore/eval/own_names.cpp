#include "vorexcore/eval/own_names.h"

#include <algorithm>
#include <optional>
#include <string>
#include <unordered_set>

#include "vorexcore/builtins/pseudo_variables.h"
#include "vorexcore/exec/program.h"
#include "vorexerror/ascii.h"

namespace vorex {
namespace {

using NameSet = std::unordered_set<std::string>;

constexpr bool is_letter(char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z'); }
constexpr bool in_word(char c) { return is_letter(c) || (c >= '0' && c <= '9') || c == '_' || c == '$'; }

bool is_any(std::string_view word, std::initializer_list<std::string_view> words) {
    return std::ranges::any_of(words, [&](std::string_view one) { return is_word(word, one); });
}

/// Finds what a text makes without its grammar, which needs to know that beforehand. It looks only at how statements
/// begin, and takes a name too many now and then: that matters only where the grammar has a use for it.
class Search {
public:
    explicit Search(std::string_view text) : text(text) {}

    NameSet run() {
        while (at < text.size()) statement();
        return std::move(made);
    }

private:
    char next() const { return at < text.size() ? text[at] : '\n'; }
    bool at_end() const { return next() == '\n' || next() == '\r' || next() == ':'; }

    void skip_blanks() {
        while (next() == ' ' || next() == '\t') ++at;
    }
    void skip_line() { at = std::min(text.find('\n', at), text.size()); }

    /// The next word after blanks; empty if something else comes.
    std::string_view word() {
        skip_blanks();
        const std::size_t begin = at;
        if (is_letter(next()))
            while (in_word(next())) ++at;
        return text.substr(begin, at - begin);
    }

    /// Passes a text in quotes, a comment, a number, or one character.
    void skip_other() {
        const char first = next();
        if (first == '\'') {
            skip_line();
        } else if (first == '"') {
            at = std::min(text.find_first_of("\"\n", at + 1), text.size());
            if (next() == '"') ++at;
        } else if (in_word(first)) {
            while (in_word(next())) ++at;
        } else {
            at += text.substr(at).starts_with("::") ? 2 : 1;
        }
    }

    void add(std::string_view name) { made.insert(capital_letters(name)); }

    void statement() {
        const std::string_view first = word();
        if (is_word(first, "rem")) return skip_line();
        if (is_word(first, "end")) in_enum = false;
        if (in_enum && !first.empty()) add(first);

        const std::size_t behind = at;
        if (is_any(first, {"begin", "line", "call"})) {
            const std::string_view second = word();
            if (is_word(second, "enum")) in_enum = true;
            if (is_any(second, {"sort", "input"})) return names(true);
            if (is_word(second, "sql")) return names(false);
            at = behind;
        }
        if (is_any(first, {"dim", "redim", "const", "for", "input", "read", "reserve", "goto", "sub", "function",
                           "declare", "define", "type", "namespace", "push", "queue", "swap"}))
            return names(true);
        if (is_any(first, {"loadimg", "meta", "tiles"})) return names(false);
        // COLOR (n MOD 2) = 0 makes no array.
        const bool compares =
            is_any(first, {"case", "cls", "color", "delay", "elseif", "gprint", "locate", "play", "preset", "print",
                           "pset", "randomize", "resumevideo", "return", "screen", "waitvideo", "window"});
        if (!first.empty() && is_assigned(!compares)) add(first);
        at = behind;
        rest();
    }

    /// Adds the names that a statement is about. One `comes` at first, behind some words, and wherever a list goes on.
    void names(bool comes) {
        for (; !at_end() && next() != '='; skip_blanks()) {
            if (const std::string_view one = word(); one.empty()) {
                comes = comes || next() == ',' || next() == '(' || next() == ';';
                skip_other();
            } else if (is_word(one, "else")) {
                return;
            } else if (is_any(one, {"as", "byref", "byval", "collisions", "each", "function", "into", "slices",
                                    "sprite", "sprites", "sub"})) {
                comes = true;
            } else if (comes) {
                add(one);
                comes = next() == ':' && text.substr(at).starts_with("::");
                if (comes) at += 2;
            }
        }
        rest();
    }

    /// Whether an equals sign follows, if need be behind members and, where they count, indices.
    bool is_assigned(bool indices) {
        const std::size_t farthest = at + 1000;  // or lines without any end would be read again and again
        std::size_t open = 0;
        for (skip_blanks(); !at_end() && at < farthest; skip_blanks()) {
            const char sign = next();
            if (sign == '=' && open == 0) return true;
            if (sign == '(' && !indices) return false;
            if (sign == '(') ++open;
            if (sign == ')') --open;
            if (open == 0 && sign != ')' && sign != '.') return false;
            if (word().empty()) skip_other();
            if (sign == '.') word();
        }
        return false;
    }

    /// Goes to the next statement, which in an IF can begin behind THEN or ELSE.
    void rest() {
        for (skip_blanks(); !at_end(); skip_blanks()) {
            const std::string_view one = word();
            if (one.empty())
                skip_other();
            else if (is_any(one, {"then", "else"}))
                return;
        }
        ++at;
    }

    const std::string_view text;
    std::size_t at = 0;
    bool in_enum = false;
    NameSet made;
};

}  // namespace

ParsedText parse_basic(RuleNumber start, std::string_view text, const Program* program) {
    std::optional<NameSet> made;  // most programs have no word for which it is needed
    return classic_grammar().parse(start, text, [&](std::string_view word) {
        const std::string name = capital_letters(word);
        if (program ? program->find(name) != nullptr
                    : find_builtin(name) || std::ranges::count(all_pseudo_variables(), name, &PseudoVariable::name))
            return true;
        if (!made) made = Search(text).run();
        return made->contains(name);
    });
}

}  // namespace vorex
