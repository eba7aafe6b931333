// For `place = place + more`, which must not copy the text that the place holds.
#pragma once
#include "vorexcore/value/value.h"

namespace vorex {

/// Both refer to the very same text.
inline bool is_same_text(const GameValue& one, const GameValue& other) {
    return one.is_text() && other.is_text() && &one.text() == &other.text();
}

/// Adds to the text in `there` if it is still the one that was read as `seen`, and nothing but `places` places and
/// `seen` hold it. The caller keeps other threads from copying `there` meanwhile.
inline bool append_if_same(GameValue& there, const GameValue& seen, const GameValue& more, std::uint32_t places = 1) {
    return is_same_text(there, seen) && append_in_place(there, more, places + 1);
}

}  // namespace vorex
