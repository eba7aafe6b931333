// Texts that people typed, without the white space around them.
#pragma once
#include <string_view>

namespace vorex {

/// Takes off white space of every script at both ends.
constexpr std::string_view trim(std::string_view text) {
    constexpr std::string_view beyond_ascii[] = {"\u0085", "\u00a0", "\u1680", "\u2000", "\u2001", "\u2002", "\u2003",
                                                 "\u2004", "\u2005", "\u2006", "\u2007", "\u2008", "\u2009", "\u200a",
                                                 "\u2028", "\u2029", "\u202f", "\u205f", "\u3000"};
    // The bytes of the white space that stands there. A text may be nothing else, and very long.
    const auto at_edge = [&](char edge, auto has) -> std::size_t {
        if (static_cast<unsigned char>(edge) < 0x80) return edge == ' ' || (edge >= '\t' && edge <= '\r');
        for (const auto space : beyond_ascii)
            if (has(space)) return space.size();
        return 0;
    };
    const auto starts = [&](std::string_view space) { return text.starts_with(space); };
    const auto ends = [&](std::string_view space) { return text.ends_with(space); };
    std::size_t size = 0;
    while (!text.empty() && (size = at_edge(text.front(), starts))) text.remove_prefix(size);
    while (!text.empty() && (size = at_edge(text.back(), ends))) text.remove_suffix(size);
    return text;
}

}  // namespace vorex
