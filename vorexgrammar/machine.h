// Runs compiled grammars over a text.
#pragma once
#include <string_view>
#include <vector>

#include "vorexgrammar/code.h"

namespace vorex::grammar {

struct Match {
    enum Result { matched, missed, too_deep } result = missed;
    Pair::Token* tokens = nullptr;  // from malloc, for the caller to free; only of a match, and with `Purpose::pairs`

    // Where things went furthest, and with `Purpose::attempts` the rules that were tried there, in no order.
    std::uint32_t place = 0;
    std::vector<RuleNumber> expected, unexpected;
};

Match find_pairs(const Code& code, RuleNumber start, std::string_view text);
Match find_attempts(const Code& code, RuleNumber start, std::string_view text);

}  // namespace vorex::grammar
