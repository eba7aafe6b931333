// The inside of the sprite world, for the files of this folder alone. Whoever touches it holds the world's lock.
#pragma once
#include <algorithm>
#include <array>
#include <bitset>
#include <cmath>
#include <deque>
#include <limits>
#include <list>
#include <map>
#include <mutex>
#include <unordered_map>
#include <unordered_set>

#include "vorexcore/world/boundaries.h"
#include "vorexcore/world/grid.h"
#include "vorexcore/world/running.h"
#include "vorexcore/world/sprite.h"
#include "vorexcore/world/sprite_world.h"
#include "vorexcore/world/step_result.h"
#include "vorexcore/world/told.h"
#include "vorexcore/world/turn.h"

namespace vorex {

constexpr double equal_within = 0.001;  // pixels
constexpr Point unknown_size{32, 32};   // what a picture counts as until its size is known
constexpr double touching_within = 1;

/// By more than rounding leaves between things that lie against each other.
inline bool overlap(double a1, double a2, double b1, double b2) {
    return a1 < b2 - equal_within && b1 < a2 - equal_within;
}
inline bool overlap(const CollisionBox& a, const CollisionBox& b) {
    return overlap(a.x1, a.x2, b.x1, b.x2) && overlap(a.y1, a.y2, b.y1, b.y2);
}
inline Edge opposite(Edge edge) {
    constexpr Edge others[] = {Edge::BOTTOM, Edge::TOP, Edge::RIGHT, Edge::LEFT, Edge::SLOPE};
    return others[std::size_t(edge)];
}
/// Of all edges but SLOPE.
inline double CollisionBox::*side_of(Edge edge) {
    constexpr double CollisionBox::*sides[] = {&CollisionBox::y1, &CollisionBox::y2, &CollisionBox::x1,
                                               &CollisionBox::x2};
    return sides[std::size_t(edge)];
}

/// What behaviours show in place of a sprite's own values while they run.
struct Cover {
    std::optional<std::string> image;
    std::optional<std::uint32_t> frame;
    std::optional<Point> origin;
    std::optional<std::array<double, 4>> bbox;
    std::shared_ptr<const GfxCommand::SetSpriteShader> shader;
    bool blinked_out = false;
};

// What a sprite with handlers has met. A contact lasts while each step finds it again.
struct SpriteContact {
    SpriteId other;
    std::uint64_t birth;  // of the other
    auto operator<=>(const SpriteContact&) const = default;
};
struct BoundaryContact {
    std::string tag;
    std::optional<Edge> edge;  // only where each edge counts as a contact of its own
    auto operator<=>(const BoundaryContact&) const = default;
};
/// Both in their order, since there may be thousands.
struct Contacts {
    std::vector<SpriteContact> sprites;
    std::vector<BoundaryContact> boundaries;
};

struct BoundarySet;

struct WorldBoundary {
    Boundary boundary;
    CollisionBox box;
    BoundarySet* set = nullptr;
    std::uint64_t number = 0;  // in the order in which they were added
    GridPlace in_grid = {};
};

/// What one statement has added under one tag. Maps give hundreds of thousands, which takes some time: so that others
/// needn't wait, they stand in the grid before they are in force, and still for a while when they no longer are.
struct BoundarySet {
    ProgramSlot program;
    std::string tag;
    bool in_force = false;
    bool has_held = false;  // a sprite may still name one of them as what holds it
    std::vector<WorldBoundary> all = {};
};

/// What a solid sprite lay against when the last step ended.
struct Support {
    bool top = false;
    std::optional<std::uint64_t> slope;  // the boundary's number
    std::optional<SpriteId> sprite;      // on whose top it stands
    std::vector<SpriteId> squeezers;     // have pressed it against something, and now pass through it
};

/// What held a sprite in this step. The edge is the other thing's.
struct Hold {
    Edge edge;
    const WorldBoundary* boundary = nullptr;
    std::optional<SpriteId> sprite;
};

/// A pattern on a sprite. Only its program's turn takes it on.
struct PatternRun {
    PatternPointer pattern;
    BehaviorParams params;
    SpriteId sprite;
    std::uint64_t set_at;  // it begins in the turn after a later step
    std::size_t step = 0;
    bool under_way = false;     // the step takes time and has begun
    std::string behavior = {};  // that the step has attached, in upper case
    std::uint64_t until = 0;    // the last tick of a duration or timeout; of FADE: the last one that counted
    std::string event = {};     // that it waits for
    std::uint64_t fired_before = 0;
    bool recounts = false;  // a scene has passed, whose events don't count
    double fade = 0;
};

struct alignas(64) Sprite {
    // A big world doesn't fit into the processor's cache. So of a sprite that moves steadily, a step reads only the
    // first three lines of that cache: these members, and those of `state` up to its room.
    GridPlace in_grid;
    SpriteId id = 0;
    bool awake = false;
    bool runs = false;     // a command of its behaviours still does something
    bool looks = false;    // one of them changes its look
    bool ends = false;     // a behaviour has a last tick
    bool handles = false;  // a behaviour has a collision handler
    bool exact = false;    // VELOCITY: the next step moves it by the momentum alone
    bool pulled = false;   // a constraint moved something in the last step
    bool is_polygon = false;
    bool look_changed = false;  // in more than its place, of which players haven't heard
    bool for_all = false;       // a statement is behind its last change, of which its room hears even without SYNC
    bool steady = false;        // it glides, and each step moves it as far as the last one
    bool missed = false;        // not everybody who sees it has heard of all its changes
    CollisionBox box;
    Told told;
    std::size_t awake_at = 0;  // its place among those
    SpriteState state;         // its own values; the velocity is the last step's

