// The inside of the sprite world, for the files of this folder alone. Whoever touches it holds the world's lock.
#pragma once
#include <array>
#include <cmath>
#include <list>
#include <map>
#include <unordered_map>
#include <unordered_set>

#include "vorexcore/world/grid.h"
#include "vorexcore/world/running.h"
#include "vorexcore/world/sprite_world.h"

namespace vorex {

constexpr double equal_within = 0.001;  // pixels
constexpr double touching_within = 1;

/// What behaviours show in place of a sprite's own values while they run.
struct Cover {
    std::optional<std::string> image;
    std::optional<std::uint32_t> frame;
    std::optional<Place> origin;
    std::optional<std::array<double, 4>> bbox;
    std::shared_ptr<const GfxCommand::SetSpriteShader> shader;
    bool blinked_out = false;
};

/// One meeting of a sprite that has handlers with another thing; it lasts while each step finds it again.
struct Contact {
    std::optional<SpriteId> other;  // none: a boundary
    std::string tag;                // of the boundary
    std::optional<Edge> edge;       // only where each edge counts as a contact of its own

    bool same(const Contact& with) const { return other == with.other && edge == with.edge && tag == with.tag; }
};

struct WorldBoundary {
    Boundary boundary;
    CollisionBox box;
    ProgramSlot program;
    std::uint64_t number;  // in the order in which they were added
    std::uint64_t seen = 0;
    CellRange cells;
};

/// What a solid sprite lay against when the last step ended.
struct Support {
    bool top = false;
    std::optional<std::uint64_t> slope;  // the boundary's number
    std::optional<SpriteId> sprite;      // on whose top it stands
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
    double fade = 0;
};

struct Sprite {
    SpriteId id = 0;
    SpriteState state;  // its own values; the velocity is the last step's
    std::unique_ptr<Cover> cover;

    Vector momentum;
    bool exact = false;  // VELOCITY: the next step moves it by the momentum alone
    Vector swing;        // how far BOSCILLATE and BSHAKE hold it from its place
    std::vector<Attachment> attachments;
    struct Swing {
        std::string behavior;
        std::size_t command;
        std::uint32_t tick;
    };
    std::vector<Swing> swings;  // how far PERSISTENT ones had come when they were taken off
    std::shared_ptr<PatternRun> pattern;

    Sprite* parent = nullptr;
    std::vector<Sprite*> children;

    // In a step.
    Place from;     // in the world: where it stood when the step began, or was placed
    Vector impact;  // the velocity before anything held it
    std::vector<Hold> holds;
    Support support;
    std::vector<Contact> contacts;

    // What players know.
    Place told;
    double told_angle = 0, told_elevation = 0;
    std::shared_ptr<const GfxCommand::SetSpriteShader> told_shader;
    bool look_changed = false, unsent = false, appears = false;

    // Bookkeeping.
    Place frame_size{32, 32};  // of what it shows
    bool runs = false;         // a command of its behaviours still does something
    bool pulled = false;       // a constraint moved something in the last step
    bool handles = false;      // a behaviour has a collision handler
    bool touched = false;      // a statement changed it since the last step
    bool awake = false;
    std::size_t awake_at = 0;  // its place among those
    std::uint64_t seen = 0;
    CellRange cells;

    const std::string& image() const { return cover && cover->image ? *cover->image : state.image; }
    std::optional<std::uint32_t> frame() const { return cover && cover->frame ? cover->frame : state.frame; }
    const auto& shader() const { return cover && cover->shader ? cover->shader : state.shader; }
    Place origin() const { return cover && cover->origin ? *cover->origin : Place{state.origin_x, state.origin_y}; }
    const std::optional<std::array<double, 4>>& bbox() const { return cover && cover->bbox ? cover->bbox : state.bbox; }
};

struct Shape {
    std::vector<Place> points;
    std::vector<Sprite> runners;  // one for each point while a behaviour moves it
};

struct ProgramData {
    std::map<std::string, BehaviorPointer, std::less<>> behaviors;  // by their names in upper case
    std::map<std::string, PatternPointer, std::less<>> patterns;
    std::map<std::string, Shape, std::less<>> shapes;  // by exact name
    std::map<SpriteId, std::shared_ptr<PatternRun>> runs;
    TurnRecords waiting;
};

/// The numbers that are taken, so that free ones are found without asking for each.
class TakenNumbers {
public:
    TakenNumbers(SpriteId first, SpriteId end)
        : first(first), end(end), words((end - first + 63) / 64), cursor(first) {}
    bool covers(SpriteId id) const { return id >= first && id < end; }
    void set(SpriteId id, bool taken);
    std::size_t count() const { return taken_count; }
    /// The first free number from the cursor on, round the end if need be. The cursor moves onto it.
    std::optional<SpriteId> next();
    /// The next search begins behind the number found last.
    void pass() { cursor = cursor + 1 == end ? first : cursor + 1; }

private:
    SpriteId first, end;
    std::vector<std::uint64_t> words;
    SpriteId cursor;
    std::size_t taken_count = 0;
};

struct SpriteWorld::World {
    std::uint64_t tick = 0;
    unsigned rate = 60;

    std::unordered_map<SpriteId, Sprite> sprites;
    std::unordered_map<SpriteId, ProgramSlot> reserved;
    TakenNumbers own_numbers{0, first_particle}, particle_numbers{first_particle, first_local};
    TakenNumbers* band(SpriteId id);
    std::vector<Sprite*> awake;  // a removed one leaves a gap
    bool awake_sorted = true;
    Grid<Sprite> grid;
    std::unordered_set<Sprite*> handlers;  // the sprites that have collision handlers
    struct Begun {
        Sprite* sprite;
        CollisionRecord record;
    };
    std::vector<Begun> begun;  // contacts of this step

