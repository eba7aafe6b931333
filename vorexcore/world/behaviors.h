// Behaviours: what a program defines under a name and attaches to sprites and shapes.
#pragma once
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "vorexcore/records/world.h"

namespace vorex {

using BehaviorParams = std::map<std::string, ParamValue>;

struct BehaviorRefusal;

/// Immutable once it is defined; whoever runs it keeps it alive.
struct BehaviorDefinition {
    std::string name;  // in upper case
    std::vector<BehaviorCmd> commands;
    BehaviorParams defaults;

    std::size_t animates() const;  // how many ANIMATEs it has
    /// What is wrong with it whatever the sprite.
    std::optional<BehaviorRefusal> fault() const;
};
using BehaviorPointer = std::shared_ptr<const BehaviorDefinition>;

/// Why a behaviour was not defined or not attached.
struct BehaviorRefusal {
    enum Why : std::uint8_t {
        NOT_DEFINED,          // no behaviour of that name
        UNKNOWN_INCLUDE,      // `name` is the included behaviour
        SEVERAL_ANIMATES,     // `count` of them, those of the included behaviours among them
        DECAY_WITHOUT_SPEED,  // in a BORBIT
        NO_POSSIBLE_VALUE,    // a VARIANCEINT with NONZERO that could only give 0
        PARAMETER_KIND,       // `name` is the parameter; `expected` and `given` are kinds
        ALREADY_ANIMATED,     // `name` is the behaviour on the sprite that animates it
        NO_DURATIONS,         // FRAMERATE OFSPRITE with an image that has none. For this and the next two, `image` is
        NO_SLICES,            // AUTOBBOX likewise        the image and `name` the parameter that gave it, or empty
        UNKNOWN_SLICE,        // AUTOBBOX with a slice that the image doesn't have
        NOT_YOURS,            // the sprite belongs to another program, or there is none
    };
    Why why;
    std::string name = {};
    std::size_t count = 0;
    std::string_view expected = {}, given = {};  // NUMBER, STRING or COORDINATE
    std::string image = {}, slice = {};
};

}  // namespace vorex