    Sprite* parent = nullptr;
    std::vector<RunningCommand> commands;  // of all its behaviours, in the order attached
    Vector momentum;
    Vector swing;   // how far BOSCILLATE and BSHAKE hold it from its place
    Vector impact;  // in this step: the velocity before anything held it
    Point from;     // in the world: where it stood when the step began, or was placed; not of a steady one
    Point frame_size{32, 32};
    std::unique_ptr<Cover> cover;

    std::uint64_t birth = 0;  // tells it from earlier sprites of its number
    std::vector<Attachment> attachments;
    struct Swing {
        std::string behavior;
        std::size_t command;
        std::uint32_t tick;
    };
    std::vector<Swing> swings;  // how far PERSISTENT ones had come when they were taken off
    std::shared_ptr<PatternRun> pattern;
    std::vector<Sprite*> children;                       // in no order
    std::size_t among_children = 0, among_programs = 0;  // its places in the lists of its parent and its program
    std::vector<Hold> holds;
    Support support;
    std::uint64_t held_in = 0;  // the last step in which solid things have had their say
    Vector passed_over;         // the acceleration that an exact step has left out, which queries read all the same
    Contacts contacts;
    ToldLook told_look;
    std::string shows;  // the image under which `showing` has it
    // Of one that hangs on another and carries others, so that each link of a chain is looked at once. Where it knows
    // its place, so do all above it.
    SpriteWorld::Transform place;
    std::uint64_t visit = 0;   // the last one, of those that `World::visits` counts
    bool knows_place = false;  // until it or something above it has moved
    bool goes_on = false;      // it or something above it does, by the visit of a step's end
    bool is_busy = false;      // the same
    bool place_due = false;    // a statement has moved it, whose command has yet to tell where to
    bool stuck = false;        // it had to wait when solid things were looked for, and hasn't moved
    bool overlooked = false;   // it had to wait when contacts were
    bool was_met = false;      // by something awake, while it sleeps; only within a step

    std::span<RunningCommand> commands_of(const Attachment& attachment);
    bool done(const Attachment& attachment);

