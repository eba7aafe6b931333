// What sprites do by themselves, and how it is saved.
#pragma once
#include "vorexcore/records/values.h"

namespace vorex {

enum class CollisionPhase : uint8_t { On, After };
NAMES(CollisionPhase, "On", "After");

struct BehaviorCmd {
    struct Animate {
        RECORD(Animate)
        TextValue image;
        std::vector<int32_t> frames;
        VariantValue framerate;
        std::vector<int32_t> events_on;
        bool use_sprite_framerate = false, auto_bbox = false;
        std::optional<std::string> auto_bbox_slice;
        bool noloop = false;
        std::vector<uint32_t> frame_durations_ms;
        std::vector<std::optional<std::array<double, 4>>> frame_bboxes;
    };
    /// Each step, or to a place on the axes that are `absolute`.
    struct BMove {
        RECORD(BMove)
        VariantValue x, y;
        std::optional<VariantValue> z;
        bool absolute_x = false, absolute_y = false, absolute_z = false;
    };
    struct BVelocity {
        RECORD(BVelocity)
        VariantValue vx, vy;
        std::optional<VariantValue> vz;
    };
    struct BBounce {
        RECORD(BBounce)
        VariantValue x_restitution, y_restitution;
        std::optional<VariantValue> z_restitution;
    };
    struct BFriction {
        RECORD(BFriction)
        VariantValue x_friction, y_friction;
        std::optional<VariantValue> z_friction;
    };
    /// Pulls down what has an elevation.
    struct BGravity {
        RECORD(BGravity)
        VariantValue strength;
    };
    struct BAcceleration {
        RECORD(BAcceleration)
        VariantValue dx, dy;
        std::optional<VariantValue> dz;
    };
    /// Once, when the behaviour is attached.
    struct BImpulse {
        RECORD(BImpulse)
        VariantValue ix, iy;
        std::optional<VariantValue> iz;
    };
    struct BStop {};
    /// `elevations` is empty or has a number for each point.
    struct Path {
        RECORD(Path)
        bool absolute = false;
        std::vector<std::array<double, 2>> points;
        std::vector<double> elevations;
        std::optional<VariantValue> speed;
        bool loop = false, pingpong = false;
        std::optional<VariantValue> seek_first_speed;
    };
    struct BAlpha {
        RECORD(BAlpha)
        VariantValue from, to, duration;
        bool loop = false;
    };
    struct BElevate {
        RECORD(BElevate)
        VariantValue from, to, duration;
        bool loop = false;
    };
    struct BScale {
        RECORD(BScale)
        VariantValue from_x, from_y, to_x, to_y, duration;
        bool loop = false;
    };
    struct BRotate {
        RECORD(BRotate)
        std::optional<VariantValue> from;
        VariantValue to, duration;
        std::optional<CoordValue> origin;
        bool loop = false;
    };
    struct BFlipX {
        RECORD(BFlipX)
        bool on = false;
    };
    struct BFlipY {
        RECORD(BFlipY)
        bool on = false;
    };
    /// `target` is the number of a sprite.
    struct BFollow {
        RECORD(BFollow)
        VariantValue target, distance;
        std::optional<VariantValue> speed, elevation, seek_first_speed;
    };
    /// Around a point or a sprite. Older files have `center_x`, `center_y` and `center_z`, which become `center`.
    struct BOrbit {
        RECORD(BOrbit)
        std::optional<CoordValue> center;
        std::optional<double> center_x, center_y, center_z;
        std::optional<VariantValue> center_sprite;
        VariantValue distance;
        std::optional<VariantValue> start_angle, speed;
        bool clockwise = false;
        std::optional<VariantValue> decay;
        std::optional<CoordValue> axis;
        std::optional<VariantValue> seek_first_speed;
    };
    /// Around the place where it began.
    struct BOscillate {
        RECORD(BOscillate)
        VariantValue amp_x, amp_y;
        std::optional<VariantValue> amp_z, speed, decay, phase;
        bool persistent = false;
    };
    struct BShake {
        RECORD(BShake)
        VariantValue amplitude;
    };
    struct BBlink {
        RECORD(BBlink)
        VariantValue rate;
    };
    struct BImage {
        RECORD(BImage)
        TextValue image;
        std::optional<VariantValue> frame;
    };
    struct BOrigin {
        RECORD(BOrigin)
        VariantValue x, y;
    };
    /// Without `param` it only puts the shader on.
    struct BShader {
        RECORD(BShader)
        TextValue shader;
        std::optional<std::string> param;
        std::optional<VariantValue> from, to, duration;
        bool loop = false;
    };
    /// Runs a handler when the sprite touches something, or after it was pushed back.
    struct Collision {
        RECORD(Collision)
        CollisionPhase phase = {};
        std::string handler;
    };

    UNION(BehaviorCmd, Animate, BMove, BVelocity, BBounce, BFriction, BGravity, BAcceleration, BImpulse, BStop, Path,
          BAlpha, BElevate, BScale, BRotate, BFlipX, BFlipY, BFollow, BOrbit, BOscillate, BShake, BBlink, BImage,
          BOrigin, BShader, Collision)
};

/// Whether a number of the command could only be 0, which it mustn't be. Such a behaviour can't be defined.
bool excludes_every_value(const BehaviorCmd& command);

struct SavedBehavior {
    RECORD(SavedBehavior)
    std::vector<BehaviorCmd> commands;
    std::map<std::string, ParamValue> param_defaults;
};

}  // namespace vorex
