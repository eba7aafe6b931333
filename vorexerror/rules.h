// Tables of texts that are chosen by the words of a message.
#pragma once
#include <array>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace vorex {

/// Every text needs one of its words, which a bar separates: {"shader", "compile|compilation"}.
using Words = std::array<std::string_view, 3>;

/// A row fits when all that it says holds; a row that says nothing always does.
struct Rule {
    std::string_view is = {};         // the whole message
    std::string_view match = {};      // the whole message, with named places that each take as little as they can
    std::string_view starts = {};     // one of these begins the message
    Words has = {}, lacks = {};       // in the message
    Words has_small = {};             // in the message in small letters
    std::string_view statement = {};  // its name in any letter case
    Words about = {};                 // in the statement's name in small letters
    std::string_view trim = {};       // a place that loses white space at both ends
    std::string_view open = {};       // a place that takes all the rest when the text that should end it is missing
    std::string_view text = {};       // the result, with the same places
    std::string_view unnamed = {};    // the result when the message holds no name in quotes
    std::string_view tip = {};        // a second result
};

using Places = std::vector<std::pair<std::string_view, std::string>>;

/// The first rule that fits, or null; `places` gets what it found in the message.
const Rule* choose(std::span<const Rule> rules, std::string_view statement, std::string_view message, Places& places);
/// Puts each place's text where {its name} stands.
std::string fill(std::string_view text, const Places& places);
/// The result of the first rule that fits. Besides the rule's own places there are {message}, {statement}, {STATEMENT}
/// in capitals, {last} for what follows the message's last colon, and {name} for the first text in quotes.
std::string say(std::span<const Rule> rules, std::string_view statement, std::string_view message);

/// The text between the first two of these quotes.
std::optional<std::string_view> between(std::string_view text, char quote);

extern const std::span<const Rule> rewording, default_tips, resource_tips, python_program_tips, python_engine_tips,
    parse_errors, import_errors;

}  // namespace vorex