    bool collides() const { return !is_polygon || state.collider_shape != CollideShape::None; }
    const std::string& image() const { return cover && cover->image ? *cover->image : state.image; }
    std::optional<std::uint32_t> frame() const { return cover && cover->frame ? cover->frame : state.frame; }
    bool is_visible() const { return state.visible && !(cover && cover->blinked_out); }
    const auto& shader() const { return cover && cover->shader ? cover->shader : state.shader; }
    Point origin() const { return cover && cover->origin ? *cover->origin : state.origin; }
    const std::optional<std::array<double, 4>>& bbox() const { return cover && cover->bbox ? cover->bbox : state.bbox; }
};

/// Has the first bytes of a sprite brought into the processor's cache, without waiting for them.
inline void fetch(const Sprite& sprite, std::size_t bytes = sizeof(Sprite)) {
    for (std::size_t line = 0; line < bytes; line += 64)
        __builtin_prefetch(reinterpret_cast<const char*>(&sprite) + line);
}

struct NamedShape {
    std::vector<Point> points;
    std::string behavior;         // that moves it, as attached
    std::vector<Sprite> runners;  // one for each point meanwhile, without picture, links or collisions
    bool released = false;        // the program has let go of it, and only polygons hold it
};

struct ProgramData {
    std::vector<Sprite*> sprites;                                   // in no order
    std::map<std::string, BehaviorPointer, std::less<>> behaviors;  // by their names in upper case
    std::map<std::string, PatternPointer, std::less<>> patterns;
    std::map<std::string, NamedShape, std::less<>> shapes;  // by exact name
    std::map<SpriteId, std::shared_ptr<PatternRun>> runs;
    std::multimap<std::string, std::shared_ptr<BoundarySet>, std::less<>> boundaries;  // by tag
    TurnRecords waiting;
};

constexpr std::size_t most_waiting = 10'000;
/// A program that is too slow loses the oldest records. They go in bulk, since the list closes up behind them.
template <class Record>
void wait_for_turn(std::vector<Record>& waiting, Record record) {
    if (waiting.size() >= most_waiting) waiting.erase(waiting.begin(), waiting.begin() + most_waiting / 10);
    waiting.push_back(std::move(record));
}

/// What lies near a sprite is looked at one by one, and in a heap each looks at all others. All programs would wait for
/// that, so a program's sprites look at so much in one part of a step, and the rest of them have to wait for the next.
class Glances {
public:
    void begin_part() { by_program.fill(0); }
    /// False: it has to wait. The first few things that each looks at don't count.
    template <class Look>
    bool take(const Sprite& sprite, Look look) {
        constexpr std::size_t most = 150'000, free = 4;
        std::size_t& its = by_program[sprite.state.owner];
        if (its > most) return false;
        const std::size_t before = count, taken = its;
        look();
        its = std::max(its, taken + std::max(count - before, free) - free);  // others may have taken theirs meanwhile
        return true;
    }
    void operator++() { ++count; }
    void operator+=(std::size_t more) { count += more; }
    std::size_t so_far() const { return count; }

private:
    std::size_t count = 0;
    std::array<std::size_t, 256> by_program{};
};

/// The numbers that are taken, so that free ones are found without asking for each. A number rests once it is free:
/// players may yet have to hear that its last sprite is gone, and handlers still ask for that.
class TakenNumbers {
public:
    TakenNumbers(SpriteId first, SpriteId end)
        : first(first), end(end), words((end - first + 63) / 64), freed(words), resting(words), cursor(first) {}
    bool covers(SpriteId id) const { return id >= first && id < end; }
    void set(SpriteId id, bool taken);
    std::size_t count() const { return taken_count; }
    /// The lowest free number that has rested. Games choose numbers of their own far above it.
    std::optional<SpriteId> lowest();
    /// The first free number behind the one that was found and taken last, round the end if need be.
    std::optional<SpriteId> next();
    /// Those that were free when it was called last have rested.
    void end_rest();

private:
    SpriteId first, end;
    std::vector<std::uint64_t> words, freed, resting;
    SpriteId cursor;
    std::size_t taken_count = 0;
};

// ---- transforms.cpp ----

using Transform = SpriteWorld::Transform;
Transform transform(const Sprite& sprite);
/// Of one that hangs on another.
void learn_place(Sprite& carrier);
/// Has a sprite learn something that follows from what it hangs on, which has to learn it first.
template <class Knows, class Learn>
void learn_from_above(Sprite& sprite, Knows knows, Learn learn) {
    if (knows(sprite)) return;
    std::vector<Sprite*> above;
    for (Sprite* one = sprite.parent; one && !knows(*one); one = one->parent) above.push_back(one);
    for (; !above.empty(); above.pop_back()) learn(*above.back());
    learn(sprite);
}
/// A place in the world as the sprite's own: the offset from its parent.
Point to_own(const Sprite& sprite, Point in_world);
Point turned(Point by, double degrees);
/// The collision box when the anchor stands at a place in the world.
CollisionBox box_at(const Sprite& sprite, Point at);
/// What players' 32-bit numbers can hold: what lies beyond is cut, and what is no number is 0.
inline double within_floats(double value) {
    constexpr double largest = std::numeric_limits<float>::max();
    return std::isnan(value) ? 0 : std::clamp(value, -largest, largest);
}
/// The same for its place and all that adds up in it from step to step.
void keep_finite(Sprite& sprite);

// ---- told.cpp ----

Told told_of(const Sprite& sprite, const Transform& at);

// ---- polygons.cpp, colliders.cpp ----

/// A polygon's points in the world: as it stands, or with its anchor at another place.
std::vector<Point> posed_points(const Sprite& sprite);
std::vector<Point> posed_points(const Sprite& sprite, Point at);
CollisionBox polygon_extent(const Sprite& sprite, Point at);
GfxCommand::SetPolygon polygon_command(const Sprite& sprite);
/// All that lies inside a ring of points or within `reach` of it. A circle is a ring of one point.
struct Collider {
    std::vector<Point> ring;
    double reach = 0;
};
Collider collider_of(const Sprite& sprite);
/// `effort` counts the sides that were compared.
bool colliders_meet(const Collider& a, const Collider& b, double within = 0, std::size_t* effort = nullptr);
bool colliders_meet(const Sprite& first, const Sprite& second, double within, std::size_t* effort);
/// Of two sprites whose boxes overlap: whether they touch, or come that near.
inline bool outlines_meet(const Sprite& a, const Sprite& b, double within = 0, std::size_t* effort = nullptr) {
    return !(a.is_polygon || b.is_polygon) || colliders_meet(a, b, within, effort);
}

struct SpriteWorld::World {
    std::uint64_t tick = 0;
    unsigned rate = 60;
    bool host_has_screen = false;
    bool sending = false;    // the last step's result is on its way to the players
    StepResult last_result;  // for its memory, which the system gives slowly
    std::uint64_t births = 0;

