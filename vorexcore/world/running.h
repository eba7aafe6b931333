// Behaviour commands as they run on one sprite: every number is drawn already.
#pragma once
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "vorexcore/world/basics.h"
#include "vorexcore/world/behaviors.h"
#include "vorexcore/world/images.h"
#include "vorexgfx-protocol/commands.h"
#include "vorexrecord/record.h"

namespace vorex {

struct SpriteState;

struct Vector {
    double x = 0, y = 0, z = 0;
    bool operator==(const Vector&) const = default;
};

namespace run {

/// Runs in a straight line from one value to another. The first tick is 1.
struct Tween {
    double from = 0, to = 0, duration = 0;
    bool loop = false;

    double at(double tick) const;
    bool ends_at(double tick) const { return !loop && tick >= duration; }
};

struct Animate {
    std::string image;
    std::vector<std::uint32_t> frames;
    std::vector<std::int32_t> events_on;
    std::vector<std::uint32_t> durations_ms;  // empty: `framerate` holds
    ImageInfo::Boxes boxes;                   // empty without AUTOBBOX
    double framerate = 0;
    std::int64_t shown = -1;  // how many frames have come up since the first one
    bool noloop = false;
};
struct Move {
    Vector by;
    bool absolute_x, absolute_y, absolute_z;
};
struct Velocity {
    Vector v;
};
struct Bounce {
    Vector factor;
};
struct Friction {
    Vector factor;
};
struct Gravity {
    double strength;
};
struct Acceleration {
    Vector a;
};
struct Impulse {
    Vector v;
};
struct Stop {};

/// Where PATH and BORBIT begin: SEEKFIRST walks there, otherwise the sprite is placed on it.
struct Seek {
    std::optional<double> speed;
    bool arrived = false;
};
struct Path {
    std::vector<Point> points;
    std::vector<double> elevations;
    std::vector<double> lengths;  // from the first point to each, and for LOOP on to the first again
    double speed = 2, walked = 0;
    Seek seek;
    Point start;  // where the sprite stood in the first step; the points are offsets from there
    bool absolute = false, loop = false, pingpong = false, started = false;
};
struct Follow {
    std::optional<SpriteId> target;
    double distance, speed;
    std::optional<double> elevation;
    Seek seek;
};
struct Orbit {
    std::optional<Vector> center;  // without it and a sprite: where it stood
    bool around_sprite = false, sets_elevation = false;
    std::optional<SpriteId> sprite;
    double distance = 0, speed = 1, decay = 0;
    std::optional<double> start_angle;
    Seek seek;
    Vector u{1, 0, 0}, w{0, 1, 0};  // the plane of the circle
};
struct Oscillate {
    Vector amplitude;
    double speed, decay, phase;  // degrees
    bool persistent;
};
struct Shake {
    double amplitude;
};

/// BALPHA and BELEVATE.
struct Fade {
    double SpriteState::*value;
    Tween tween;
};
struct Scale {
    Tween x, y;
};
struct Rotate {
    Tween tween;
    bool turns;  // from the angle that the sprite has in the first step
    std::optional<Point> origin;
};
struct Flip {
    bool vertical, on;
};
struct Blink {
    double rate;
};
struct Image {
    std::string image;
    std::optional<std::uint32_t> frame;
};
struct Origin {
    Point at;
};
struct Shader {
    std::shared_ptr<const GfxCommand::SetSpriteShader> command;
    std::string param;
    std::optional<Tween> tween;  // of the parameter
};
struct Collision {
    CollisionPhase phase;
    std::string handler;
};

template <class Kind>
constexpr bool in_place = sizeof(Kind) <= sizeof(Vector) && std::is_trivially_copyable_v<Kind>;

}  // namespace run

/// Small, since each step reads all of them: what is larger than a vector stands in a box.
struct RunningCommand {
    std::variant<run::Velocity, run::Acceleration, run::Impulse, run::Friction, run::Bounce, run::Gravity, run::Stop,
                 record::Box<run::Move>, record::Box<run::Path>, record::Box<run::Follow>, record::Box<run::Orbit>,
                 record::Box<run::Oscillate>, run::Shake, record::Box<run::Animate>, record::Box<run::Fade>,
                 record::Box<run::Scale>, record::Box<run::Rotate>, run::Flip, run::Blink, record::Box<run::Image>,
                 run::Origin, record::Box<run::Shader>, record::Box<run::Collision>>
        command;
    std::uint32_t tick = 0;  // 1 in its first step
    bool over = false;

    bool walks() const { return command.index() >= 7 && command.index() <= 12; }
    bool looks() const { return command.index() >= 13 && command.index() <= 21; }
    /// The command if it is of that kind, wherever it stands.
    template <class Kind>
    Kind* get() {
        if constexpr (run::in_place<Kind>) {
            return std::get_if<Kind>(&command);
        } else {
            auto* box = std::get_if<record::Box<Kind>>(&command);
            return box ? &**box : nullptr;
        }
    }
    template <class Kind>
    const Kind* get() const {
        return const_cast<RunningCommand*>(this)->get<Kind>();
    }

    /// It does nothing more by itself: the sprite may sleep.
    bool rests() const;
    enum End : std::uint8_t { NEVER, AT_ONCE, SOME_TIME };
    End end() const;
};
static_assert(sizeof(RunningCommand) <= 40);

/// A behaviour on a sprite, whose commands stand among the sprite's.
struct Attachment {
    std::string name;  // as attached
    BehaviorPointer definition;
    std::size_t commands = 0;
    std::optional<std::uint64_t> last_tick;

    const std::string& key() const { return definition->name; }
};

}  // namespace vorex
