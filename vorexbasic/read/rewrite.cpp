/*
 * Reads REWRITE rules and applies them to source text line by line. A rule's shape is a list of
 * literal tokens and numbered captures, and its form is literal text with places for those
 * captures. The first rule in the list that fits a whole line replaces it, and the result is tried
 * again from the first rule until none fits. In a one-line IF the statements after THEN and ELSE
 * are then settled on their own. Line counts never change, so line numbers in errors keep their
 * meaning.
 */
#include "vorexbasic/read/rewrite.h"

#include <fmt/format.h>

#include <algorithm>

#include "vorexbasic/read/source_file.h"
#include "vorexerror/ascii.h"

namespace vorex::basic2 {
namespace {

using Tokens = std::span<const LineToken>;
constexpr int most_passes = 64;

void check_length(std::size_t length, std::size_t limit, std::uint32_t line) {
    if (length > limit) fail_at(line, "rewrite-too-long", {{"limit", limit}});
}

/// A call of something named rewrite, a member of it or an assignment to it is an ordinary line.
bool declares_rule(const TokenizedLine& line) {
    const auto& tokens = line.tokens;
    if (!line.complete || tokens.empty() || !tokens[0].is("rewrite")) return false;
    // A lone REWRITE counts as a rule so that `read_rule` can report its missing shape; so does
    // `rewrite => ...`, while `rewrite = 5` stays an assignment.
    if (tokens.size() == 1) return true;
    if (tokens[1].is("=")) return tokens.size() > 2 && tokens[2].is(">");
    return !tokens[1].is("(") && !tokens[1].is(".");
}

/// Answers the names of the captures.
std::vector<std::string> read_shape(Tokens tokens, RewriteRule& rule, std::uint32_t line) {
    std::vector<std::string> names;
    for (std::size_t at = 0; at < tokens.size(); ++at) {
        const LineToken& token = tokens[at];
        if (!token.is("{")) {
            // Quoted text keeps its case, because it is later compared exactly.
            rule.shape.push_back(
                {token.kind == LineToken::quoted ? std::string(token.text) : small_letters(token.text)});
            continue;
        }
        if (at + 2 >= tokens.size() || tokens[at + 1].kind != LineToken::word || !tokens[at + 2].is("}"))
            fail_at(line, "rewrite-shape");
        const std::string name = small_letters(tokens[at + 1].text);
        if (std::ranges::count(names, name) > 0) fail_at(line, "rewrite-name-twice", {{"name", name}});
        check_nesting(names.size() + 1, line);  // matching goes one call deeper for each
        rule.shape.push_back({.capture = names.size()});
        names.push_back(name);
        at += 2;
    }
    // `apply` passes over lines that do not begin with a word, so a shape has to begin with one.
    if (tokens[0].kind != LineToken::word) fail_at(line, "rewrite-needs-word");
    return names;
}

// Searches the raw text, not tokens, so a capture inside a quoted text is filled as well. With the
// names `what` and `who`, `give {who} {what}` becomes `give `, capture 1, a blank, capture 0 and
// an empty end.
std::vector<RewriteRule::Piece> read_form(std::string_view form, const std::vector<std::string>& names,
                                          std::uint32_t line) {
    constexpr std::string_view name_letters = "abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789_";
    std::vector<RewriteRule::Piece> pieces;
    std::size_t taken = 0;
    for (std::size_t open = form.find('{'); open != form.npos; open = form.find('{', open + 1)) {
        const std::size_t close = form.find_first_not_of(name_letters, open + 1);
        // Braces that do not enclose just a name, such as `{}` or `{ who }`, stay as ordinary
        // text.
        if (close == form.npos || close == open + 1 || form[close] != '}') continue;
        const std::string name(form.substr(open + 1, close - open - 1));
        const auto found = std::ranges::find(names, small_letters(name));
        if (found == names.end()) fail_at(line, "rewrite-unknown-name", {{"name", name}});
        pieces.push_back({std::string(form.substr(taken, open - taken))});
        pieces.push_back({.capture = found - names.begin()});
        taken = close + 1;
    }
    pieces.push_back({std::string(form.substr(taken))});
    return pieces;
}

RewriteRule read_rule(Tokens tokens, std::uint32_t line) {
    // The tokenizer gives `=` and `>` separately, so an arrow is the first such pair without a
    // blank between them.
    const auto arrow = std::ranges::adjacent_find(tokens, [](const LineToken& one, const LineToken& next) {
        return one.is("=") && next.is(">") && one.touches(next);
    });
    if (arrow == tokens.end() || arrow == tokens.begin() + 1 || arrow + 2 == tokens.end())
        fail_at(line, "rewrite-shape");
    const Tokens shape(tokens.begin() + 1, arrow);
    RewriteRule rule{std::string(text_of(shape))};
    const auto names = read_shape(shape, rule, line);
    rule.form = read_form(text_of({arrow + 2, tokens.end()}), names, line);
    rule.captures = names.size();
    return rule;
}

/// Fits one line to one rule's shape. Each capture takes as few tokens as it can.
class Match {
public:
    Match(const RewriteRule& rule, Tokens tokens) : rule(rule), tokens(tokens) {}