    std::unordered_map<SpriteId, Sprite> sprites;
    std::unordered_map<SpriteId, ProgramSlot> reserved;
    struct Removed {
        Outline outline;
        std::uint64_t tick, errand;
    };
    std::unordered_map<SpriteId, Removed> removed;              // in the last second, or since a handler is due
    std::deque<std::pair<std::uint64_t, SpriteId>> removed_at;  // by tick
    std::deque<std::pair<std::uint64_t, std::weak_ptr<void>>> handlers_due;  // by the tick of their collisions
    void forget_removed();
    TakenNumbers own_numbers{0, first_particle}, particle_numbers{first_particle, first_local};
    TakenNumbers* band(SpriteId id);
    struct Awake {
        SpriteId id;
        bool glides;     // it only moves by itself, which one look at it settles; any change from outside ends that
        Sprite* sprite;  // none: it was removed
    };
    std::vector<Awake> awake;
    bool awake_sorted = true;
    NearbyGrid<Sprite> grid;
    std::unordered_set<Sprite*> handlers;  // the sprites that have collision handlers
    struct Begun {
        const Sprite* sprite;
        const WorldBoundary* boundary;
        const Sprite* other;  // or this
        Edge edge;
    };
    std::vector<Begun> begun;  // contacts of this step

    Glances glances;
    bool some_stuck = false, some_overlooked = false;  // sprites are

    NearbyGrid<WorldBoundary> boundary_grid;
    std::uint64_t boundaries_added = 0;

    struct Image {
        ImageInfo info;
        std::bitset<256> loaded_by;  // the programs that have it
        bool freed = false;          // by the last of them; kept for the sprites that still show it
    };
    std::map<std::string, Image, std::less<>> images;
    std::map<std::string, std::string> image_spellings;  // by the name in capitals: as it was last written
    std::array<std::unique_ptr<ProgramData>, 256> programs;
    std::uint64_t shapes_made = 0;

    // ---- sprites: sprite_world.cpp ----
    Sprite* find(SpriteId id);
    Sprite* find_for(ProgramSlot program, SpriteId id);  // none when the program may not change it
    bool may_change(ProgramSlot program, SpriteId id) const;
    /// Visits them in no order. What the next ones will need is fetched meanwhile.
    template <class Visit>
    static void each_of(const std::vector<Sprite*>& some, Visit visit) {
        for (std::size_t i = 0; i < some.size(); ++i) {
            if (i + 16 < some.size()) fetch(*some[i + 16], offsetof(Sprite, state) + offsetof(SpriteState, frame));
            visit(*some[i]);
        }
    }
    template <class Visit>
    void each_sprite(Visit visit) {
        for (const auto& program : programs)
            if (program) each_of(program->sprites, visit);
    }
    ProgramData& data(ProgramSlot program);
    Sprite& create(ProgramSlot program, SpriteId id);
    void remove(Sprite& sprite, std::uint64_t errand = 0);
    /// Something changed it: it takes part in the next step, with all that hangs on it.
    void touch(Sprite& sprite);
    /// After anything that moves its box.
    void place_in_grid(Sprite& sprite) { place_in_grid(std::array{&sprite}); }
    void place_in_grid(std::span<Sprite* const> some);
    /// After its place or angle has changed, or how it hangs. What hangs on it no longer knows its own place.
    void moved(Sprite& sprite);
    /// The same within a part of a step. In a chain that is numbered to and fro each sprite could so concern all
    /// others, over and over. Past some measure it joins the late ones: until the part ends, what hangs on it is seen
    /// where it was a little earlier.
    void moved_in_part(Sprite& sprite, std::vector<Sprite*>& late);
    std::uint64_t visits = 0;
    /// A statement has moved or turned it, and its command says nothing of what hangs on it.
    void tell_of_children(Sprite& sprite) { tell_of_children(std::array{&sprite}); }
    void tell_of_children(std::span<Sprite* const> some);
    void link(Sprite& child, Sprite* parent, bool rigid);
    /// The link alone, wherever that puts the child.
    void hang(Sprite& child, Sprite* parent);
    /// MOVE SPRITE.
    void move(Sprite& sprite, Point in_world);
    /// After new records were filled in.
    void set_up(Sprite& sprite) { set_up(std::array{&sprite}); }
    void set_up(std::span<Sprite* const> some);
    /// Players have heard where it is and how it is turned.
    void told(Sprite& sprite) { sprite.told = told_of(sprite, transform(sprite)); }

