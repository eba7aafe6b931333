// The one world of a running game: every sprite, whoever's program placed it.
//
// Each operation takes the world's lock for itself and calls nothing outside while it holds it. Those that only
// programs call leave the world to others for a while after long work: see `Work`. Operations that change a sprite name
// the program that asks. They do nothing and answer false when there is no such sprite or it belongs to another
// program; `may_change` tells beforehand.
#pragma once
#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <variant>
#include <vector>

#include "vorexchannel/fair_mutex.h"
#include "vorexcore/exec/scenes.h"
#include "vorexcore/world/basics.h"
#include "vorexcore/world/behaviors.h"
#include "vorexcore/world/patterns.h"
#include "vorexcore/world/rigs.h"
#include "vorexgfx-protocol/commands.h"

namespace vorex {

class ProgramTurn;
struct Boundary;
struct BoundarySet;
struct ImageInfo;
struct LookSettings;
struct PolygonLook;
struct SceneSnapshot;
struct Sprite;
struct SpriteState;
struct StepResult;
struct TurnRecords;
enum Teller : unsigned;

class SpriteWorld {
public:
    struct World;  // its inside

    /// The program in slot 0 has a screen only where it plays alone.
    explicit SpriteWorld(bool host_has_screen = false);
    ~SpriteWorld();

    // ---- time ----

    /// Moves everything by one tick and tells what players must hear.
    StepResult step();
    /// The same while programs run. `send` is called without the lock.
    void step(const std::function<void(const StepResult&)>& send);
    /// Returns when the steps so far have been sent: what is sent then has the last word.
    void wait_until_sent() const;
    /// Odd from a step's beginning until it has been sent, and higher with each.
    std::uint64_t stage() const { return steps_stage; }
    /// For tests: throws when the world's inside contradicts itself.
    void verify() const;
    std::uint64_t tick() const;
    /// Ticks a second, at first 60.
    unsigned behavior_rate() const;
    /// Only the host's counts; the others' must lie in the range all the same. False: not from 1 to 240.
    bool set_behavior_rate(ProgramSlot program, std::int64_t rate);

    // ---- numbers and rights ----

    static constexpr SpriteId first_particle = 100'000, first_local = 200'000, first_polygon = 400'000;
    /// Whether players may hear of a sprite's changes, and not only its program's own.
    static constexpr bool is_shared(SpriteId sprite, bool synced) { return sprite < first_particle || synced; }
    static constexpr SpriteId polygon_count = 512;

    /// Whether the program may enable this number or change its sprite: it owns it or nobody does.
    bool may_change(ProgramSlot program, SpriteId sprite) const;
    bool is_enabled(SpriteId sprite) const;
    /// A free number of the games' own, kept for the program until the sprite is removed; none when all are taken.
    std::optional<SpriteId> reserve_free_slot(ProgramSlot program);
    /// The same without keeping it.
    std::optional<SpriteId> next_free_sprite();

    // ---- life ----

    struct NewSprite {
        std::string image = {};
        std::optional<std::uint32_t> frame = {};
        double x = 0, y = 0;
        std::uint8_t layer = 0;
        std::optional<std::string> room = {};  // of the open WITH ROOM block
    };
    enum class Enabled : std::uint8_t { REFUSED, WAS_THERE, CREATED };
    /// Makes the sprite the program's. One that is already there stays as it is.
    Enabled enable_sprite(ProgramSlot program, SpriteId sprite, const NewSprite& values);
    /// Puts an enabled sprite at a place in the world, with another image.
    bool update_placed_sprite(ProgramSlot program, SpriteId sprite, std::string image, double x, double y,
                              std::optional<std::uint32_t> frame);
    /// Answers what players must be told. Nobody has that command before the sprite is gone, since telling them earlier
    /// would leave it on their screens.
    /// `errand`: the run of game code that asks for it.
    std::optional<GfxCommand::DisableSprite> disable_sprite(ProgramSlot program, SpriteId sprite,
                                                            std::uint64_t errand = 0);

    struct Particle {
        std::string image = {}, tag = {};
        std::uint32_t ticks_to_live = 0;
        std::uint8_t layer = 0;
        double x = 0, y = 0;
        bool synced = false;  // the game's settings say PARTICLES
        std::string room = {};
    };
    /// None when every number of the band is taken; `particle_count` tells how many live.
    std::optional<SpriteId> spawn_particle(ProgramSlot program, const Particle& values);
    std::size_t particle_count() const;