    std::list<WorldBoundary> boundaries;
    Grid<WorldBoundary> boundary_grid;
    std::uint64_t boundaries_added = 0;

    struct Image {
        ImageInfo info;
        bool freed = false;  // kept for the sprites that still show it
    };
    std::map<std::string, Image, std::less<>> images;
    std::array<std::unique_ptr<ProgramData>, 256> programs;
    std::uint64_t shapes_made = 0;

    // ---- sprites: sprite_world.cpp ----
    Sprite* find(SpriteId id);
    Sprite* find_for(ProgramSlot program, SpriteId id);  // none when the program may not change it
    bool may_change(ProgramSlot program, SpriteId id) const;
    ProgramData& data(ProgramSlot program);
    Sprite& create(ProgramSlot program, SpriteId id);
    void remove(Sprite& sprite);
    /// It takes part in the next step, with all that hangs on it.
    void wake(Sprite& sprite);
    void touch(Sprite& sprite);
    /// After anything that moves its box.
    void place_in_grid(Sprite& sprite);
    void link(Sprite& child, Sprite* parent, bool rigid);
    /// MOVE SPRITE.
    void move(Sprite& sprite, Place in_world);
    /// After a new record was filled in.
    void set_up(Sprite& sprite);
    /// Players have heard where it is and how it is turned.
    void told(Sprite& sprite);

    // ---- images: images.cpp ----
    const ImageInfo* image(std::string_view name);
    void know_frame_size(Sprite& sprite);
    struct FrameData {
        std::vector<std::uint32_t> frames, durations_ms;
        ImageInfo::Boxes boxes;
    };
    /// The frames of an ANIMATE with what it asks of them.
    FrameData frame_data(const std::string& image, const BehaviorCmd::Animate& animate) const;

    // ---- steps: step.cpp ----
    void begin_step(StepResult& result);
    void finish_step(StepResult& result);
    /// All that it passes in this step belongs to its place in the grid.
    void place_swept(Sprite& sprite);
    bool busy(const Sprite& sprite) const;

    // ---- boundaries.cpp ----
    template <class Gone>
    void remove_boundaries(Gone gone) {
        bool some = false;
        for (auto one = boundaries.begin(); one != boundaries.end();) {
            if (!gone(*one)) {
                ++one;
                continue;
            }
            some = true;
            boundary_grid.remove(*one);
            one = boundaries.erase(one);
        }
        if (some) boundaries_changed();
    }
    /// Whatever they may have held or met looks again.
    void boundaries_changed();

    // ---- queries.cpp ----
    std::vector<SpriteId> sorted_ids() const;

    // ---- behaviours: behaviors.cpp ----
    BehaviorPointer behavior(ProgramSlot program, std::string_view key);
    std::optional<BehaviorRefusal> refusal(const Sprite* sprite, const BehaviorDefinition* behavior,
                                           const BehaviorParams& params) const;
    void attach(Sprite& sprite, std::string_view name, const BehaviorPointer& behavior, const BehaviorParams& params,
                std::optional<std::uint64_t> last_tick = {});
    /// By its name in upper case, or all; false when there was nothing.
    bool detach(Sprite& sprite, std::optional<std::string_view> key);
    /// For a statement, after which no momentum is left behind.
    std::optional<GfxSpriteUpdate> take_off(ProgramSlot program, SpriteId id, std::optional<std::string_view> key);
    void keep_swings(Sprite& sprite, const Attachment& attachment);
    void take_back_swing(Sprite& sprite);
    void note_commands(Sprite& sprite);

    // ---- patterns: patterns.cpp ----
    void start_run(Sprite& sprite, PatternPointer pattern, BehaviorParams params);
    bool end_run(Sprite& sprite);

    // ---- looks: looks.cpp ----
    void run_looks(Sprite& sprite);
    void cover(Sprite& sprite);
    GfxSpriteUpdate display(const Sprite& sprite) const;

    // ---- motion: motion.cpp ----
    void run_motion(Sprite& sprite);

    // ---- constraints.cpp ----
    void pin_and_limit(Sprite& sprite);
    void bend(Sprite& tip);

    // ---- solids.cpp, contacts.cpp ----
    bool holds_for(const WorldBoundary& boundary, const Sprite& sprite) const;
    void hold(Sprite& sprite);
    void find_contacts();
    void find_contacts(Sprite& sprite);
};

/// Whether things in these rooms can meet.
inline bool rooms_fit(std::string_view a, std::string_view b) {
    return Audience::in_room(a, b) || Audience::in_room(b, a);
}
Audience audience_of(const Sprite& sprite);
/// How far a sprite has come in this step.
Place movement(const Sprite& sprite);

const ImageInfo::Boxes* find_slice(const ImageInfo& image, std::string_view name);
std::array<double, 6> rotation_basis(double x, double y, double z);

// ---- places: places.cpp ----

using Transform = SpriteWorld::Transform;
Transform transform(const Sprite& sprite);
/// A place in the world as the sprite's own: the offset from its parent.
Place to_own(const Sprite& sprite, Place in_world);
Place turned(Place by, double degrees);
/// The collision box when the anchor stands at a place in the world.
CollisionBox box_at(const Sprite& sprite, Place at);
CollisionBox box_of(const Sprite& sprite);

}  // namespace vorex
