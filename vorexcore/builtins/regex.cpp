// RE2 does the matching. Its \w, \d, \s and \b know only ASCII and it has no (?x), so patterns are rewritten for it.
#include "vorexcore/builtins/regex.h"

#include <fmt/format.h>
#include <re2/re2.h>
#include <unicode/uniset.h>

#include <algorithm>
#include <memory>
#include <string>
#include <vector>

#include "vorexcore/value/letters.h"

namespace vorex {
namespace {

// ---- classes of characters ----

/// What \w, \d or \s stands for, and its capital for the rest, as the inside of a bracket.
class CharacterClass {
public:
    explicit CharacterClass(const char16_t* properties) {
        UErrorCode fault = U_ZERO_ERROR;
        set.applyPattern(icu::UnicodeString(properties), fault).freeze();
        const icu::UnicodeSet rest = icu::UnicodeSet(0, 0x10FFFF).removeAll(set);
        for (const bool ascii : {false, true}) {
            written[0][ascii] = ranges_of(set, ascii ? 0x7F : 0x10FFFF);
            written[1][ascii] = ranges_of(rest, ascii ? 0x7F : 0x10FFFF);
        }
    }

    bool contains(std::uint32_t code) const { return set.contains(static_cast<UChar32>(code)); }
    const std::string& ranges(bool negated, bool only_ascii) const { return written[negated][only_ascii]; }

private:
    static std::string ranges_of(const icu::UnicodeSet& set, UChar32 highest) {
        std::string ranges;
        for (int i = 0; i < set.getRangeCount() && set.getRangeStart(i) <= highest; ++i)
            ranges +=
                fmt::format("\\x{{{:X}}}-\\x{{{:X}}}", set.getRangeStart(i), std::min(set.getRangeEnd(i), highest));
        return ranges;
    }

    icu::UnicodeSet set;
    std::string written[2][2];
};

/// By the letter behind the backslash; null for any other.
const CharacterClass* class_of(char letter) {
    static const CharacterClass words(u"[[:Alphabetic:][:M:][:Nd:][:Pc:][:Join_Control:]]"), digits(u"[:Nd:]"),
        spaces(u"[:White_Space:]");
    switch (letter) {
        case 'w':
        case 'W': return &words;
        case 'd':
        case 'D': return &digits;
        case 's':
        case 'S': return &spaces;
        default: return nullptr;
    }
}

// ---- word boundaries ----

/// Each character between two bytes that tell RE2 its sort: a letter for one of a word, a line's end for that, a blank
/// for any other. Between two characters, \b then sees what it should, and ^ and $ see what they did.
std::string with_markers(std::string_view bytes) {
    const std::string whole = valid_utf8(bytes);
    std::string marked;
    for (std::string_view text = whole; !text.empty();) {
        const std::string_view one = text.substr(0, byte_of_character(text, 1));
        const char marker = one == "\n" ? '\n' : class_of('w')->contains(first_code(one)) ? 'w' : ' ';
        ((marked += marker) += one) += marker;
        text.remove_prefix(one.size());
    }
    return marked;
}

// ---- patterns ----

/// What a pattern is to be matched against. The classes of all scripts take a thousand times as long to compile.
enum class Subject : std::uint8_t { ascii, unicode, marked };

/// Writes a pattern for RE2. What is wrong in it is passed on, for RE2 to name.
class Rewriter {
public:
    Rewriter(std::string_view pattern, Subject subject) : rest(pattern), subject(subject) {
        while (!rest.empty() && out.size() <= longest) item();
        if (subject == Subject::marked) out = R"(\A(?:\C(?s:.)\C)*?(?:)" + out + ")";
    }

    static constexpr std::size_t longest = 4 << 20;
    std::string out;
    bool has_boundary = false;

private:
    std::string_view take(std::size_t count) {
        const std::string_view taken = rest.substr(0, count);
        rest.remove_prefix(taken.size());
        return taken;
    }
    std::string_view take_character() { return take(std::max<std::size_t>(byte_of_character(rest, 1), 1)); }
    std::string_view take_through(std::string_view end) {
        return take(std::min(rest.find(end), rest.size()) + end.size());
    }

    /// Something that matches one character.
    void atom(std::string_view written) {
        if (subject == Subject::marked)
            out += fmt::format(R"((?:\C{}\C))", written);
        else
            out += written;
    }

    void item() {
        const char first = rest[0];
        if (spaced.back() && first == '#')
            take_through("\n");
        else if (spaced.back() && class_of('s')->contains(first_code(rest)))
            take_character();
        else if (first == '\\')
            escape();
        else if (first == '[')
            bracket();
        else if (first == '(')
            open_group();
        else if (first == ')')
            close_group();
        else if (first == '{')
            counts();
        else if (std::string_view("^$|*+?").find(first) != rest.npos)
            out += take(1);
        else
            atom(take_character());
    }

    /// An escape for one character or a class of them. The ranges of \w and its like need a bracket around them.
    std::string take_escape() {
        const char letter = rest.size() > 1 ? rest[1] : '\0';
        if (const CharacterClass* known = class_of(letter)) {
            take(2);
            return known->ranges(letter < 'a', subject == Subject::ascii);
        }
        if (letter == 'p' || letter == 'P' || letter == 'x')
            return std::string(rest.substr(2).starts_with('{') ? take_through("}") : take(letter == 'x' ? 4 : 3));
        if (letter >= '0' && letter <= '7')
            return std::string(take(std::min<std::size_t>(rest.find_first_not_of("01234567", 1), 4)));
        std::string written(take(1));
        return written += take_character();
    }

