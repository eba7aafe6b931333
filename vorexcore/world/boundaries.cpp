#include "vorexcore/world/boundaries.h"

#include "vorexcore/value/letters.h"
#include "vorexcore/world/slopes.h"
#include "vorexcore/world/world.h"

namespace vorex {

void SpriteWorld::World::boundaries_changed() {
    for (auto& [id, sprite] : sprites) {
        sprite.holds.clear();
        if (sprite.state.solidity == Solidity::SOLID || sprite.handles) touch(sprite);
    }
}

void SpriteWorld::World::add_boundary(ProgramSlot program, Boundary boundary) {
    const auto [left, right] = std::minmax(boundary.x1, boundary.x2);
    const auto [top, bottom] = std::minmax(boundary.y1, boundary.y2);
    const CollisionBox box{left, top, right, bottom};
    WorldBoundary& added = boundaries.emplace_back(std::move(boundary), box, program, ++boundaries_added);
    boundary_grid.place(added, box);
}

void SpriteWorld::add_boundaries(ProgramSlot program, std::vector<Boundary> boundaries) {
    const std::scoped_lock held(lock);
    for (Boundary& boundary : boundaries) world->add_boundary(program, std::move(boundary));
    if (!boundaries.empty()) world->boundaries_changed();
}

void SpriteWorld::delete_boundaries(ProgramSlot program, std::string_view tag) {
    const std::scoped_lock held(lock);
    world->remove_boundaries(
        [&](const WorldBoundary& one) { return one.program == program && one.boundary.tag == tag; });
}

void SpriteWorld::clear_boundaries(ProgramSlot program) {
    const std::scoped_lock held(lock);
    world->remove_boundaries([&](const WorldBoundary& one) { return one.program == program; });
}

// ---- what a boundary may be ----

std::optional<BoundaryFault> boundary_fault(const Boundary& boundary) {
    if (boundary.face_entry && !(boundary.slope && boundary.one_way)) return BoundaryFault::FACE_ENTRY_ALONE;
    if (boundary.one_way) {
        if (!boundary.solid) return BoundaryFault::ONE_WAY_WITHOUT_SOLID;
        if (boundary.enclosure) return BoundaryFault::ONE_WAY_ENCLOSURE;
        if (boundary.slope && at_solid_corner(*boundary.slope, Edge(*boundary.one_way)))
            return BoundaryFault::ONE_WAY_AGAINST_SLOPE;
    } else if (boundary.enclosure && boundary.slope) {
        return BoundaryFault::ENCLOSURE_WITH_SLOPE;
    }
    return {};
}

std::variant<std::vector<Boundary>, BoundaryEntryFault> boundaries_from_file(const BoundariesFile& file,
                                                                             const std::string& room) {
    constexpr std::string_view corners[] = {"NE", "NW", "SE", "SW"};
    std::vector<Boundary> all;
    for (const BoundaryEntry& entry : file.boundaries) {
        Boundary boundary{
            .tag = entry.tag, .room = room, .layer = entry.layer, .solid = entry.solid, .enclosure = entry.enclosure};
        std::tie(boundary.x1, boundary.y1, boundary.x2, boundary.y2) = std::tuple_cat(entry.rect);
        if (entry.slope && !entry.slope->empty()) {
            const auto corner = std::ranges::find(corners, upper_case(*entry.slope));
            if (corner == std::end(corners)) return BoundaryEntryFault{entry.tag, *entry.slope};
            if (entry.enclosure) return BoundaryEntryFault{entry.tag, {}};
            boundary.slope = SlopeCorner(corner - corners);
        }
        all.push_back(std::move(boundary));
    }
    return all;
}

}  // namespace vorex
