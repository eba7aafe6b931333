/*
 * Chooses a text from a table of rules and fills in words taken from the message. `choose` walks
 * the rows in order and lets `fits` test each one; `match` also cuts the named places out of the
 * message. `say` adds the general places to those and has `fill` put them into the text. Since the
 * first fitting row wins, the order of a table is part of its meaning.
 */
#include "vorexerror/rules.h"

#include <algorithm>

#include "vorexerror/ascii.h"
#include "vorexerror/trim.h"

namespace vorex {

namespace {

/// Whether `test` holds for one of the words between the bars.
template <class Test>
bool any_word(std::string_view words, Test test) {
    while (true) {
        const auto bar = words.find('|');
        if (test(words.substr(0, bar))) return true;
        if (bar == words.npos) return false;
        words.remove_prefix(bar + 1);
    }
}

bool contains(std::string_view text, const Words& all) {
    return std::ranges::all_of(all, [&](std::string_view words) {
        return words.empty() || any_word(words, [&](std::string_view word) { return text.find(word) != text.npos; });
    });
}

// The pattern needs at least one place; a fixed message belongs in `is`. With
// `'{name}':{details}`, the message `'foo': two` gives `foo` up to the first `':`, and then ` two`
// as the rest.
bool match(const Rule& rule, std::string_view message, Places& places) {
    std::string_view pattern = rule.match;
    const auto opening = pattern.find('{');
    if (!message.starts_with(pattern.substr(0, opening))) return false;
    message.remove_prefix(opening);
    pattern.remove_prefix(opening);
    while (!pattern.empty()) {
        const auto closing = pattern.find('}');
        const auto name = pattern.substr(1, closing - 1);
        pattern.remove_prefix(closing + 1);
        const auto after = pattern.substr(0, pattern.find('{'));  // the text that ends this place
        pattern.remove_prefix(after.size());

        std::size_t end = message.size();
        // The last place must reach to the end, so its closing text is compared with the message's
        // end and not searched for.
        if (pattern.empty()) {
            if (!message.ends_with(after)) return false;
            end -= after.size();
        } else if (end = message.find(after); end == message.npos) {
            if (name != rule.open) return false;
            end = message.size();
        }
        const auto found = message.substr(0, end);
        places.emplace_back(name, name == rule.trim ? trim(found) : found);
        message.remove_prefix(std::min(end + after.size(), message.size()));
    }
    return true;
}

bool fits(const Rule& rule, std::string_view statement, std::string_view message, Places& places) {
    return (rule.is.empty() || message == rule.is) && contains(message, rule.has) &&
           (rule.lacks[0].empty() || !contains(message, rule.lacks)) &&
           (rule.starts.empty() || any_word(rule.starts, [&](auto word) { return message.starts_with(word); })) &&
           (rule.has_small[0].empty() || contains(small_letters(message), rule.has_small)) &&
           (rule.statement.empty() || capital_letters(statement) == rule.statement) &&
           (rule.about[0].empty() || contains(small_letters(statement), rule.about)) &&
           (rule.match.empty() || match(rule, message, places));
}

}  // namespace

std::optional<std::string_view> between(std::string_view text, char quote) {
    const auto first = text.find(quote);
    if (first == text.npos) return {};
    const auto last = text.find(quote, first + 1);
    if (last == text.npos) return {};
    return text.substr(first + 1, last - first - 1);
}

const Rule* choose(std::span<const Rule> rules, std::string_view statement, std::string_view message, Places& places) {
    for (const Rule& rule : rules) {
        // A rule that fails midway may have left places behind, which must not mix with those of
        // the next.
        places.clear();
        if (fits(rule, statement, message, places)) return &rule;
    }
    return nullptr;
}

std::string fill(std::string_view text, const Places& places) {
    std::string out;
    while (true) {
        const auto opening = text.find('{');
        out += text.substr(0, opening);
        if (opening == text.npos) return out;
        const auto closing = text.find('}', opening);
        // The first place of that name wins, and an unknown name leaves nothing. Inserted text
        // isn't searched for places again. Each `{` needs its `}` behind it, as the loop goes on
        // from there.
        const auto place =
            std::ranges::find(places, text.substr(opening + 1, closing - opening - 1), &Places::value_type::first);
        if (place != places.end()) out += place->second;
        text.remove_prefix(closing + 1);
    }
}

std::string say(std::span<const Rule> rules, std::string_view statement, std::string_view message) {
    Places places;
    const Rule* rule = choose(rules, statement, message, places);
    if (!rule) return std::string(message);
    const auto colon = message.rfind(": ");
    // These come behind the rule's own places, so a `{name}` found by the pattern goes before one
    // found in quotes.
    places.emplace_back("message", message);
    places.emplace_back("statement", statement);
    places.emplace_back("STATEMENT", capital_letters(statement));
    places.emplace_back("last", colon == message.npos ? message : message.substr(colon + 2));
    auto name = between(message, '\'');
    if (!name) name = between(message, '"');
    if (name) places.emplace_back("name", *name);
    return fill(name || rule->unnamed.empty() ? rule->text : rule->unnamed, places);
}

}  // namespace vorex
