// For walks through values that may hold themselves.
#pragma once
#include <algorithm>
#include <vector>

#include "vorexcore/value/value.h"

namespace vorex {

/// The arrays and objects that a walk is inside of. One that is met again inside itself, or lies deeper than any game
/// needs, must not be entered: the walk would never end, or its stack would.
class Nesting {
public:
    class Level {
    public:
        Level(Nesting& nesting, const Counted& container)
            : nesting(nesting),
              entered(nesting.open.size() < DEEPEST &&
                      std::ranges::find(nesting.open, &container) == nesting.open.end()) {
            if (entered) nesting.open.push_back(&container);
        }
        Level(const Level&) = delete;
        ~Level() {
            if (entered) nesting.open.pop_back();
        }
        explicit operator bool() const { return entered; }

    private:
        Nesting& nesting;
        const bool entered;
    };

private:
    static constexpr std::size_t DEEPEST = 1000;
    std::vector<const Counted*> open;
};

}  // namespace vorex