    // Compares literal tokens in a loop and hands over to `capture_fits` at a capture, which calls
    // back for the rest. With `give {what} to {who}` and `give the key to bob`, `what` first tries
    // `the`, fails at `key`, then takes `the key`, and `who` takes `bob`.
    bool fits(std::size_t piece = 0, std::size_t at = 0) {
        for (; piece < rule.shape.size(); ++piece, ++at) {
            if (rule.shape[piece].capture) return capture_fits(piece, at);
            if (at == tokens.size()) return false;
            const std::string& wanted = rule.shape[piece].text;
            // The plain comparison is what lets quoted tokens match, since `is` refuses them.
            if (tokens[at].text != wanted && !tokens[at].is(wanted)) return false;
        }
        // Tokens left over mean that the shape fits only the start of the line.
        return at == tokens.size();
    }

    // Only meaningful after `fits` has answered true. The captures are views into the matched
    // line, which must still exist. The length is checked after each piece because a form may
    // repeat a long capture many times.
    std::string filled_form(std::uint32_t line) const {
        std::string text;
        for (const auto& piece : rule.form) {
            text += piece.capture ? captured[*piece.capture] : piece.text;
            check_length(text.size(), longest_rewritten_line, line);
        }
        return text;
    }

private:
    /// No capture covers `!!` or `##`.
    bool marker_at(std::size_t at) const {
        if (at + 1 == tokens.size() || tokens[at].text != tokens[at + 1].text) return false;
        return tokens[at].is("#") || (tokens[at].is("!") && tokens[at].touches(tokens[at + 1]));
    }

    bool capture_fits(std::size_t piece, std::size_t begin) {
        const std::size_t capture = *rule.shape[piece].capture;
        captured.resize(rule.captures);
        tried.resize(rule.captures * tokens.size());
        std::size_t brackets = 0;
        for (std::size_t last = begin; last < tokens.size() && !marker_at(last); ++last) {
            if (tokens[last].opens()) ++brackets;
            // A closing bracket that the capture did not open belongs to something around it, so
            // the capture cannot reach past it.
            if (tokens[last].closes() && brackets-- == 0) return false;
            // A capture never ends inside a bracket: for `draw {what} at {place}`, the line `draw
            // (a at b) at c` gives `(a at b)` and `c`.
            if (brackets > 0) continue;
            // An end that failed once fails again, and so did all after it: each is tried only once.
            auto was_tried = tried[capture * tokens.size() + last];
            if (was_tried) return false;
            // `was_tried` is a reference into the bit vector, so this marks the entry itself.
            was_tried = true;
            captured[capture] = text_of(tokens.subspan(begin, last + 1 - begin));
            if (fits(piece + 1, last + 1)) return true;
        }
        return false;
    }

