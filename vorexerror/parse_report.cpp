/*
 * Turns the text of a failed parse into a Markdown report with a friendly message, a tip and the
 * parser's own words folded below. `format_parse_error` maps the reported line back to its source
 * file through `origins` and leaves the wording to `friendly_parse_message`. That one finds the
 * quoted code and the column, asks `shader_message` for a finished answer, and otherwise lets
 * `mistake_in` pick the key for the `parse_errors` table. Where no key is found, the parser's own
 * list of expected rules is looked up instead.
 */
#include <algorithm>

#include "vorexerror/ascii.h"
#include "vorexerror/markdown.h"
#include "vorexerror/numbers.h"
#include "vorexerror/report.h"
#include "vorexerror/rules.h"
#include "vorexerror/text_lines.h"
#include "vorexerror/trim.h"

namespace vorex {

namespace {

/// The parser's "--> 3:5": the line and column as it wrote them.
struct Position {
    std::string_view line, column;
};
std::optional<Position> position_in(std::string_view line) {
    line = trim(line);
    if (!line.starts_with("--> ")) return {};
    line.remove_prefix(4);
    const auto colon = line.find(':');
    if (colon == line.npos) return {};
    return Position{line.substr(0, colon), line.substr(colon + 1, line.find(':', colon + 1) - colon - 1)};
}

/// The code of a line that the parser quotes as "3 | LET x = ".
std::optional<std::string_view> quoted_code(std::string_view line) {
    const auto bar = line.find('|');
    if (bar == line.npos) return {};
    const auto count = trim(line.substr(0, bar));
    // A line that only draws the margin or the marker, like `  |   ^---`, has no number before its
    // bar and so isn't taken for code.
    if (count.empty() || count.find_first_not_of("0123456789") != count.npos) return {};
    line.remove_prefix(bar + 1);
    // At most one blank is dropped. Further indentation has to stay, because the error's column is
    // counted over it.
    return line.substr(line.starts_with(' '));
}

// Setting bit 32 turns an ASCII capital into its small letter, 65 (`A`) into 97 (`a`). Bytes of
// other UTF-8 letters lie outside these ranges and end a name.
bool in_name(char letter) {
    return (letter >= '0' && letter <= '9') || ((letter | 32) >= 'a' && (letter | 32) <= 'z') || letter == '_';
}

/// A name like imageScale is read as the shader's own word IMAGE with something left over.
std::optional<ParseMessage> reserved_shader_name(std::string_view code, std::size_t at) {
    if (at >= code.size() || !in_name(code[at])) return {};
    std::size_t first = at, last = at;
    while (first > 0 && in_name(code[first - 1])) --first;
    while (last < code.size() && in_name(code[last])) ++last;
    // An error at the name's first letter means that nothing was read from it before. In
    // `imageScale` the error stands at offset 5, behind `image`, and the name spans 0 to 10.
    if (first == at) return {};
    const std::string name(code.substr(first, last - first));
    const std::string small = small_letters(name), capitals = capital_letters(name);
    // `SCREEN_SIZE` is tried before `SCREEN`, so that `screen_size2` is explained with the longer
    // word.
    for (const std::string word : {"SCREEN_SIZE", "SCREEN", "IMAGE", "TIME", "TICK", "UV"}) {
        if (!capitals.starts_with(word) || capitals.size() == word.size()) continue;
        const Places places = {{"word", word}, {"name", name}, {"lower_name", small}};
        return ParseMessage{
            fill("In a shader, a name can't start with `{word}`, and `{name}` does.", places),
            fill("`{word}` is one of the shader's own words, so `{name}` is read as `{word}` with something left over. "
                 "Call it something that doesn't start with `IMAGE`, `UV`, `SCREEN`, `TIME` or `TICK`, like "
                 "`my_{lower_name}`.",
                 places)};
    }
    return {};
}

/// The first line of code that the parser quotes, and where in it the error stands.
struct Place {
    std::string_view code;
    // Counts bytes, from 0 up to and including the size of `code`, so `substr(at)` is valid even
    // for an error at the end of the line.
    std::size_t at;
};
std::optional<Place> quoted_place(const std::vector<std::string_view>& lines) {
    std::optional<std::string_view> code;
    std::optional<std::uint64_t> column;
    for (const auto line : lines) {
        if (!code) code = quoted_code(line);
        if (const auto position = column ? std::nullopt : position_in(line))
            column = parse_number<std::uint64_t>(position->column);
    }
    if (!code || !column || *column == 0) return {};
    std::size_t at = 0;
    // Each turn passes one whole UTF-8 character, since bytes of the form 10xxxxxx belong to the
    // one before. In `é = 1`, column 3 becomes byte 3, as `é` takes two. The column just behind
    // the last character is accepted; one further gives nothing.
    for (std::uint64_t before = *column - 1; before > 0; --before) {  // the parser counts characters
        if (at == code->size()) return {};
        do ++at;
        while (at < code->size() && (static_cast<unsigned char>((*code)[at]) & 0xC0) == 0x80);
    }
    return Place{*code, at};
}

// An answer from here is final: `friendly_parse_message` returns it without looking at
// `parse_errors`.
std::optional<ParseMessage> shader_message(const Place& place, std::string_view expected) {
    if (expected.find("shader_default_value") != expected.npos && trim(place.code.substr(place.at)).starts_with('-'))
        return ParseMessage{"A shader setting's DEFAULT can't be negative.",
                            "Give it a DEFAULT of 0 or more and the negative value when you put the shader on, or turn "
                            "it round in the shader: `USE NUMBER drift DEFAULT 0.5`, then use `-drift`."};
    if (expected.find("shader_binop") != expected.npos) return reserved_shader_name(place.code, place.at);
    return {};
}

// Goes through the occurrences until one has no name character on either side: `THEN` is in `IF A
// THEN` but not in `IF ATHEN`.
bool has_word(std::string_view line, std::string_view word) {
    for (std::size_t at = line.find(word); at != line.npos; at = line.find(word, at + 1)) {
        const std::size_t end = at + word.size();
        if ((at == 0 || !in_name(line[at - 1])) && (end == line.size() || !in_name(line[end]))) return true;
    }
    return false;
}

/// The word by which `parse_errors` knows a mistake that the line itself shows. The grammar has no names for keywords,
/// brackets and quotes, so what it expected instead says little. Empty where that tells more.
std::string_view mistake_in(const Place& place, std::string_view expected) {
    const std::string line = capital_letters(trim(place.code));
    // A view into the local `line`, like `option` further down into `left`. Results must therefore
    // be literals and never these views, which die with the function.
    const std::string_view first = std::string_view(line).substr(0, line.find_first_of(" \t("));
    const std::string_view before = place.code.substr(0, place.at), rest = trim(place.code.substr(place.at));

    // Where the text is over, or a block can neither end nor begin, another one is still open. What no statement begins
    // with is tried as an assignment last.
    constexpr std::string_view bounds[] = {"END",  "NEXT", "WEND",     "LOOP",     "CASE",
                                           "ELSE", "SUB",  "FUNCTION", "BEHAVIOR", "PATTERN"};
    // True when the parser was left with its last try, an assignment, so the words before the
    // error fit no statement.
    const bool unknown = expected == "lvalue_postfix" || expected == "word_boundary or lvalue_postfix";
    if (line.empty()) return "END";
    // `ELSE` counts only when it is the whole line, which is why `line` is compared in its place;
    // `ELSE PRINT 1` goes on to the later tests.
    if ((unknown || trim(before).empty()) && std::ranges::count(bounds, first == "ELSE" ? line : first))
        return first == "NEXT" ? "NEXT" : "END";
    if ((first == "IF" || first == "ELSEIF") && !has_word(line, "THEN")) return "THEN";
    const std::string done = capital_letters(trim(before)), left = capital_letters(rest);
    // Has to come before the next test, because text that ends with `ELSE IF` also ends with `
    // IF`.
    if (done.ends_with("ELSE IF") || (done.ends_with("ELSE") && left.starts_with("IF "))) return "ELSEIF";
    if (unknown && first == "IF" && (done.ends_with(" GOTO") || done.ends_with(" IF") || done.ends_with(" FOR")))
        return "GOTO";
    if (first == "IF" && left.starts_with("ELSE") && expected.starts_with("word_boundary")) return "ELSE";
    constexpr std::string_view into_variables[] = {"ERASE", "INPUT", "PUSH", "QUEUE", "READ", "RESERVE", "SWAP"};
    if ((unknown || expected == "EOI") &&
        (std::ranges::count(into_variables, first) || line.starts_with("LINE INPUT"))) {
        // Skips the name at the error to see what follows. In `READ a$(2)` that is a bracket, so
        // an array element stands where a variable was wanted; a dot means a field.
        const auto behind =
            std::ranges::find_if_not(rest, [](char letter) { return in_name(letter) || letter == '$'; });
        if (behind != rest.end() && (*behind == '(' || *behind == '.')) return first == "SWAP" ? "SWAP" : "variable";
    }
    // A SUB's name, a name with something in brackets, or one with arguments behind it.
    if (unknown && (rest.empty() || in_name(rest[0]) || rest[0] == '"')) return "CALL";
    // At the start of a line the parser may list many rules with commas between them. Passed on as
    // it is, such a list could fit the row for a missing comma.
    const bool begins_line = trim(before).empty() && expected.find(',') != expected.npos;  // where no comma is missing
    if (unknown || expected == "program" || begins_line) return "statement";
    if (rest.starts_with('"') && rest.find('"', 1) == rest.npos) return "string_content";
    constexpr std::string_view in_brackets[] = {"ALPHA",  "ROTATE",    "SCALETO", "ORIGIN",
                                                "PARENT", "ELEVATION", "REGION",  "MAP"};
    const std::string_view option = std::string_view(left).substr(0, left.find(' '));
    // With the error at `ALPHA 0.5`, `option` is `ALPHA` and what follows has no bracket.
    // `ALPHA(0.5)` has no blank, so all of it becomes `option` and isn't in the list.
    if (first == "SET" && std::ranges::count(in_brackets, option) &&
        !trim(std::string_view(left).substr(option.size())).starts_with('('))
        return "ALPHA";
    const auto expects = [&](std::string_view rule) { return expected.find(rule) != expected.npos; };
    if (expects("event_target") || expected == "EOI or string") return "string";
    if (expected == "string" && std::ranges::count(before, '{') > std::ranges::count(before, '}')) return ":";
    if (expects("time_unit")) return "time_unit";
    if (expects("file_handle") && rest.starts_with('#')) return "file_handle";
    // The rules tested above may be listed together with EOI, so they go first. From here the
    // caller looks up `expected` itself.
    if (expects("EOI")) return {};
    if (expects("not_expr") || expects("primary")) return "expression";

    const bool unclosed = std::ranges::count(line, '(') > std::ranges::count(line, ')');
    if ((first == "DIM" || first == "REDIM") && !unclosed && !has_word(left.substr(0, left.find(',')), "AS"))
        return "AS";
    if (unclosed && expects("param_mode")) return ")";
    if (!expects("postfix_op")) return {};
    // An open bracket before the error is closed later or not at all. `LEFT$(a 2)` is balanced as
    // a line, so a comma is missing at the 2; `LEFT$(a, 2` isn't, so the bracket is.
    if (std::ranges::count(before, '(') > std::ranges::count(before, ')')) return unclosed ? ")" : ",";
    return rest.empty() || rest.starts_with('\'') ? "," : "EOI";  // behind a whole value
}

}  // namespace

ParseMessage friendly_parse_message(std::string_view error, LineOrigin open_block) {
    const auto lines = lines_of(error);
    constexpr std::string_view mark = "= expected ";
    const auto line = std::ranges::find_if(lines, [&](std::string_view line) { return trim(line).starts_with(mark); });
    const std::string_view expected = line == lines.end() ? "" : trim(*line).substr(mark.size());
    std::string_view mistake;
    if (const auto place = quoted_place(lines); place && !expected.empty()) {
        if (auto special = shader_message(*place, expected)) return *std::move(special);
        mistake = mistake_in(*place, expected);
    }
    Places places;
    // The result is used without a null check, which holds because the last row of `parse_errors`
    // has no conditions and fits whatever comes.
    const Rule* rule = choose(parse_errors, "", mistake.empty() ? expected : mistake, places);
    std::string message(rule->text);
    if ((mistake == "END" || mistake == "NEXT") && open_block.line)
        message.append(" It begins at `").append(open_block.file).append("` line ") +=
            std::to_string(open_block.line) + ".";
    return {std::move(message), std::string(rule->tip)};
}

std::string format_parse_error(std::string_view error, std::span<const LineOrigin> origins, LineOrigin open_block) {
    std::string place, details;
    for (const auto line : lines_of(error)) {
        details.append(line) += '\n';
        const auto position = position_in(line);
        if (!position) continue;
        // A later position replaces an earlier one even if its line can't be used, in which case
        // the report names no place.
        place.clear();
        const auto at = parse_number<std::uint64_t>(position->line);
        if (!at || *at == 0) continue;
        if (*at > origins.size())
            place = report_place({}, *at, position->column);
        else if (const LineOrigin& origin = origins[*at - 1]; origin.line != 0)
            place = report_place(origin.file, origin.line, position->column);
    }
    const auto [message, tip] = friendly_parse_message(error, open_block);
    return markdown_report(place, message, tip) + "\n<details>\n<summary>Details</summary>\n\n```\n" + details +
           "```\n\n</details>\n";
}

std::string import_error_text(std::string_view error) { return say(import_errors, "", error); }

}  // namespace vorex
