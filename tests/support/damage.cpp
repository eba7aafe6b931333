/*
 * Makes broken variants of an input by up to four random edits, and tells how many inputs a test
 * tries.
 */
#include "tests/support/damage.h"

#include <cstdlib>

namespace vorex {

std::string Damage::of(std::string good, std::string_view other, std::string_view bytes) {
    const auto byte = [&] { return bytes.empty() ? char(random()) : pick(bytes); };
    const auto piece = [&](std::string_view from, std::size_t longest) {
        // The `+ 1` avoids a division by zero when `from` is empty; a start at the very end yields
        // an empty piece.
        const std::size_t start = random() % (from.size() + 1);
        return std::string(from.substr(start, random() % longest));
    };
    // Stops once erasing has left nothing, since `% good.size()` would then divide by zero.
    for (auto times = 1 + random() % 4; times && !good.empty(); --times) {
        const auto at = random() % good.size();
        switch (random() % 5) {
            case 0: good.erase(at, 1 + random() % 4); break;
            case 1: good[at] = byte(); break;
            case 2: good.insert(at, 1, byte()); break;
            case 3: good.insert(at, piece(good, 20)); break;
            default: good.insert(at, piece(other, 30));
        }
    }
    return good;
}

int damaged_inputs(int usual) {
    const char* wanted = std::getenv("DAMAGED_INPUTS");
    return wanted ? std::atoi(wanted) : usual;
}

}  // namespace vorex