    /// Takes away some of the sprites of a program that has ended, and answers who saw them.
    std::vector<std::pair<SpriteId, Audience>> remove_sprites(ProgramSlot program, std::size_t most);
    /// Takes away all that it has.
    void remove_program(ProgramSlot program);

    // ---- changes ----

    /// Sets plain fields: `edit` gets the sprite's record and must only assign. Place, links, room and behaviours have
    /// operations of their own.
    template <class Edit>
    bool change_sprite(ProgramSlot program, SpriteId sprite, Edit edit) {
        const Change change(*this, program, sprite);
        if (!change.state) return false;
        edit(*change.state);
        return true;
    }
    /// Takes a place in the world.
    bool move_sprite(ProgramSlot program, SpriteId sprite, double x, double y);
    /// The anchor. A picture moves so that the anchor stays; a polygon stays where it is.
    bool set_origin(ProgramSlot program, SpriteId sprite, Point origin);
    /// It moves exactly that far in the next step, and keeps the momentum.
    bool set_velocity(ProgramSlot program, SpriteId sprite, double vx, double vy);
    /// SCALETO: nothing happens when the sprite's natural size is unknown.
    bool scale_sprite_to(ProgramSlot program, SpriteId sprite, double width, double height);
    /// Velocity, momentum, caps, rotation and flips.
    bool reset_sprite(ProgramSlot program, SpriteId sprite);
    /// SYNC with a room or "", or NOSYNC.
    bool set_room(ProgramSlot program, SpriteId sprite, bool synced, std::optional<std::string> room);
    /// It goes along with its player.
    void enter_room(ProgramSlot program, SpriteId sprite, const std::string& room);
    /// Keeps the sprite where it is on the screen. A link that would close a ring changes nothing.
    bool set_parent(ProgramSlot program, SpriteId sprite, std::optional<SpriteId> parent, bool rigid);

    // ---- asking ----

    std::optional<SpriteState> sprite_state(SpriteId sprite) const;
    struct Transform {
        double x = 0, y = 0, angle = 0;
    };
    /// Place and angle in the world, through the parents.
    std::optional<Transform> world_transform(SpriteId sprite) const;
    struct PlacedBox {
        double left = 0, top = 0, width = 0, height = 0;
        bool visible = false;
    };
    /// The drawn rectangle, without rotation.
    std::optional<PlacedBox> placed_box(SpriteId sprite) const;
    /// What queries of its place need.
    struct Outline {
        PlacedBox drawn;
        std::string image;
        std::optional<std::uint32_t> frame;
        std::optional<std::array<double, 4>> bbox;  // as fractions of `drawn`
    };
    /// Or as it last was, for a second after anything but the errand that asks has removed it: nobody can know what
    /// another program, thread or handler is about to remove.
    std::optional<Outline> outline(SpriteId sprite, std::uint64_t errand) const;
    std::optional<Audience> sprite_audience(SpriteId sprite) const;
    std::uint8_t layer_of(SpriteId sprite) const;  // 0 without a sprite
    struct OnLayer {
        SpriteId sprite;
        Point at;
    };
    /// Of those that the player in that room hears of, in ascending order.
    std::vector<OnLayer> places_on_layer(std::uint8_t layer, ProgramSlot player, std::string_view room) const;
    /// All that players see of it: as an update, and as the command for a player who comes later.
    std::optional<GfxSpriteUpdate> display_record(SpriteId sprite) const;
    std::optional<GfxCommand::SetSprite> set_sprite_record(SpriteId sprite) const;
    /// The same as a statement tells it that has set this.
    std::optional<GfxCommand::SetSprite> set_sprite_record(SpriteId sprite, Teller teller,
                                                           const LookSettings& set) const;
    /// The shader that it wears now, its own or a behaviour's.
    std::optional<GfxCommand::SetSpriteShader> sprite_shader(SpriteId sprite) const;

    /// What players must hear when a statement has changed a sprite and tells of it with this command, and the room in
    /// which they hear it: nothing when an update or SET SPRITE would only say what they know. When threads change a
    /// sprite at the same time, whoever tells last tells how it is.
    struct News {
        std::string room;  // "": everyone
        GfxCommand command;
    };
    std::vector<News> news(SpriteId sprite, GfxCommand command) const;
    /// For news that may have crossed a step's: the next step tells the whole sprite once more.
    void tell_again(SpriteId sprite);

    std::size_t sprite_count() const;
    // Numbers in ascending order.
    std::vector<SpriteId> sprites() const;
    std::vector<SpriteId> sprites_with_tag(std::string_view tag) const;
    std::vector<SpriteId> sprites_with_image(std::string_view image) const;
    std::vector<SpriteId> sprites_on_layer(std::uint8_t layer) const;
    std::vector<SpriteId> sprites_of_program(ProgramSlot program) const;
    std::vector<SpriteId> room_sprites(std::string_view room) const;

