#include <unicode/uchar.h>

#include <charconv>

#include "vorexcore/builtins/families.h"
#include "vorexcore/builtins/text_queries.h"
#include "vorexcore/value/array.h"
#include "vorexcore/value/letters.h"

namespace vorex {

namespace {

/// Programs count characters from 0 up; anything below is 0.
std::size_t amount(std::int64_t number) { return static_cast<std::size_t>(std::max<std::int64_t>(number, 0)); }

/// The byte at which a character of the first argument begins, or of a part of it.
std::size_t place_in(const BuiltinCall& call, std::string_view part, std::size_t character) {
    const bool plain = call[0].is_text() && call[0].as<Text>().is_plain();
    return plain ? std::min(character, part.size()) : byte_of_character(part, character);
}

GameValue left(const BuiltinCall& call) {
    const Shown text = call.text(0);
    return text->substr(0, place_in(call, text, amount(call.integer(1))));
}

GameValue right(const BuiltinCall& call) {
    const Shown text = call.text(0);
    const std::size_t characters = count_characters(text), wanted = amount(call.integer(1));
    return text->substr(byte_of_character(text, characters - std::min(wanted, characters)));
}

GameValue middle(const BuiltinCall& call) {
    if (call.count() < 2) return "";
    const Shown text = call.text(0);
    const std::string_view rest =
        text->substr(place_in(call, text, amount(std::max<std::int64_t>(call.integer(1), 1) - 1)));
    return call.count() < 3 ? rest : rest.substr(0, place_in(call, rest, amount(call.integer(2))));
}

GameValue fixed(const BuiltinCall& call) {
    const double number = call.number(0);
    if (!std::isfinite(number)) return display(number);
    char digits[400];
    const int places = static_cast<int>(std::clamp<std::int64_t>(call.integer(1), 0, 15));
    const auto end = std::to_chars(digits, std::end(digits), number, std::chars_format::fixed, places).ptr;
    std::string_view text(digits, end);
    if (text.starts_with('-') && text.find_first_not_of("-0.") == text.npos) text.remove_prefix(1);
    return text;
}

std::optional<std::string> character_of(const GameValue& code) {
    return character(static_cast<std::uint32_t>(to_i64(code)));
}

GameValue repeat(const BuiltinCall& call, std::string_view text, std::int64_t times) {
    GameValue result = multiply(text, times);
    return result.is_set() ? result : call.refuse_size();
}

GameValue repeat_character(const BuiltinCall& call) {
    const GameValue& what = call[1];
    const auto letter =
        what.is_text() ? what.text().substr(0, byte_of_character(what.text(), 1)) : character_of(what).value_or("");
    return repeat(call, letter.empty() ? " " : letter, call.integer(0));
}

GameValue find(const BuiltinCall& call) {
    const Shown text = call.text(0);
    const auto at = text->find(call.text(1));
    return at == std::string_view::npos ? 0 : count_characters(text->substr(0, at)) + 1;
}

// What trim() leaves lies inside the text: its ends tell how much was taken off on each side.
GameValue trim_start(const BuiltinCall& call) {
    const Shown text = call.text(0);
    const auto rest = trim(text);
    return rest.empty() ? "" : text->substr(rest.data() - text->data());
}
GameValue trim_end(const BuiltinCall& call) {
    const Shown text = call.text(0);
    const auto rest = trim(text);
    return rest.empty() ? "" : text->substr(0, rest.data() + rest.size() - text->data());
}

/// Calls `piece` with the text before each place where `what` stands, and with the rest.
template <class Piece>
void cut(std::string_view text, std::string_view what, Piece piece) {
    while (true) {
        const auto at = text.find(what);
        piece(text.substr(0, at));
        if (at == text.npos) return;
        text.remove_prefix(at + what.size());
    }
}

template <class Piece>
void each_character(std::string_view text, Piece piece) {
    while (!text.empty()) {
        const auto size = byte_of_character(text, 1);
        piece(text.substr(0, size));
        text.remove_prefix(size);
    }
}

GameValue replace(const BuiltinCall& call) {
    const Shown text = call.text(0), what = call.text(1), with = call.text(2);
    std::string result;
    const auto add = [&](std::string_view piece) {
        if (result.size() <= MAX_TEXT_BYTES) result.append(piece);
    };
    if (what->empty()) {
        add(with);
        each_character(text, [&](std::string_view letter) { add(letter), add(with); });
    } else {
        bool first = true;
        cut(text, what, [&](std::string_view piece) {
            if (!std::exchange(first, false)) add(with);
            add(piece);
        });
    }
    return result.size() > MAX_TEXT_BYTES ? call.refuse_size() : std::move(result);
}

GameValue count(const BuiltinCall& call) {
    const Shown text = call.text(0), what = call.text(1);
    std::int64_t pieces = 0;
    if (!what->empty()) cut(text, what, [&](std::string_view) { ++pieces; });
    return std::max<std::int64_t>(pieces - 1, 0);
}

GameValue shown(const BuiltinCall& call) {
    if (call[0].is_text()) return call[0];
    GameValue made = GameValue::make<Text>(std::string());
    display(made.as<Text>().text, call[0]);
    return made;
}

/// With 0 to 9 in place of the digits of other scripts, which REGEX takes for digits, too.
std::string with_latin_digits(std::string_view text) {
    std::string result;
    each_character(text, [&](std::string_view letter) {
        const int digit = u_charDigitValue(static_cast<UChar32>(first_code(letter)));
        digit < 0 ? result.append(letter) : result.append(1, static_cast<char>('0' + digit));
    });
    return result;
}

std::optional<GameValue> number_in(std::string_view text) {
    if (const auto number = parse_number_text(text)) return number;
    // More than 308 digits are a number, too, and count as the largest.
    const bool is_written_out = text.find_first_not_of("+-.0123456789") == text.npos && parse_float(text);
    return is_written_out ? std::optional(GameValue(to_f64(text))) : std::nullopt;
}

GameValue value(const BuiltinCall& call) {
    const Shown text = call.text(0);
    const auto whole = trim(text);
    if (const auto number = number_in(whole)) return *number;
    if (!is_ascii(whole))
        if (const auto number = number_in(with_latin_digits(whole))) return *number;
    return call.refuse(
        '"' + std::string(*text) + "\" is not a number",
        whole.empty() ? "The string is empty. If a blank entry is a normal answer in your program, test for it first — "
                        "IF text$ <> \"\" THEN n = VAL(text$)."
                      : "VAL converts a string that is entirely a number, like \"42\" or \"-3.14\". It does not read a "
                        "number off the front of something else: \"10ABC\" is not 10. Surrounding spaces are fine.");
}

GameValue digits(std::int64_t number, int base) {
    char text[24];
    const auto end = std::to_chars(text, std::end(text), static_cast<std::uint64_t>(number), base).ptr;
    return upper_case(std::string_view(text, end));
}

GameValue split(const BuiltinCall& call) {
    const Shown text = call.text(0), delimiter = call.text(1);
    std::vector<GameValue> pieces;
    const auto add = [&](std::string_view piece) { pieces.emplace_back(piece); };
    delimiter->empty() ? each_character(text, add) : cut(text, delimiter, add);
    return make_list(std::move(pieces));
}

GameValue join(const BuiltinCall& call) {
    const auto* list = call[0].get_if<Array>();
    if (!list) return *call.text(0);
    if (list->rank() != 1) return "";  // no element stands under a single index
    const Shown delimiter = call.text(1);
    std::string result;
    for (bool first = true; const GameValue& element : list->elements()) {
        if (!std::exchange(first, false)) result.append(*delimiter);
        display(result, element);
        if (result.size() > MAX_TEXT_BYTES) return call.refuse_size();
    }
    return result;
}

constexpr Builtin rows[] = {
    {"LEN", "s",
     [](const BuiltinCall& call) -> GameValue {
         return call[0].is_text() ? call[0].as<Text>().characters() : count_characters(call.text(0));
     },
     "How many characters a text has.", "Functions", Builtin::NOT_IN_BASIC2},
    {"LEFT$", "s, n", left, "The first `n` characters of a text.", "Functions"},
    {"FIXED$", "value, places", fixed, "A number written with just so many decimals.", "String"},
    {"RIGHT$", "s, n", right, "The last `n` characters of a text.", "Functions"},
    {"MID$", "s, start, length?", middle,
     "The characters of a text from a place on, counted from 1; only `length` of them when given.", "Functions"},
    {"CHR$", "code", [](const BuiltinCall& call) -> GameValue { return character(call.integer(0)).value_or(""); },
     "The character with this code.", "Functions"},
    {"ASC", "s", [](const BuiltinCall& call) -> GameValue { return first_code(call.text(0)); },
     "The code of the first character of a text, or 0 for an empty one.", "Functions"},
    {"INSTR", "haystack, needle", find, "Where a text first stands in another, counted from 1, or 0 when it does not.",
     "Functions"},
    {"TRIM$", "s", [](const BuiltinCall& call) -> GameValue { return trim(call.text(0)); },
     "A text without the white space at its ends.", "Functions"},
    {"LTRIM$", "s", trim_start, "A text without the white space at its start.", "Functions"},
    {"RTRIM$", "s", trim_end, "A text without the white space at its end.", "Functions"},
    {"UCASE$", "s", [](const BuiltinCall& call) -> GameValue { return upper_case(call.text(0)); },
     "A text in capital letters.", "Functions"},
    {"LCASE$", "s", [](const BuiltinCall& call) -> GameValue { return lower_case(call.text(0)); },
     "A text in small letters.", "Functions"},
    {"SPACE$", "n", [](const BuiltinCall& call) -> GameValue { return repeat(call, " ", call.integer(0)); },
     "A text of `n` blanks.", "Functions"},
    {"STRING$", "n, char", repeat_character,
     "One character `n` times over: the first of a text, or the one with a code.", "Functions"},
    {"REPLACE$", "s, search, replace", replace, "A text with every `search` in it turned into `replace`.", "Functions"},
    {"COUNT", "s, search", count, "How often a text stands in another, without overlaps.", "Functions"},
    {"REVERSE$", "s", [](const BuiltinCall& call) -> GameValue { return reversed_characters(call.text(0)); },
     "A text back to front.", "Functions"},
    {"STR$", "n", shown, "A value as PRINT shows it.", "Functions"},
    {"VAL", "s", value, "The number that a text holds.", "Functions"},
    {"HEX$", "n", [](const BuiltinCall& call) -> GameValue { return digits(call.integer(0), 16); },
     "A number in hexadecimal digits.", "Functions"},
    {"OCT$", "n", [](const BuiltinCall& call) -> GameValue { return digits(call.integer(0), 8); },
     "A number in octal digits.", "Functions"},
    {"SPLIT$", "s, delim", split,
     "The pieces of a text between delimiters, or its characters when the delimiter is empty.", "Functions"},
    {"JOIN$", "arr, delim", join, "The elements of a list as one text, with a delimiter between them.", "Functions"},
    {"MATCH", "s, pattern", match,
     "Whether a whole text fits a pattern in which `*` stands for any characters and `?` for one.", "Functions",
     Builtin::YES_NO},
    {"REGEX", "s, pattern", regex, "Whether a regular expression matches somewhere in a text.", "Functions",
     Builtin::YES_NO},
    {"SERIALIZE$", "value", serialize_text, "A value as JSON text.", "File I/O"},
    {"DESERIALIZE$", "json", deserialize, "The value that a JSON text holds, or the text itself when it is not JSON.",
     "File I/O"},
    {"JMES", "data, query", query, "What a JMESPath query picks out of a value; 0 when it finds nothing.", "File I/O"},
};

}  // namespace

const std::span<const Builtin> text_builtins = rows;

}  // namespace vorex
