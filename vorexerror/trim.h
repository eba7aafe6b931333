// Texts that people typed, without the white space around them.
#pragma once
#include <string_view>

namespace vorex {

/// Takes off white space of every script at both ends.
constexpr std::string_view trim(std::string_view text) {
    constexpr std::string_view white[] = {" ",      "\t",     "\n",     "\v",     "\f",     "\r",     "\u0085",
                                          "\u00a0", "\u1680", "\u2000", "\u2001", "\u2002", "\u2003", "\u2004",
                                          "\u2005", "\u2006", "\u2007", "\u2008", "\u2009", "\u200a", "\u2028",
                                          "\u2029", "\u202f", "\u205f", "\u3000"};
    for (bool changed = true; changed;) {
        changed = false;
        for (const auto space : white) {
            if (text.starts_with(space)) text.remove_prefix(space.size()), changed = true;
            if (text.ends_with(space)) text.remove_suffix(space.size()), changed = true;
        }
    }
    return text;
}

}  // namespace vorex