    /// SPRITECOLLISION: whether the boxes of both overlap now.
    bool sprites_collide(SpriteId a, SpriteId b) const;
    /// The lowest sprite with that tag whose box overlaps this one's.
    std::optional<SpriteId> first_colliding(SpriteId sprite, std::string_view tag) const;
    struct Collision {
        SpriteId a;
        std::int64_t b;         // -1: a boundary
        std::string tag, edge;  // of a boundary
    };
    /// FOR COLLISIONS: the sprites that overlap now, and then, if asked for, those that touch a boundary. There may be
    /// millions of pairs, and the world goes on while they are worked out.
    std::vector<Collision> collisions(bool with_boundaries) const;
    struct Touch {
        std::string tag;
        Point snap;  // left and top of the drawn rectangle when the box lies exactly against the thing
    };
    /// What the sprite's own edge (TOP, BOTTOM, LEFT or RIGHT in any letter case) lies against.
    std::optional<Touch> touching(SpriteId sprite, std::string_view edge, std::optional<std::string_view> tag) const;

    // ---- images: by exactly that name, else by that name in any letter case ----

    void set_image(std::string name, ImageInfo image, ProgramSlot program = 0);
    /// The program has freed it. It stays known while another program has it loaded or any sprite shows it.
    void forget_image(std::string_view name, ProgramSlot program = 0);
    std::optional<ImageInfo> image(std::string_view name) const;
    std::optional<std::pair<std::uint32_t, std::uint32_t>> image_size(std::string_view name) const;
    /// The box of a slice, named in any letter case, on one frame.
    std::optional<std::array<double, 4>> image_bbox(std::string_view name, std::string_view slice,
                                                    std::uint32_t frame) const;
    std::vector<std::string> image_slices(std::string_view name) const;

    // ---- behaviours: names in any letter case ----

    /// The commands and defaults of the included behaviours come first.
    std::optional<BehaviorRefusal> define_behavior(ProgramSlot program, std::string_view name,
                                                   std::span<const std::string> includes,
                                                   std::vector<BehaviorCmd> commands, BehaviorParams defaults);
    BehaviorPointer behavior_definition(ProgramSlot program, std::string_view name) const;
    std::vector<std::string> behavior_names(ProgramSlot program) const;  // sorted
    /// Whether `add_behavior` would refuse; without a sprite, for a shape or a particle to come.
    std::optional<BehaviorRefusal> check_behavior(ProgramSlot program, std::optional<SpriteId> sprite,
                                                  std::string_view name, const BehaviorParams& params) const;
    std::optional<BehaviorRefusal> add_behavior(ProgramSlot program, SpriteId sprite, std::string_view name,
                                                const BehaviorParams& params);
    /// Or all of them, and with the last one the momentum. Answers the sprite as players see it when something was
    /// taken off.
    std::optional<GfxSpriteUpdate> remove_behavior(ProgramSlot program, SpriteId sprite,
                                                   std::optional<std::string_view> name = {});
    /// The names on a sprite, as attached.
    std::vector<std::string> sprite_behaviors(SpriteId sprite) const;

    // ---- patterns: names in any letter case ----

    /// The missing include, or none when the pattern is defined.
    std::optional<std::string> pattern_define(ProgramSlot program, std::string name,
                                              std::span<const std::string> includes, std::vector<PatternRunStep> steps,
                                              bool loop);
    PatternPointer pattern_lookup(ProgramSlot program, std::string_view name) const;
    std::vector<std::string> pattern_names(ProgramSlot program) const;  // sorted
    /// Starts in the program's turn after the next step. False: not defined, or not the program's sprite.
    bool set_pattern(ProgramSlot program, SpriteId sprite, std::string_view name, BehaviorParams params);
    bool remove_pattern(ProgramSlot program, SpriteId sprite);
    /// The name of the running pattern as declared.
    std::optional<std::string> sprite_pattern(SpriteId sprite) const;

    // ---- boundaries ----

    /// All of them or, after a refusal elsewhere, none: they are added in one go.
    void add_boundaries(ProgramSlot program, std::vector<Boundary> boundaries);
    /// Those with that tag, or all.
    void remove_boundaries(ProgramSlot program, std::optional<std::string_view> tag = {});

    // ---- shapes: a program's MUTATIONs that the world moves ----

