// What must hold between any two operations on the world, for tests to ask after each step.
//
// A sprite's flags say in a bit what would take long to find out. Each has one place that sets it:
//
//   flag          is set by              and means
//   awake         touch; a step's end    it stands in `awake`, at `awake_at`
//   runs          note_commands          at least when one of its commands does something
//   looks, ends   note_commands          exactly when a command changes its look, or an attachment has a last tick
//   handles       note_commands          exactly when it has a collision handler; then it is in `handlers`
//   is_polygon    set_up                 it has a polygon in place of an image, and is in `polygons`
//   exact         set_velocity           until the next step has moved it
//   pulled        pin_and_limit, bend    until the next step begins
//   steady        glide                  only counts while it glides
//   look_changed  whatever changes more than its place, without telling it    until the next step tells it
//   for_all       tell_of_children, tell_again, hear_early                    the same
//   missed        a step that tells it   until one has told its whole look to all who see it
//   place_due     a statement moves it   until the command that tells of it is made
//   stuck         hold_alone             it had no turn to be moved, since its program's sprites lie on a heap
//   overlooked    find_contacts          the same for its contacts
//   knows_place   transform, moved       what it hangs on hasn't moved since, nor has it
//
// Who changes a sprite from outside a step calls `touch`, which wakes it with all that hangs on it and ends its
// gliding. Who moves it calls `place_in_grid`, too.
#include <stdexcept>

#include "vorexcore/world/world.h"

namespace vorex {
namespace {

class Check {
public:
    explicit Check(SpriteWorld::World& world) : world(world) {}

    void all() {
        awake();
        for (auto& [id, sprite] : world.sprites) {
            about = id;
            holds(sprite.id == id, "has another number");
            flags(sprite);
            links(sprite);
            place(sprite);
            if (!sprite.awake) asleep(sprite);
        }
        about = {};
        holds(world.handlers.size() == handlers, "`handlers` has a sprite without any");
        holds(world.polygons.size() == polygons, "`polygons` has a sprite that is none");
    }

private:
    void holds(bool condition, const char* otherwise) const {
        if (condition) return;
        throw std::logic_error((about ? "Sprite " + std::to_string(*about) + ": " : "The world: ") + otherwise);
    }

    void awake() {
        std::size_t flagged = 0, listed = 0;
        for (const auto& [id, sprite] : world.sprites) flagged += sprite.awake;
        const SpriteWorld::World::Awake* before = nullptr;
        for (std::size_t i = 0; i < world.awake.size(); ++i) {
            const auto& one = world.awake[i];
            about = one.id;
            holds(!world.awake_sorted || !before || before->id < one.id, "isn't in its order among those awake");
            before = &one;
            if (!one.sprite) continue;
            ++listed;
            holds(world.find(one.id) == one.sprite, "is awake and gone");
            holds(one.sprite->awake && one.sprite->awake_at == i, "doesn't know its place among those awake");
            holds(!one.glides || can_glide(*one.sprite), "glides though more than its own speed concerns it");
        }
        about = {};
        holds(flagged == listed, "a sprite is awake that a step wouldn't find");
    }

    void flags(Sprite& sprite) {
        bool runs = false, looks = false, handles = false;
        for (const RunningCommand& command : sprite.commands) {
            runs = runs || !command.rests();
            looks = looks || command.looks();
            handles = handles || command.get<run::Collision>();
        }
        holds(sprite.runs || !runs, "has a command that runs, and doesn't know");
        holds(sprite.looks == looks, "doesn't know whether its commands change its look");
        holds(sprite.handles == handles, "doesn't know whether it has handlers");
        holds(sprite.handles == world.handlers.contains(&sprite), "isn't among those with handlers, or is without any");
        holds(sprite.handles || (sprite.contacts.sprites.empty() && sprite.contacts.boundaries.empty()),
              "has contacts, of which nobody would hear");
        holds(sprite.is_polygon == bool(sprite.state.polygon), "doesn't know whether it is a polygon");
        holds(sprite.is_polygon == world.polygons.contains(&sprite), "isn't among the polygons, or is none");
        handlers += sprite.handles;
        polygons += sprite.is_polygon;
    }

    void links(const Sprite& sprite) const {
        holds(sprite.state.parent == (sprite.parent ? std::optional(sprite.parent->id) : std::nullopt),
              "has another parent than its record says");
        holds(!sprite.parent || sprite.parent->children.at(sprite.among_children) == &sprite,
              "isn't where it should be among its parent's children");
        holds(world.data(sprite.state.owner).sprites.at(sprite.among_programs) == &sprite,
              "isn't where it should be among its program's sprites");
        for (const Sprite* child : sprite.children) holds(child->parent == &sprite, "has a child with another parent");
        if (sprite.parent && sprite.knows_place && !sprite.children.empty()) {
            const SpriteWorld::Transform known = sprite.place, now = transform(sprite);
            holds(known.x == now.x && known.y == now.y && known.angle == now.angle, "stands elsewhere than it knows");
            holds(!sprite.parent->parent || sprite.parent->knows_place,
                  "knows its place, and what it hangs on doesn't");
        }
        std::size_t above = 0;
        for (const Sprite* one = sprite.parent; one; one = one->parent)
            holds(++above < world.sprites.size(), "hangs on itself");
        const auto& runs = world.data(sprite.state.owner).runs;
        const auto run = runs.find(sprite.id);
        holds(sprite.pattern == (run == runs.end() ? nullptr : run->second),
              "has a pattern that its program won't run");
    }

    void place(const Sprite& sprite) const {
        const CollisionBox &box = sprite.box, &area = sprite.in_grid.area;
        holds(box.x1 >= area.x1 && box.y1 >= area.y1 && box.x2 <= area.x2 && box.y2 <= area.y2,
              "is out of its place in the grid");
        for (const Hold& by : sprite.holds)
            holds(!by.boundary || by.boundary->set->in_force, "is held by a boundary that is gone");
        int found = 0;
        world.grid.near(box, [&](const Sprite& other) { found += &other == &sprite; });
        holds(found == 1, "isn't found in the grid");
    }

    /// Nothing would happen to it if it were awake.
    void asleep(const Sprite& sprite) const {
        holds(!sprite.runs && !sprite.exact && !sprite.pulled && !sprite.state.ticks_left,
              "sleeps though it would move");
        holds(sprite.state.vx == 0 && sprite.state.vy == 0 && sprite.state.vz == 0, "sleeps with a velocity");
        holds(!sprite.parent || !sprite.parent->awake, "sleeps on a parent that is awake");
        const SpriteWorld::Transform at = transform(sprite);
        const double off = std::abs(box_at(sprite, {at.x, at.y}).x1 - sprite.box.x1);
        holds(off <= equal_within + 1e-6 * std::abs(at.x), "has its box elsewhere than itself");
    }

    SpriteWorld::World& world;
    std::optional<SpriteId> about;
    std::size_t handlers = 0, polygons = 0;
};

}  // namespace

void SpriteWorld::verify() const {
    const std::scoped_lock held(lock);
    Check(*world).all();
}

}  // namespace vorex
