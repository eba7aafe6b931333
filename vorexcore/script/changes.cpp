#include "vorexcore/script/changes.h"

#include <re2/re2.h>

#include <algorithm>

#include "vorexerror/ascii.h"

namespace vorex::script {
namespace {

using Text = re2::StringPiece;

bool is_one_of(std::string_view letters, char letter) { return letters.find(letter) != letters.npos; }
bool is_name(char letter) { return letter == '_' || is_one_of("0123456789abcdefghijklmnopqrstuvwxyz", letter); }

/// How far a statement is looked at on each side: a packed library has all of its code on one line.
constexpr std::size_t widest = 1000;

/// A statement goes on while brackets are open, and behind an operator.
std::size_t end_of_statement(std::string_view code, std::size_t at) {
    const std::size_t end = std::min(code.size(), at + widest);
    int depth = 0;
    for (char last = ' '; at < end; ++at) {
        const char letter = code[at];
        if (letter == '\n' && depth <= 0 && !is_one_of("=+-*/%&|<>?:.\\", last)) break;
        depth += is_one_of("([{", letter) - is_one_of(")]}", letter);
        if (!is_one_of(" \t\r\n", letter)) last = letter;
    }
    return at;
}

/// The field that `.n`, `["n"]` or `host[name]` stands for: its name, or the brackets if it shows only later. Empty for
/// what isn't one.
std::string_view field_of(Text dot, Text name, Text brackets) {
    static const RE2 quoted(R"([\[(]["'](\w+)["'][\])])");
    static const RE2 of_record(R"((?:host|me|players(?:\([^()]*\)|\[[^\[\]]*\]))[\[(].+)");
    const Text place(name.data(), name.size() + brackets.size());
    if (Text field; RE2::PartialMatch(brackets, quoted, &field)) return field;
    if (RE2::FullMatch(place, of_record)) return brackets;
    return dot.empty() ? Text() : name;
}

/// Whether the statement has the field once more than where it is changed.
bool reads(std::string_view statement, std::string_view field) {
    int times = 0;
    for (std::size_t at = statement.find(field); at != statement.npos; at = statement.find(field, at + 1)) {
        const std::size_t end = at + field.size();
        times += !is_name(field.front()) || (at > 0 && is_one_of(".\"'", statement[at - 1]) &&
                                             (end == statement.size() || !is_name(statement[end])));
    }
    return times > 1;
}

}  // namespace

void Changes::look_through(const std::string& file, std::string_view text) {
    // A name with the brackets behind it, and how it is changed.
    static const RE2 change(
        R"((\.?)(\w+)((?:\([^()\n]*\)|\[[^\[\]\n]*\])*))"
        R"((?:\+\+|--|[ \t]*((?:\+|-|\*\*?|//?|\\|%|\^|\.\.|<<|>>>?|&&?|\|\|?|\?\?)?=)(?:[^=>]|$)))");

    std::string code = small_letters(text);
    RE2::GlobalReplace(&code, R"((\+\+|--)(\w[\w.\[\]"']*))", R"(\2\1)");  // `++host.hits`
    static const RE2 list_call(R"(\b((?:push|queue)[ \t]+|(?:pop|dequeue)\()((?:\w+(?:\([^()\n]*\))?\.)+\w+))");
    RE2::GlobalReplace(&code, list_call, R"(\1\2++)");  // Vorex BASIC 2's `PUSH host.list, 5`
    std::map<std::uint32_t, Change>& changes = files[file];
    std::uint32_t line = 1;
    std::size_t begin = 0, passed = 0;
    Text rest(code), dot, name, brackets, how;
    while (RE2::FindAndConsume(&rest, change, &dot, &name, &brackets, &how)) {
        const auto at = static_cast<std::size_t>(name.data() - code.data());
        for (; passed < at; ++passed)
            if (code[passed] == '\n') ++line, begin = passed + 1;
        const std::size_t first = std::max(begin, at - std::min(at, widest));
        const std::string_view statement(code.data() + first, end_of_statement(code, at) - first);
        const std::string_view field = field_of(dot, name, brackets);
        if (field.empty() || (how == "=" && !reads(statement, field))) continue;

        if (is_name(field.front()))
            fields.emplace(field);
        else
            any_computed = true;
        Change& found = changes[line];
        found.last = std::max(found.last, line + static_cast<std::uint32_t>(std::ranges::count(statement, '\n')));
    }
}

const Change* Changes::at(const SourcePosition& place) const {
    const auto file = place.file ? files.find(*place.file) : files.end();
    if (file == files.end()) return nullptr;
    const auto next = file->second.upper_bound(place.line);
    if (next == file->second.begin()) return nullptr;
    const Change& before = std::prev(next)->second;
    return place.line <= before.last ? &before : nullptr;
}

}  // namespace vorex::script