    using Points = std::vector<Point>;
    void insert_mutation(ProgramSlot program, std::string name, Points points);
    /// Stores a shape under a name of its own and answers that.
    std::string new_mutation(ProgramSlot program, Points points);
    /// A new shape, or new points for one that is not in use. In use it keeps its number of points; false: it differs.
    bool set_mutation_points(ProgramSlot program, std::string_view name, Points points);
    /// With the pose of the first polygon that is bound to it.
    std::optional<Points> mutation_points(ProgramSlot program, std::string_view name) const;
    std::optional<BehaviorRefusal> add_mutation_behavior(ProgramSlot program, std::string_view shape,
                                                         std::string_view behavior, const BehaviorParams& params);
    std::optional<std::string> mutation_behavior_name(ProgramSlot program, std::string_view shape) const;
    void clear_mutation_behaviors(ProgramSlot program, std::string_view shape);
    void release_mutation(ProgramSlot program, std::string_view name);

    // ---- polygons: sprites that are drawn from a shape ----

    /// Makes the sprite if need be, and puts it where the shape's points are.
    bool bind_polygon(ProgramSlot program, SpriteId sprite, std::string shape, PolygonLook look);
    /// Gives a new particle these points, their middle at its place.
    bool shape_particle(ProgramSlot program, SpriteId sprite, Points points, PolygonLook look);
    bool set_polygon_look(ProgramSlot program, SpriteId sprite, PolygonLook look);
    /// The polygon as it stands; none for any other sprite.
    std::optional<GfxCommand::SetPolygon> set_polygon_record(SpriteId sprite) const;
    /// What must follow that, unless the polygon has always been opaque.
    std::optional<GfxCommand::SetSpriteAlpha> polygon_alpha(SpriteId sprite) const;

    // ---- files ----

    /// A sprite with all that hangs on it and the definitions that they use, or why they can't be written.
    std::variant<RigFile, std::string> save_rig(SpriteId sprite) const;
    /// Defines its behaviours and patterns and makes its sprites, all or nothing. Answers the sprites, the root first.
    std::variant<std::vector<SpriteId>, RigRefusal> load_rig(ProgramSlot program, Rig rig);

    // ---- scenes: see exec/scenes.h ----

    /// All that the program itself has in the world.
    std::shared_ptr<const SceneSnapshot> begin_scene(ProgramSlot program) const;
    struct SceneEnd {
        std::vector<GfxCommand::DisableSprite> gone;  // from the world, or from the room where players have seen it
        std::vector<SpriteId> restored;               // players get `EnableSprite` and `SetSprite` for each
    };
    /// Takes away what the program has made since and puts the rest back as it was. What `others` names stays as it is,
    /// and without them also what no sprite shows.
    SceneEnd end_scene(ProgramSlot program, const SceneSnapshot& before, std::uint64_t errand = 0,
                       const Scenes::Things* others = nullptr);

    // ---- a program's turn after a step ----

    /// Frame events, collision handlers, patterns, render callbacks.
    void take_turn(ProgramSlot program, ProgramTurn& turn);
    /// Whether records or patterns wait for it.
    bool needs_turn(ProgramSlot program);
    /// What handlers have yet to hear, which then no longer waits.
    TurnRecords take_records(ProgramSlot program);

private:
    class PatternRunner;
    /// Holds the lock for work that may be long. If others had to wait for that, the world is theirs for as long
    /// afterwards.
    class Work {
    public:
        explicit Work(const SpriteWorld& world) : held(world.lock) {}
        ~Work() { leave(); }
        /// Where others may find the world as it is: lets them, if they wait.
        void pause();

    private:
        void leave();
        std::unique_lock<FairMutex> held;
    };
    /// Holds the lock while a sprite's record changes.
    class Change {
    public:
        Change(SpriteWorld& world, ProgramSlot program, SpriteId id);
        ~Change();
        SpriteState* state = nullptr;
        Sprite* sprite = nullptr;

    private:
        SpriteWorld& world;
        double rotation = 0;
        const GfxCommand::SetSpriteShader* shader = nullptr;
        Work held;
    };

    std::vector<std::shared_ptr<BoundarySet>> missing_boundaries(const SceneSnapshot& before) const;
    template <class Fits>
    std::vector<SpriteId> all_that(Fits fits) const;
    template <class Answer>
    auto about(SpriteId id, Answer answer) const;

    mutable FairMutex lock;
    std::atomic<std::uint64_t> sendings{0};  // odd while a step's result is sent; no lock, since senders take their own
    std::atomic<std::uint64_t> steps_stage = 0;
    std::unique_ptr<World> world;
};

}  // namespace vorex
