// Sprites and definitions from a file, and why they were refused. Then nothing of the file counts.
#pragma once
#include <optional>
#include <string>

#include "vorexcore/world/patterns.h"

namespace vorex {

struct Rig {
    std::map<std::string, SavedBehavior> behaviors = {};
    std::vector<SpritePattern> patterns = {};
    struct Tree {
        SpriteId onto;  // gets the root's look and keeps its place
        RigNode root;
    };
    std::optional<Tree> tree = {};
};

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
