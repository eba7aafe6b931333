// Runs compiled grammars over a text.
#pragma once
#include <optional>
#include <string_view>
#include <vector>

#include "vorexgrammar/code.h"

namespace vorex::grammar {

/// The words that are names, as one parse takes them.
struct Words {
    const IsName& is_name;
    std::vector<std::uint32_t> keywords;  // places where a keyword is meant all the same
};

struct Match {
    enum Result { matched, missed, too_deep } result = missed;
    Pair::Token* tokens = nullptr;  // from malloc, for the caller to free; only of a match, and with `Purpose::pairs`

    // Where things went furthest, and with `Purpose::attempts` the rules that were tried there, in no order.
    std::uint32_t place = 0;
    std::vector<RuleNumber> expected, unexpected;

    std::optional<std::uint32_t> last_name;  // the last place where a name wasn't read as a keyword
};

Match find_pairs(const Code& code, RuleNumber start, std::string_view text, const Words& words);
Match find_attempts(const Code& code, RuleNumber start, std::string_view text, const Words& words);

}  // namespace vorex::grammar
