// What the world hands to a program, and asks of it, while the program takes its turn after a step.
#pragma once
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "vorexcore/value/value.h"
#include "vorexcore/world/basics.h"
#include "vorexcore/world/behaviors.h"
#include "vorexcore/world/patterns.h"
#include "vorexgfx-protocol/commands.h"

namespace vorex {

/// One call of collision handlers: `handlers` run in their order, all with these values. Where another program has an
/// ONCOLLISION for the same meeting, an AFTERCOLLISION waits until that has run, but not for long.
struct CollisionRecord {
    SpriteId index_a = 0;
    std::int64_t index_b = -1;  // -1: a boundary
    std::string tag_a, tag_b;
    Edge edge = Edge::TOP;
    double impact_vx = 0, impact_vy = 0;
    std::vector<std::string> handlers;
    std::shared_ptr<void> under_way;  // of an ONCOLLISION: let go when its handlers have run, or never will
    std::weak_ptr<void> waits_for;
    std::uint64_t waits_until = 0;       // at the latest, the tick
    std::shared_ptr<void> keeps_places;  // of sprites that are gone by now, for its handlers
};

/// An EVENTSON frame came up: the event `name` is fired with the sprite and the frame.
struct FrameEvent {
    std::string name;
    SpriteId sprite = 0;
    std::uint32_t frame = 0;
};

/// What waits for a program's next turn.
struct TurnRecords {
    std::vector<FrameEvent> frames;
    std::vector<CollisionRecord> collisions;  // in the order of their handlers
};

/// Called on the program's own ticker thread, never while the world's lock is held.
class ProgramTurn {
public:
    virtual ~ProgramTurn() = default;

    /// The program ended: what is left of the turn is dropped.
    virtual bool stopped() const = 0;
    /// With the sprite, and for EVENTSON the frame, as arguments. `sync`: returns when the handler has run.
    virtual void fire_event(const std::string& name, SpriteId sprite, std::optional<std::uint32_t> frame,
                            bool sync) = 0;
    /// How often an event has been fired so far, with or without a handler.
    virtual std::uint64_t times_fired(const std::string& event) const = 0;
    virtual void run_collision_handlers(const CollisionRecord& record) = 0;
    virtual void run_render_callbacks() = 0;

    /// Works out a value of a pattern step for a sprite.
    virtual GameValue value(const Deferred& value, SpriteId sprite) = 0;

    /// A pattern step changed a sprite as a statement would.
    virtual void send(GfxCommand command) = 0;
    // Under PATTERN, with the words that the statements use.
    virtual void report_behavior(const std::string& name, const BehaviorRefusal& refusal, SpriteId sprite) = 0;
    virtual void report_unknown_pattern(const std::string& name) = 0;
    /// Where the step was written that the next calls are about; null for one from a file.
    virtual void now_at(const SourcePosition* step) = 0;
};

}  // namespace vorex
