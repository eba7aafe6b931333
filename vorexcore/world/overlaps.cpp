// Which sprites overlap. Where many lie on a heap there are millions of pairs, so the world's lock is only held while
// the boxes are copied.
#include "vorexcore/world/world.h"

namespace vorex {
namespace {

/// A sprite as it stood when somebody asked.
struct Standing {
    SpriteId id = 0;
    CollisionBox box = {};
    bool is_polygon = false;
    std::optional<Collider> collider = {};  // only where there are polygons
    GridPlace in_grid = {};

    bool overlaps(const Standing& other) const {
        return overlap(box, other.box) &&
               (!(is_polygon || other.is_polygon) || colliders_meet(*collider, *other.collider));
    }
};

}  // namespace

std::vector<SpriteWorld::Collision> SpriteWorld::collisions(bool with_boundaries) const {
    std::vector<Standing> all(sprite_count());  // the system gives much memory slowly, so that comes before the lock
    {
        const Work held(*this);
        all.resize(world->sprites.size());
        auto one = all.begin();
        world->each_sprite([&](const Sprite& sprite) {
            if (!sprite.collides()) return;
            one->id = sprite.id;
            one->box = sprite.box;
            one->is_polygon = sprite.is_polygon;
            if (!world->polygons.empty()) one->collider = collider_of(sprite);
            ++one;
        });
        all.erase(one, all.end());
    }
    std::ranges::sort(all, {}, &Standing::id);
    std::vector<Collision> with_boundary;
    if (with_boundaries) {
        Work held(*this);
        for (const Standing& one : all) {
            if (const Sprite* sprite = world->find(one.id)) world->add_boundaries_touched(*sprite, with_boundary);
            held.pause();
        }
    }

    NearbyGrid<Standing> grid;
    for (Standing& one : all) grid.place(one, one.box);
    std::vector<SpriteId> others;
    std::vector<Collision> found;
    for (const Standing& one : all) {
        others.clear();
        grid.near(one.box, [&](const Standing& other) {
            if (other.id > one.id && one.overlaps(other)) others.push_back(other.id);
        });
        std::ranges::sort(others);
        for (const SpriteId other : others) found.push_back({one.id, other, {}, {}});
    }
    std::ranges::move(with_boundary, std::back_inserter(found));
    return found;
}

}  // namespace vorex
