/*
 * Brings a program's boundaries into the world and takes them out again. New ones are grouped by
 * tag into sets before the work on the world begins. When adding, each boundary is in the grid
 * before put_in_force; when removing, put_in_force comes before the grid lets go of them. The grid
 * work pauses after each boundary but the switch doesn't, so no pause falls between two sets
 * changing over.
 */
#include "vorexcore/world/boundaries.h"

#include "vorexcore/value/letters.h"
#include "vorexcore/world/slopes.h"
#include "vorexcore/world/world.h"

namespace vorex {

void SpriteWorld::World::prepare(const BoundarySets& sets, Work& held) {
    for (const auto& set : sets) {
        data(set->program).boundaries.emplace(set->tag, set);
        for (WorldBoundary& one : set->all) {
            boundary_grid.place(one, one.box);
            held.pause();
        }
    }
}

void SpriteWorld::World::take_from_grid(const BoundarySets& sets, Work& held) {
    for (const auto& set : sets)
        for (WorldBoundary& one : set->all) {
            boundary_grid.remove(one);
            held.pause();
        }
}

// Flips the sets, then touches the sprites that may be concerned. If a set has held something, the
// holds of every sprite are gone through, near or not, because a Hold leads to its boundary and
// through that to the set.
void SpriteWorld::World::put_in_force(const BoundarySets& sets, bool in_force) {
    std::size_t count = 0;
    bool some_held = false;
    for (const auto& set : sets) {
        set->in_force = in_force;
        count += set->all.size();
        some_held = some_held || set->has_held;
    }
    if (!count) return;
    const auto look_again = [&](ProgramSlot program, Sprite& sprite) {
        const bool concerned = sprite.state.solidity == Solidity::SOLID || sprite.handles;
        if (concerned && (program == 0 || program == sprite.state.owner)) touch(sprite);
    };
    const ProgramSlot program = sets.front()->program;
    // With 800 sprites, 100 boundaries are looked up in the grid one by one, while 101 make a
    // single pass over all sprites.
    const bool all = count > sprites.size() / 8;
    if (all || some_held)
        each_sprite([&](Sprite& sprite) {
            std::erase_if(sprite.holds, [](const Hold& by) { return by.boundary && !by.boundary->set->in_force; });
            if (all) look_again(program, sprite);
        });
    if (all) return;
    std::vector<Sprite*> near;
    for (const auto& set : sets)
        for (const WorldBoundary& one : set->all) {
            const CollisionBox& box = one.box;
            grid.near({box.x1 - 2, box.y1 - 2, box.x2 + 2, box.y2 + 2}, [&](Sprite& one) { near.push_back(&one); });
        }
    for (Sprite* sprite : near) look_again(program, *sprite);
}

void SpriteWorld::add_boundaries(ProgramSlot program, std::vector<Boundary> boundaries) {
    // Claims a run of numbers under a short lock: with 5 added so far, 3 new ones get 5, 6 and 7,
    // and the next call begins at 8.
    auto [number, in_grid] = [&] {
        const std::scoped_lock held(lock);
        return std::pair(std::exchange(world->boundaries_added, world->boundaries_added + boundaries.size()),
                         world->boundary_grid.size());
    }();
    constexpr std::size_t many = 1000;
    NearbyGrid<WorldBoundary>::Table table(boundaries.size() < many ? 1 : in_grid + boundaries.size());
    World::BoundarySets sets;
    std::map<std::string, BoundarySet*> by_tag;
    std::map<std::string, std::size_t> counts;
    // Counted beforehand so that each set can reserve its full size: the grid is handed references
    // to the elements, which must not move.
    for (const Boundary& boundary : boundaries) ++counts[boundary.tag];
    for (Boundary& boundary : boundaries) {
        BoundarySet*& set = by_tag[boundary.tag];
        if (!set) {
            set = sets.emplace_back(std::make_shared<BoundarySet>(program, boundary.tag)).get();
            set->all.reserve(counts[boundary.tag]);
        }
        const auto [left, right] = std::minmax(boundary.x1, boundary.x2);
        const auto [top, bottom] = std::minmax(boundary.y1, boundary.y2);
        const CollisionBox box{left, top, right, bottom};
        set->all.push_back({std::move(boundary), box, set, number++});
    }
    Work held(*this);
    world->boundary_grid.use(table);
    world->prepare(sets, held);
    world->put_in_force(sets, true);
}

void SpriteWorld::remove_boundaries(ProgramSlot program, std::optional<std::string_view> tag) {
    World::BoundarySets gone;  // until the lock is free, since giving back their memory takes time, too
    Work held(*this);
    gone = world->take_boundaries(program, tag, [](const auto&) { return true; });
    world->put_in_force(gone, false);
    world->take_from_grid(gone, held);
}

}  // namespace vorex
