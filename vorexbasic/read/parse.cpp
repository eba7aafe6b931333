#include "vorexbasic/read/parse.h"

#include "vorexerror/ascii.h"
#include "vorexerror/trim.h"

namespace vorex::basic2 {
namespace {

/// An IF that opens a block has no THEN, which those who come from other BASICs write all the same.
bool ends_in_lone_then(std::string_view line, std::size_t failure) {
    const TokenizedLine read = LineTokenizer().read(line);
    const auto& tokens = read.tokens;
    if (!read.complete || tokens.size() < 2 || !tokens.back().is("then")) return false;
    const bool is_if = tokens[0].is("if") || (tokens[0].is("else") && tokens[1].is("if"));
    return is_if && line.data() + failure >= tokens.back().text.data();
}

/// A few characters from the place where the parser got stuck; the end of a line is shown as a sign.
std::string text_near(std::string_view rest) {
    if (rest.starts_with("\r\n")) return "␍␊";
    if (rest.starts_with('\n')) return "␊";
    rest = rest.substr(0, rest.find_first_of("\r\n"));
    std::size_t end = 0;
    for (int characters = 0; end < rest.size(); ++end)
        if ((rest[end] & 0xC0) != 0x80 && ++characters > 24) break;
    return std::string(trim(rest.substr(0, end)));
}

/// The line of the first bracket that nothing closes; `last` if there is none, or a closing one too many.
std::uint32_t line_left_open(std::string_view text, std::uint32_t last) {
    std::vector<std::pair<std::string_view, std::uint32_t>> open;  // what closes them, and their lines
    LineTokenizer tokenizer;
    std::uint32_t number = 0;
    for (const std::string_view line : split_lines(text)) {
        ++number;
        for (const LineToken& token : tokenizer.read(line).tokens) {
            if (token.opens()) open.emplace_back(token.is("(") ? ")" : token.is("[") ? "]" : "}", number);
            if (!token.closes()) continue;
            if (open.empty() || !token.is(open.back().first)) return last;
            open.pop_back();
        }
    }
    return open.empty() ? last : open.front().second;
}

[[noreturn]] void fail_syntax(const SyntaxError& error, std::string_view text, std::string_view written) {
    if (error.message == "call limit reached") check_nesting(deepest_nesting + 1, error.line);
    // After a forgotten bracket the parser reads on, and gets stuck in a later line with which nothing is wrong. A
    // forgotten quote stops it at once, and may hide a bracket.
    const std::string_view rest = text.substr(error.position);
    const bool at_quote = rest.starts_with('"') || rest.starts_with('`');
    const std::uint32_t number = at_quote ? error.line : std::min(error.line, line_left_open(text, error.line));
    const std::string_view line = split_lines(text)[number - 1];
    if (ends_in_lone_then(line, text.data() + error.position - line.data())) fail_at(number, "if-then-alone");

    const std::string near = number < error.line ? "" : text_near(rest);
    if (trim(line) != trim(split_lines(written)[number - 1]))
        fail_at(number, "rewritten-syntax", {{"found", trim(line)}, {"near", near}});
    if (near.empty()) fail_at(number, "syntax-at-end");
    fail_at(number, "syntax", {{"near", near}});
}

}  // namespace

ParsedSource::ParsedSource(SourceFile file, const RewriteRules& rules) : source(std::move(file)) {
    in_file(source.path, [&] {
        std::optional<std::string> other = rules.apply(source.text);
        if (other) std::swap(*other, source.text);
        parsed = basic2_grammar().parse(rule::program, source.text);
        if (!parsed) fail_syntax(parsed.error(), source.text, other ? *other : source.text);
    });
    statements = children_of(parsed.pair());
    statements.pop_back();  // the end of the text
    const std::string& text = source.text;
    for (std::size_t at = text.find('\n'); at != text.npos; at = text.find('\n', at + 1))
        line_ends.push_back(static_cast<std::uint32_t>(at));
}

std::uint32_t ParsedSource::line_of(Pair pair) const {
    return static_cast<std::uint32_t>(std::lower_bound(line_ends.begin(), line_ends.end(), pair.begin()) -
                                      line_ends.begin() + 1);
}

std::vector<Pair> children_of(Pair pair) {
    std::vector<Pair> children;
    if (pair)
        for (const Pair child : pair.children()) children.push_back(child);
    return children;
}

std::vector<Pair> children_of(Pair pair, RuleNumber rule) {
    std::vector<Pair> children = children_of(pair);
    std::erase_if(children, [rule](Pair child) { return child.rule() != rule; });
    return children;
}

std::string joined_words(Pair pair, std::string_view between) {
    std::string text;
    for (const Pair word : pair.children()) text.append(text.empty() ? "" : between).append(word.text());
    return small_letters(text);
}

}  // namespace vorex::basic2
