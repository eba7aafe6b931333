/*
 * Reads a grammar file, compiles it into two programs and parses texts with them. The first
 * program builds the tree; the second runs only after a miss, to find out which rules were
 * expected or unexpected at the place of the error. A failed parse may be repeated with more words
 * allowed as keywords, and the failure that got furthest is the one reported. Its place is turned
 * into a line and column by a counter that moves from the last place asked for, and the error text
 * is put together from these.
 */
#include "vorexgrammar/grammar.h"

#include <algorithm>
#include <cstdlib>
#include <limits>
#include <optional>
#include <span>
#include <stdexcept>

#include "vorexgrammar/machine.h"

extern const std::string_view classic_grammar_file, basic2_grammar_file;

namespace vorex {

namespace {

// Each costs another parse.
constexpr std::size_t MOST_KEYWORDS = 32;

// One; one or another; one, another, or a third.
std::string listed(const Grammar& grammar, std::span<const RuleNumber> rules) {
    std::string list;
    for (std::size_t i = 0; i < rules.size(); ++i) {
        bool last = i + 1 == rules.size();
        if (i > 0) list += rules.size() == 2 ? " or " : last ? ", or " : ", ";
        list += grammar.rule_name(rules[i]);
    }
    return list;
}

// With both lists filled it gives, say, "unexpected a; expected b or c".
std::string message_of(const Grammar& grammar, const SyntaxError& error) {
    if (error.unexpected.empty() && error.expected.empty()) return "unknown parsing error";
    std::string message;
    if (!error.unexpected.empty()) message = "unexpected " + listed(grammar, error.unexpected);
    if (!error.unexpected.empty() && !error.expected.empty()) message += "; ";
    if (!error.expected.empty()) message += "expected " + listed(grammar, error.expected);
    return message;
}

// Other parts of the product read this text again, so its layout is fixed.
std::string text_of(const SyntaxError& error, std::string_view text) {
    std::string_view before = text.substr(0, error.position);
    std::size_t begin = before.rfind('\n') + 1;
    // The last line may lack a line feed; find then gives npos, which min cuts to the end of the
    // text.
    std::string_view line = text.substr(begin, std::min(text.find('\n', begin), text.size()) - begin);
    if (line.ends_with('\r')) line.remove_suffix(1);
    std::string mark;
    for (char c : before.substr(begin)) {
        // Bytes of the form 10xxxxxx continue a UTF-8 character and get no blank of their own.
        // Tabs are kept, so that the mark stands under its character at any tab width.
        if ((c & 0xc0) != 0x80) mark += c == '\t' ? '\t' : ' ';
    }
    std::string number = std::to_string(error.line);
    std::string margin(number.size(), ' ');
    return margin + "--> " + number + ":" + std::to_string(error.column) + "\n" +  //
           margin + " |\n" +                                                       //
           number + " | " + std::string(line) + "\n" +                             //
           margin + " | " + mark + "^---\n" +                                      //
           margin + " |\n" +                                                       //
           margin + " = " + error.message;
}

// unique removes only neighbours, so sorting has to come first.
void order(std::vector<RuleNumber>& rules) {
    std::ranges::sort(rules);
    rules.erase(std::ranges::unique(rules).begin(), rules.end());
}

}  // namespace

// The tokens are released with free, so they must come from malloc or its kin and not from new.
void ParsedText::FreeTokens::operator()(Pair::Token* tokens) const { std::free(tokens); }

Grammar::Grammar(std::string_view file) : notation(std::make_unique<grammar::Notation>(grammar::read_notation(file))) {
    grammar::Survey known(*notation);
    pairs = std::make_unique<grammar::Code>(grammar::compile(known, grammar::Purpose::pairs));
    attempts = std::make_unique<grammar::Code>(grammar::compile(known, grammar::Purpose::attempts));
}

// Defined here, since the header only declares Notation and Code and unique_ptr needs the whole
// types to destroy them.
Grammar::Grammar(Grammar&&) noexcept = default;
Grammar::~Grammar() = default;

std::size_t Grammar::rule_count() const { return notation->rules.size(); }
std::string_view Grammar::rule_name(RuleNumber rule) const {
    // at() throws for a number out of range, also for the -1 of find_rule, which becomes a huge
    // index.
    return notation->rules.at(static_cast<std::size_t>(rule)).name;
}
RuleNumber Grammar::find_rule(std::string_view name) const { return static_cast<RuleNumber>(notation->find(name)); }
const std::vector<Grammar::Label>& Grammar::labels() const { return notation->labels; }

ParsedText Grammar::parse(RuleNumber start, std::string_view text, const IsName& is_name) const {
    // The limit is 268435455 bytes, a sixteenth of what 32 bits can count.
    if (text.size() > std::numeric_limits<std::uint32_t>::max() / 16) throw std::length_error("the text is too long");
    ParsedText parsed;
    // The text isn't copied, so the caller has to keep it as long as the pairs are used.
    parsed.source = text.data();
    grammar::Words words{is_name, {}};
    std::optional<grammar::Match> best;
    for (;;) {
        grammar::Match match = grammar::find_pairs(*pairs, start, text, words);
        if (match.result == grammar::Match::matched) {
            // From here on the result owns the tokens.
            parsed.tokens.reset(match.tokens);
            return parsed;
        }
        // Only a plain miss is run again for its rules; a match that went too deep is kept as it
        // is.
        if (match.result == grammar::Match::missed) match = grammar::find_attempts(*attempts, start, text, words);
        // Where no name may stand, the last name was a keyword: STEP2, though there is a variable step2.
        if (best && match.place <= best->place) break;
        best = std::move(match);
        // With 32 keywords at most, there are no more than 33 rounds.
        if (!best->last_name || words.keywords.size() == MOST_KEYWORDS) break;
        words.keywords.push_back(*best->last_name);
    }
    // Always filled: the first failing round can't leave the loop before it is stored.
    grammar::Match& match = *best;

    parsed.failure = std::make_unique<SyntaxError>();
    SyntaxError& error = *parsed.failure;
    error.position = match.place;
    auto [line, column] = LineCounter(text).find(match.place);
    error.line = line;
    error.column = column;
    if (match.result == grammar::Match::too_deep) {
        error.message = "call limit reached";
    } else {
        error.expected = std::move(match.expected);
        error.unexpected = std::move(match.unexpected);
        order(error.expected);
        order(error.unexpected);
        error.message = message_of(*this, error);
    }
    // Comes last, as it reads the line, column and message set above.
    error.text = text_of(error, text);
    return parsed;
}

std::uint32_t LineCounter::line(std::uint32_t offset) { return find(offset).line; }

LineCounter::Position LineCounter::find(std::uint32_t offset) {
    const auto characters = [](std::string_view part) {
        return static_cast<std::uint32_t>(std::ranges::count_if(part, [](char c) { return (c & 0xc0) != 0x80; }));
    };
    const std::uint32_t from = std::min(offset, last_offset);
    const auto between = text.substr(from, std::max(offset, last_offset) - from);
    const auto lines = static_cast<std::uint32_t>(std::ranges::count(between, '\n'));
    const bool forwards = offset >= last_offset;
    last.line = forwards ? last.line + lines : last.line - lines;
    if (lines == 0) {
        last.column = forwards ? last.column + characters(between) : last.column - characters(between);
    } else {
        // Once a line feed has been crossed the old column is of no use, so it is counted anew
        // from the start of the line.
        const auto before = text.substr(0, offset);
        last.column = characters(before.substr(before.rfind('\n') + 1)) + 1;  // in the first line: npos + 1 is 0
    }
    // Moves by the length really found, so an offset past the end is remembered as the end and the
    // next substr stays in range.
    last_offset = from + (forwards ? static_cast<std::uint32_t>(between.size()) : 0);
    return last;
}

const Grammar& classic_grammar() {
    // A local static is built by the first call, and other threads wait for it. If the constructor
    // throws, the next call tries again.
    static const Grammar grammar(classic_grammar_file);
    return grammar;
}

const Grammar& basic2_grammar() {
    static const Grammar grammar(basic2_grammar_file);
    return grammar;
}

}  // namespace vorex
