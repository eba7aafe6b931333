// Why sprites or definitions from a file were refused. Then nothing of the file counts.
#pragma once
#include <optional>
#include <string>

#include "vorexcore/world/behaviors.h"

namespace vorex {

struct RigRefusal {
    enum Why : std::uint8_t {
        NOT_YOURS,        // the sprite belongs to another program
        NO_NUMBERS,       // too few free sprites
        BEHAVIOR,         // `name` is the behaviour, `behavior` tells why
        UNKNOWN_PATTERN,  // `name` is the pattern
    };
    Why why;
    std::string name;
    std::optional<BehaviorRefusal> behavior;
};

}  // namespace vorex
