#include <algorithm>
#include <charconv>

#include "vorexerror/ascii.h"
#include "vorexerror/markdown.h"
#include "vorexerror/report.h"
#include "vorexerror/rules.h"
#include "vorexerror/text_lines.h"
#include "vorexerror/trim.h"

namespace vorex {

namespace {

std::optional<std::uint64_t> number(std::string_view text) {
    if (text.starts_with('+')) text.remove_prefix(1);
    std::uint64_t value = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
    if (error != std::errc() || end != text.data() + text.size()) return {};
    return value;
}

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
    if (count.empty() || count.find_first_not_of("0123456789") != count.npos) return {};
    line.remove_prefix(bar + 1);
    return line.substr(line.starts_with(' '));
}

bool in_name(char letter) {
    return (letter >= '0' && letter <= '9') || ((letter | 32) >= 'a' && (letter | 32) <= 'z') || letter == '_';
}

/// A name like imageScale is read as the shader's own word IMAGE with something left over.
std::optional<ParseMessage> reserved_shader_name(std::string_view code, std::size_t at) {
    if (at >= code.size() || !in_name(code[at])) return {};
    std::size_t first = at, last = at;
    while (first > 0 && in_name(code[first - 1])) --first;
    while (last < code.size() && in_name(code[last])) ++last;
    if (first == at) return {};
    const std::string name(code.substr(first, last - first));
    const std::string small = small_letters(name), capitals = capital_letters(name);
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

/// What only the code at the error's place can tell.
std::optional<ParseMessage> shader_message(const std::vector<std::string_view>& lines, std::string_view expected) {
    std::optional<std::string_view> code;
    std::optional<std::uint64_t> column;
    for (const auto line : lines) {
        if (!code) code = quoted_code(line);
        if (const auto position = column ? std::nullopt : position_in(line)) column = number(position->column);
    }
    if (!code || !column || *column == 0 || *column - 1 > code->size()) return {};
    const std::size_t at = *column - 1;
    if (expected.find("shader_default_value") != expected.npos && trim(code->substr(at)).starts_with('-'))
        return ParseMessage{"A shader setting's DEFAULT can't be negative.",
                            "Give it a DEFAULT of 0 or more and the negative value when you put the shader on, or turn "
                            "it round in the shader: `USE NUMBER drift DEFAULT 0.5`, then use `-drift`."};
    if (expected.find("shader_binop") != expected.npos) return reserved_shader_name(*code, at);
    return {};
}

}  // namespace

ParseMessage friendly_parse_message(std::string_view error) {
    const auto lines = lines_of(error);
    constexpr std::string_view mark = "= expected ";
    const auto line = std::ranges::find_if(lines, [&](std::string_view line) { return trim(line).starts_with(mark); });
    const auto expected = line == lines.end() ? "" : trim(*line).substr(mark.size());
    if (auto special = shader_message(lines, expected)) return *std::move(special);
    Places places;
    const Rule* rule = choose(parse_errors, "", expected, places);
    return {std::string(rule->text), std::string(rule->tip)};
}

std::string format_parse_error(std::string_view error, std::span<const LineOrigin> origins) {
    std::string place, details;
    for (const auto line : lines_of(error)) {
        details.append(line) += '\n';
        const auto position = position_in(line);
        if (!position) continue;
        place.clear();
        const auto at = number(position->line);
        if (!at || *at == 0) continue;
        if (*at > origins.size())
            place = report_place({}, *at, position->column);
        else if (const LineOrigin& origin = origins[*at - 1]; origin.line != 0)
            place = report_place(origin.file, origin.line, position->column);
    }
    const auto [message, tip] = friendly_parse_message(error);
    return markdown_report(place, message, tip) + "\n<details>\n<summary>Details</summary>\n\n```\n" + details +
           "```\n\n</details>\n";
}

std::string import_error_text(std::string_view error) { return say(import_errors, "", error); }

}  // namespace vorex