    // ---- images: images.cpp ----
    std::unordered_map<std::string, std::unordered_set<SpriteId>> showing;  // by the image's name in capitals
    /// The sprites that show an image of that name in any letter case.
    const std::unordered_set<SpriteId>& sprites_showing(std::string_view name) const;
    void note_shown(Sprite& sprite, std::string_view image);
    const Image* find_image(std::string_view name) const;
    /// The same, but a freed one that no sprite shows any more is dropped.
    const ImageInfo* image(std::string_view name);
    void know_frame_size(Sprite& sprite);
    struct FrameData {
        std::vector<std::uint32_t> frames, durations_ms;
        ImageInfo::Boxes boxes;
    };
    /// The frames of an ANIMATE with what it asks of them.
    FrameData frame_data(const std::string& image, const BehaviorCmd::Animate& animate) const;

    // ---- steps: step.cpp ----
    class Step;
    /// All that it passes in this step belongs to its place in the grid.
    void place_swept(Sprite& sprite);
    /// It has moved or turned since what hangs on it was placed, which is done once more when all stand.
    void leave_behind(Sprite& sprite);
    std::vector<Sprite*> left_behind;  // sprites, by those that they hang on

    // ---- boundaries.cpp ----
    using BoundarySets = std::vector<std::shared_ptr<BoundarySet>>;
    /// They belong to the program from now on, but are in nobody's way yet.
    void prepare(const BoundarySets& sets, Work& held);
    /// All at once. Whatever they may hold or meet looks again.
    void put_in_force(const BoundarySets& sets, bool in_force);
    /// Those of a program's boundaries in force, of one tag or all, that the condition is true for. They leave its
    /// list.
    template <class Goes>
    BoundarySets take_boundaries(ProgramSlot program, std::optional<std::string_view> tag, Goes goes) {
        auto& all = data(program).boundaries;
        auto [one, end] = tag ? all.equal_range(*tag) : std::pair(all.begin(), all.end());
        BoundarySets taken;
        while (one != end) {
            if (!one->second->in_force || !goes(one->second)) {  // another thread may be about to add them
                ++one;
                continue;
            }
            taken.push_back(std::move(one->second));
            one = all.erase(one);
        }
        return taken;
    }
    void take_from_grid(const BoundarySets& sets, Work& held);

    // ---- queries.cpp ----
    Outline outline(const Sprite& sprite) const;

    // ---- behaviours: behaviors.cpp ----
    BehaviorPointer behavior(ProgramSlot program, std::string_view key);
    std::optional<BehaviorRefusal> refusal(const Sprite* sprite, const BehaviorDefinition* behavior,
                                           const BehaviorParams& params) const;
    void attach(Sprite& sprite, std::string_view name, const BehaviorPointer& behavior, const BehaviorParams& params,
                std::optional<std::uint64_t> last_tick = {});
    /// By its name in upper case, or all; false when there was nothing.
    bool detach(Sprite& sprite, std::optional<std::string_view> key);
    void keep_swings(Sprite& sprite, const Attachment& attachment);
    void take_back_swing(Sprite& sprite);
    void note_commands(Sprite& sprite);

    // ---- shapes.cpp ----
    std::vector<NamedShape*> moving_shapes;
    void move_shapes();
    void stop_shape(NamedShape& shape);
    /// Unless the program still holds the shape, or a polygon is bound to it.
    void forget_shape(ProgramSlot program, std::string_view name);