    void escape() {
        const char letter = rest.size() > 1 ? rest[1] : '\0';
        if (letter == 'Q') {
            for (take(2); !rest.empty() && !rest.starts_with("\\E");)
                atom(fmt::format("\\x{{{:X}}}", first_code(take_character())));
            take(2);
        } else if (std::string_view("AzbB").find(letter) != rest.npos) {
            has_boundary = has_boundary || letter == 'b' || letter == 'B';
            out += take(2);
        } else {
            atom(class_of(letter) ? '[' + take_escape() + ']' : take_escape());
        }
    }

    void bracket() {
        std::string written(take(rest.starts_with("[^") ? 2 : 1));
        if (rest.starts_with(']')) written += take(1);
        while (!rest.empty() && rest[0] != ']' && written.size() <= longest) {
            if (rest[0] == '\\')
                written += take_escape();
            else
                written += take(length_of_named_class());
        }
        atom(written += take(1));
    }

    /// Of such as [:alpha:]; 1 where none begins.
    std::size_t length_of_named_class() const {
        if (!rest.starts_with("[:")) return 1;
        const std::size_t end = std::min(rest.find_first_not_of("^abcdefghijklmnopqrstuvwxyz", 2), rest.size());
        return rest.substr(end).starts_with(":]") ? end + 2 : 1;
    }

    /// {2}, {2,} or {2,5}; any other brace stands for itself.
    void counts() {
        const std::size_t end = rest.find_first_not_of(spaced.back() ? "0123456789, " : "0123456789,", 1);
        std::string inside(rest.substr(1, end - 1));
        std::erase(inside, ' ');
        if (end == rest.npos || rest[end] != '}' || inside.empty() || inside[0] == ',' ||
            std::ranges::count(inside, ',') > 1) {
            take(1);
            return atom("\\{");
        }
        take(end + 1);
        out += '{' + inside + '}';
    }

    void open_group() {
        spaced.push_back(spaced.back());
        if (rest.starts_with("(?P<") || (rest.starts_with("(?<") && rest.find_first_of("=!", 3) != 3)) {
            take(rest[2] == 'P' ? 3 : 2);
            (out += "(?P") += take_through(">");
            return;
        }
        const std::size_t end = rest.starts_with("(?") ? rest.find_first_not_of("imsUx-", 2) : rest.npos;
        if (end == rest.npos || (rest[end] != ':' && rest[end] != ')')) {
            out += take(1);
            return;
        }
        const bool is_group = rest[end] == ':';
        std::string flags(take(end + 1).substr(2, end - 2));
        if (!is_group) spaced.pop_back();  // the flags hold for the rest of the group around them
        if (const std::size_t x = flags.rfind('x'); x != flags.npos) {
            spaced.back() = x < flags.find('-');
            std::erase(flags, 'x');
            if (flags.ends_with('-')) flags.pop_back();
            if (flags.empty() && !is_group) return;
        }
        out += "(?" + flags + (is_group ? ':' : ')');
    }

    void close_group() {
        if (spaced.size() > 1) spaced.pop_back();
        out += take(1);
    }

    std::string_view rest;
    const Subject subject;
    std::vector<bool> spaced{false};  // for each open group: (?x) holds, so blanks and comments mean nothing
};

/// A pattern, compiled for each kind of subject when that is first met.
class Expression {
public:
    explicit Expression(std::string_view pattern) : pattern(pattern) {}

    Result<bool> search(std::string_view text) {
        const RE2* plain = TRY(compiled(Subject::ascii));  // in any case: its faults are worded as they were written
        if (std::ranges::all_of(text, [](char byte) { return (byte & 0x80) == 0; })) return matches(text, *plain);
        const RE2* wide = TRY(compiled(has_boundary ? Subject::marked : Subject::unicode));
        return has_boundary ? matches(with_markers(text), *wide) : matches(text, *wide);
    }

    const std::string pattern;

private:
    static bool matches(std::string_view text, const RE2& expression) {
        return RE2::PartialMatch(re2::StringPiece(text.data(), text.size()), expression);
    }

    Result<const RE2*> compiled(Subject subject) {
        auto& made = forms[subject != Subject::ascii];
        if (!made) {
            const Rewriter rewritten(pattern, subject);
            if (rewritten.out.size() > Rewriter::longest) return Failure{"pattern too large"};
            has_boundary = rewritten.has_boundary;
            RE2::Options options;
            options.set_log_errors(false);
            if (subject != Subject::ascii) options.set_max_mem(64 << 20);  // one \w takes as much as 1,500 letters
            made = std::make_unique<RE2>(rewritten.out, options);
        }
        if (made->ok()) return made.get();
        // RE2 quotes the part at fault, which is of no help where it was rewritten.
        const std::string& reason = made->error();
        return Failure{pattern.find(made->error_arg()) == pattern.npos ? reason.substr(0, reason.find(": ")) : reason};
    }

    std::unique_ptr<RE2> forms[2];
    bool has_boundary = false;
};

}  // namespace

Result<bool> regex_search(std::string_view text, std::string_view pattern) {
    constexpr std::size_t most_kept = 8;  // a loop asks for the same few again and again
    thread_local std::vector<std::unique_ptr<Expression>> kept;
    const auto known = std::ranges::find_if(kept, [&](const auto& each) { return each->pattern == pattern; });
    if (known != kept.end()) return (*known)->search(text);
    if (kept.size() == most_kept) kept.erase(kept.begin());
    return kept.emplace_back(std::make_unique<Expression>(pattern))->search(text);
}

}  // namespace vorex