    const RewriteRule& rule;
    const Tokens tokens;
    std::vector<std::string_view> captured;
    std::vector<bool> tried;
};

/// The statements of a one-line IF: what follows each THEN and ELSE, but for a further IF.
std::vector<Tokens> branches_of(Tokens tokens) {
    std::vector<std::size_t> keywords;
    std::size_t brackets = 0;
    for (std::size_t at = 0; at < tokens.size(); ++at) {
        if (tokens[at].opens()) ++brackets;
        if (tokens[at].closes() && brackets > 0) --brackets;
        if (brackets == 0 && (tokens[at].is("then") || tokens[at].is("else"))) keywords.push_back(at);
    }
    keywords.push_back(tokens.size());

    std::vector<Tokens> branches;
    for (std::size_t next = 1; next < keywords.size(); ++next) {
        const Tokens branch(tokens.begin() + keywords[next - 1] + 1, tokens.begin() + keywords[next]);
        if (!branch.empty() && !branch[0].is("if")) branches.push_back(branch);
    }
    return branches;
}

}  // namespace

std::size_t RewriteRules::read(std::string_view text) {
    if (!mentions(text, "rewrite")) return 0;
    LineTokenizer tokenizer;
    std::size_t count = 0;
    std::uint32_t number = 0;
    for (const std::string_view written : split_lines(text)) {
        ++number;
        const TokenizedLine line = tokenizer.read(written);
        if (!declares_rule(line)) continue;
        RewriteRule rule = read_rule(line.tokens, number);
        // Captures compare by number, not by name, so `give {what}` and `give {item}` are the same
        // shape. Replacing in place keeps the earlier rule's position, and with it its precedence.
        const auto earlier = std::ranges::find(rules, rule.shape, &RewriteRule::shape);
        (earlier == rules.end() ? rules.emplace_back() : *earlier) = std::move(rule);
        ++count;
    }
    return count;
}

std::string RewriteRules::settle(std::string_view code, std::uint32_t line) const {
    std::string text(code);
    for (int pass = 1;; ++pass) {
        const auto tokens = tokens_of(text);
        std::optional<std::string> rewritten;
        for (const RewriteRule& rule : rules) {
            Match match(rule, tokens);
            if (!match.fits()) continue;
            // Reached only if a rule still fits after 63 rewrites. A rule whose result fits its
            // own shape ends here.
            if (pass == most_passes) fail_at(line, "rewrite-never-settles", {{"form", rule.shape_text}});
            rewritten = match.filled_form(line);
            break;
        }
        if (!rewritten) return text;
        // The tokens and captures point into the old text, so it may be replaced only once the
        // form is filled.
        text = std::move(*rewritten);
    }
}

std::string RewriteRules::rewrite_line(std::string_view code, std::uint32_t line) const {
    const std::string settled = settle(code, line);
    const auto tokens = tokens_of(settled);
    if (tokens.empty() || !tokens[0].is("if")) return settled;

    std::string text;
    // The start of what is not yet copied; text between the branches is carried over unchanged.
    const char* taken = settled.data();
    for (const Tokens branch : branches_of(tokens)) {
        const std::string_view written = text_of(branch);
        const std::string rewritten = settle(written, line);
        if (rewritten == written) continue;
        // The blank keeps a new last word apart from an ELSE that touched the old text, as in `say
        // "x"else`.
        text.append(taken, written.data()).append(rewritten).append(" ");
        check_length(text.size(), longest_rewritten_line, line);
        taken = written.data() + written.size();
    }
    return text.append(taken, settled.data() + settled.size());
}

std::optional<std::string> RewriteRules::apply(std::string_view text) const {
    if (rules.empty()) return {};
    std::vector<std::string> lines;
    LineTokenizer tokenizer;
    std::size_t doc_lines = 0, grown = 0;
    for (const std::string_view written : split_lines(text)) {
        const TokenizedLine line = tokenizer.read(written);
        std::string& result = lines.emplace_back(written);
        const auto number = static_cast<std::uint32_t>(lines.size());
        if (declares_rule(line)) {
            // Empties the rule and the doc comment lines directly above it, but keeps them as
            // lines: two doc lines and a rule leave three empty ones.
            std::fill(lines.end() - doc_lines - 1, lines.end(), "");
        } else if (line.complete && !line.tokens.empty() && line.tokens[0].kind == LineToken::word) {
            const std::string_view code = text_of(line.tokens);
            // Only the code is replaced, so indentation, a trailing comment and a carriage return
            // survive.
            result.replace(code.data() - written.data(), code.size(), rewrite_line(code, number));
            // Adds up growth alone: a line going from 10 to 25 characters adds 15, and one that
            // shrinks gives nothing back.
            grown += result.size() - std::min(result.size(), written.size());
            check_length(grown, longest_rewritten_file, number);
        }
        doc_lines = line.doc_comment ? doc_lines + 1 : 0;
    }
    return fmt::to_string(fmt::join(lines, "\n"));
}

}  // namespace vorex::basic2