    // ---- polygons.cpp ----
    std::unordered_set<Sprite*> polygons;
    /// With the points that its shapes have now.
    void take_outline(Sprite& sprite, BoundPolygon polygon);
    /// It stands where its points were written.
    void drop_pose(Sprite& sprite);
    /// Its polygons follow. They keep their poses unless a statement has written the points anew.
    void shapes_changed(std::vector<const NamedShape*> changed, bool rewritten);
    /// The first that is bound to the shape.
    const Sprite* polygon_of(ProgramSlot program, std::string_view shape) const;

    // ---- patterns: patterns.cpp ----
    PatternPointer pattern(ProgramSlot program, std::string_view key);
    void start_run(Sprite& sprite, PatternPointer pattern, BehaviorParams params);
    bool end_run(Sprite& sprite);
    /// For a statement: momentum goes with the last behaviour, unless VELOCITY has just given it.
    bool take_off_pattern(Sprite& sprite);

    // ---- looks: looks.cpp ----
    void run_looks(Sprite& sprite);
    void cover(Sprite& sprite);

    // ---- how players see a sprite: told.cpp ----
    GfxSpriteUpdate display(Sprite& sprite) const;
    GfxCommand::SetSprite whole(Sprite& sprite) const;
    std::optional<GfxCommand::SetSpriteShader> worn_shader(const Sprite& sprite) const;
    std::optional<GfxCommand::SetSpriteAlpha> polygon_alpha(Sprite& sprite) const;
    /// Lets the next step tell the whole of it.
    void tell_again(Sprite& sprite);

    // ---- motion: motion.cpp ----
    void run_motion(Sprite& sprite);

    // ---- constraints.cpp ----
    void pin_and_limit(Sprite& sprite);
    void bend(Sprite& tip);

    // ---- solids.cpp, contacts.cpp ----
    bool holds_for(const WorldBoundary& boundary, const Sprite& sprite) const;
    void hold(Sprite& sprite);
    void hold_alone(Sprite& sprite);
    void hold_now(Sprite& sprite);
    int waiting_to_hold = 0;  // sprites, until others are held that may hold them
    /// Acts on each of the sprites, which looks for what is near it; what the next ones will need is fetched meanwhile.
    template <class Act>
    void each_searching(const std::vector<Sprite*>& some, Act act) {
        for (std::size_t i = 0; i < some.size(); ++i) {
            if (i + 2 < some.size()) fetch(*some[i + 2]);
            if (i + 1 < some.size()) {
                grid.expect_search(some[i + 1]->box);
                boundary_grid.expect_search(some[i + 1]->box);
            }
            act(*some[i]);
        }
    }
    /// `concerned`: those with handlers that are awake.
    void find_contacts(std::vector<Sprite*> concerned);
    void find_contacts(Sprite& sprite);
    bool add_sleepers(std::vector<Sprite*>& concerned);
    void add_boundaries_touched(const Sprite& sprite, std::vector<Collision>& all);
    void forget_first_begun();
    void tell_programs();
};

/// Whether things in these rooms can meet.
inline bool rooms_fit(std::string_view a, std::string_view b) {
    return Audience::in_room(a, b) || Audience::in_room(b, a);
}
inline bool can_be_held(const Sprite& sprite) { return sprite.state.solidity == Solidity::SOLID && !sprite.parent; }
/// Nothing but its own speed concerns it.
inline bool can_glide(const Sprite& sprite) {
    const SpriteState& state = sprite.state;
    return !sprite.parent && sprite.children.empty() && !sprite.looks && !sprite.ends && !state.ticks_left &&
           !state.pin && !state.limit && !state.ik && state.solidity != Solidity::SOLID;
}
/// Whether the other's tag is among those that hold the one.
inline bool lists(const Sprite& one, const Sprite& other) {
    return !other.state.tag.empty() && std::ranges::count(one.state.solid_tags, other.state.tag);
}
Audience audience_of(const Sprite& sprite);
/// How far a sprite has come in this step.
Point movement(const Sprite& sprite);

std::vector<RunningCommand> start_commands(const SpriteWorld::World& world, const BehaviorDefinition& behavior,
                                           const BehaviorParams& given);
std::string bound_text(const TextValue& text, const BehaviorDefinition& behavior, const BehaviorParams& given);

const ImageInfo::Boxes* find_slice(const ImageInfo& image, std::string_view name);
std::array<double, 6> rotation_basis(double x, double y, double z);

}  // namespace vorex
