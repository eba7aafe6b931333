// Trees of sprites with their behaviours and patterns, as they are saved.
#pragma once
#include "vorexcore/records/behaviors.h"
#include "vorexcore/records/patterns.h"

namespace vorex {

enum class IkBend : uint8_t { Auto, Cw, Ccw };
NAMES(IkBend, "Auto", "Cw", "Ccw");

struct IkConstraint {
    RECORD(IkConstraint)
    uint64_t length = 0;
    IkBend bend = {};
    double mix = 0;
    uint32_t iterations = 0;
};

struct PinConstraint {
    RECORD(PinConstraint)
    double mix = 0;
};

struct LimitConstraint {
    RECORD(LimitConstraint)
    std::optional<std::array<double, 2>> x_range, y_range;
    std::optional<bool> axis_lock_x;
};

struct RigNode {
    RECORD(RigNode)
    std::string image;
    std::array<double, 2> offset;
    bool rigid = false;
    std::optional<uint32_t> frame;
    std::optional<std::array<double, 4>> bbox;
    std::array<double, 2> scale;
    std::array<bool, 2> flip;
    bool visible = false, solid = false;
    std::string tag;
    double alpha = 0, rotation = 0;
    std::array<double, 2> origin, rotate_origin;
    double elevation = 0;
    uint8_t layer = 0;
    std::optional<IkConstraint> ik;
    std::optional<PinConstraint> pin;
    std::optional<LimitConstraint> limit;
    std::vector<std::string> behaviors;
    std::optional<std::string> pattern;
    std::vector<RigNode> children;
};

/// Rig, pattern and behaviour files alike. Files of a later version than ours are refused.
struct RigFile {
    RECORD(RigFile)
    static constexpr uint32_t newest = 1;
    uint32_t version = newest;
    std::map<std::string, SavedBehavior> behaviors;
    std::map<std::string, SavedPattern> patterns;
    std::optional<RigNode> root;
};

}  // namespace vorex
