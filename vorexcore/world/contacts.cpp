// Which things touch, what their collision handlers hear of it, and what programs can ask.
#include <algorithm>

#include "vorexcore/value/letters.h"
#include "vorexcore/world/slopes.h"
#include "vorexcore/world/world.h"

namespace vorex {
namespace {

CollisionBox widened(const CollisionBox& box, double by = touching_within) {
    return {box.x1 - by, box.y1 - by, box.x2 + by, box.y2 + by};
}

/// Nothing but two corners are near each other.
bool meet_at_corner(const CollisionBox& a, const CollisionBox& b) {
    return !overlap(a.x1, a.x2, b.x1, b.x2) && !overlap(a.y1, a.y2, b.y1, b.y2);
}

/// Something that a sprite touches.
struct Found {
    Found(const WorldBoundary& boundary, Edge edge, bool holds = false)
        : number(boundary.number), boundary(&boundary), edge(edge), holds(holds) {}
    Found(const Sprite& sprite, Edge edge, bool holds = false)
        : number(sprite.id), sprite(&sprite), edge(edge), holds(holds) {}

    std::uint64_t number;
    const WorldBoundary* boundary = nullptr;
    const Sprite* sprite = nullptr;
    Edge edge;
    bool holds;  // the sprite, in this step
};

/// The side of the other thing that the box has passed the least.
Edge met_edge(const CollisionBox& box, const CollisionBox& other) {
    const double passed[] = {box.y2 - other.y1, other.y2 - box.y1, box.x2 - other.x1, other.x2 - box.x1};
    return Edge(std::ranges::min_element(passed) - passed);
}

/// Calls `found` with each edge of a boundary that the box touches.
template <class Visit>
void touched_edges(const WorldBoundary& one, const CollisionBox& box, Visit found) {
    const CollisionBox& other = one.box;
    if (!overlap(box, other)) return;
    if (one.boundary.enclosure) {
        const double beyond[] = {other.y1 - box.y1, box.y2 - other.y2, other.x1 - box.x1, box.x2 - other.x2};
        for (const Edge side : {Edge::TOP, Edge::BOTTOM, Edge::LEFT, Edge::RIGHT})
            if (beyond[std::size_t(side)] > equal_within) found(side);
        return;
    }
    if (!one.boundary.slope) return found(met_edge(box, other));
    const SlopeCorner corner = *one.boundary.slope;
    const double beyond = -gap_to_line(other, corner, box);
    if (beyond <= equal_within) return;
    // The line stands in for the two sides that aren't solid.
    Edge met = Edge::SLOPE;
    double least = beyond;
    const double passed[] = {box.y2 - other.y1, other.y2 - box.y1, box.x2 - other.x1, other.x2 - box.x1};
    for (const Edge side : {Edge::TOP, Edge::BOTTOM, Edge::LEFT, Edge::RIGHT})
        if (at_solid_corner(corner, side) && passed[std::size_t(side)] < least) {
            least = passed[std::size_t(side)];
            met = side;
        }
    found(met);
}

/// In ascending order. What holds a sprite counts for that alone, however it lies there otherwise.
std::vector<Found> in_order(std::vector<Found> all) {
    if (all.size() < 2) return all;
    std::ranges::stable_sort(all, {}, &Found::number);  // so what holds it comes first
    const auto repeats = [](const Found& a, const Found& b) { return a.number == b.number && a.holds && !b.holds; };
    all.erase(std::unique(all.begin(), all.end(), repeats), all.end());
    return all;
}

std::vector<Found> touched_boundaries(SpriteWorld::World& world, const Sprite& sprite) {
    std::vector<Found> all;
    if (!sprite.collides()) return all;
    for (const Hold& hold : sprite.holds)
        if (hold.boundary) all.emplace_back(*hold.boundary, hold.edge, true);
    const CollisionBox wide = widened(sprite.box);
    const bool solid = sprite.state.solidity == Solidity::SOLID;
    world.boundary_grid.near(wide, [&](const WorldBoundary& one) {
        ++world.glances;
        if (one.boundary.one_way || !world.holds_for(one, sprite)) return;
        // A floor or a wall may be made of many pieces, and the sprite passes the corners of each.
        if (solid && one.boundary.solid && meet_at_corner(sprite.box, one.box)) return;
        touched_edges(one, wide, [&](Edge edge) { all.emplace_back(one, edge); });
    });
    return in_order(std::move(all));
}

std::vector<Found> touched_sprites(SpriteWorld::World& world, const Sprite& sprite) {
    std::vector<Found> all;
    for (const Hold& hold : sprite.holds)
        if (const Sprite* other = hold.sprite ? world.find(*hold.sprite) : nullptr)
            all.emplace_back(*other, hold.edge, true);
    const CollisionBox box = sprite.box, wide = widened(box);
    std::size_t effort = 0;
    world.grid.near(wide, [&](const Sprite& other) {
        ++world.glances;
        const CollisionBox there = other.box;
        if (&other == &sprite || !overlap(wide, there) || other.state.one_way != OneWayFace::NONE ||
            !rooms_fit(sprite.state.room, other.state.room))
            return;
        const bool listed = lists(sprite, other) || lists(other, sprite);
        if (!listed && !overlap(box, there)) return;
        Edge edge = met_edge(wide, there);
        if (listed && meet_at_corner(box, there)) {  // which counts when it stops the other one, as on slopes
            const auto stops = std::ranges::find(other.holds, std::optional(sprite.id), &Hold::sprite);
            if (stops == other.holds.end()) return;
            edge = opposite(stops->edge);
        }
        if (outlines_meet(sprite, other, listed ? touching_within : 0, &effort)) all.emplace_back(other, edge);
    });
    world.glances += effort / 4;
    return in_order(std::move(all));
}

SpriteContact contact_with_sprite(const Found& found) { return {found.sprite->id, found.sprite->birth}; }

BoundaryContact contact_with_boundary(const Sprite& sprite, const Found& found) {
    const bool solid = found.boundary->boundary.solid && sprite.state.solidity == Solidity::SOLID;
    return {found.boundary->boundary.tag, solid ? std::optional(found.edge) : std::nullopt};
}

/// Remembers what a sprite touches, and answers what it didn't touch in the last step.
template <class Contact, class Make>
std::vector<const Found*> renew(std::vector<Contact>& known, const std::vector<Found>& found, Make contact_with) {
    std::vector<const Found*> begun;
    if (found.empty()) return known.clear(), begun;
    std::vector<std::pair<Contact, const Found*>> now;  // the first of each contact, in the order of the contacts
    for (const Found& one : found) now.emplace_back(contact_with(one), &one);
    if (!std::ranges::is_sorted(now)) std::ranges::sort(now);
    const auto same = [](const auto& a, const auto& b) { return a.first == b.first; };
    now.erase(std::unique(now.begin(), now.end(), same), now.end());
    auto before = known.cbegin();
    for (const auto& [contact, one] : now) {
        while (before != known.cend() && *before < contact) ++before;
        if (before == known.cend() || *before != contact) begun.push_back(one);
    }
    known.clear();
    for (auto& [contact, one] : now) known.push_back(std::move(contact));
    std::ranges::sort(begun);
    return begun;
}

/// Whether two lists in ascending order have something in common.
bool any_in_both(const std::vector<SpriteContact>& contacts, const std::vector<SpriteId>& sprites) {
    if (contacts.size() < sprites.size())
        return std::ranges::any_of(contacts,
                                   [&](const auto& one) { return std::ranges::binary_search(sprites, one.other); });
    return std::ranges::any_of(
        sprites, [&](SpriteId id) { return std::ranges::binary_search(contacts, id, {}, &SpriteContact::other); });
}

constexpr std::array all_sides{Edge::TOP, Edge::BOTTOM, Edge::LEFT, Edge::RIGHT};

}  // namespace

std::string_view edge_name(Edge edge) {
    constexpr std::string_view names[] = {"TOP", "BOTTOM", "LEFT", "RIGHT", "SLOPE"};
    return names[std::size_t(edge)];
}

void SpriteWorld::World::find_contacts(Sprite& sprite) {
    const auto begin = [&](const std::vector<const Found*>& new_ones) {
        for (const Found* one : new_ones) begun.push_back({&sprite, one->boundary, one->sprite, one->edge});
        if (begun.size() > 10 * most_waiting) forget_first_begun();
    };
    Contacts& known = sprite.contacts;
    const auto with_boundary = [&](const Found& found) { return contact_with_boundary(sprite, found); };
    const auto boundaries = touched_boundaries(*this, sprite);
    begin(renew(known.boundaries, boundaries, with_boundary));
    const auto others = touched_sprites(*this, sprite);
    begin(renew(known.sprites, others, contact_with_sprite));
}

/// Adds those with handlers that sleep and may have met something or lost it. False: none has handlers.
bool SpriteWorld::World::add_sleepers(std::vector<Sprite*>& concerned) {
    const std::size_t sleepers = handlers.size() - concerned.size();
    if (!sleepers) return false;
    // They meet only what is awake, or was when they met it.
    std::vector<SpriteId> stirred;
    bool all = sleepers < awake.size();
    if (!all) {
        for (const Awake& one : awake) stirred.push_back(one.id);
        for (auto gone = removed_at.rbegin(); gone != removed_at.rend() && gone->first + 1 >= tick; ++gone)
            stirred.push_back(gone->second);
        std::ranges::sort(stirred);
        const std::size_t before = glances.so_far();
        for (const Awake& one : awake) {
            if (!one.sprite) continue;
            if (glances.so_far() - before > 4 * sleepers + 1000) {  // all of them cost less
                all = true;
                break;
            }
            grid.near(widened(one.sprite->box), [&](Sprite& other) {
                ++glances;
                if (other.handles && !other.awake) other.was_met = true;
            });
        }
    }
    for (Sprite* sprite : handlers)
        if (!sprite->awake && (std::exchange(sprite->was_met, false) || all || sprite->overlooked ||
                               any_in_both(sprite->contacts.sprites, stirred)))
            concerned.push_back(sprite);
    return true;
}

void SpriteWorld::World::find_contacts(std::vector<Sprite*> concerned) {
    if (handlers.empty()) return;
    if (add_sleepers(concerned) || !awake_sorted) std::ranges::sort(concerned, {}, &Sprite::id);
    if (std::exchange(some_overlooked, false)) std::ranges::stable_partition(concerned, &Sprite::overlooked);
    glances.begin_part();
    each_searching(concerned, [&](Sprite& sprite) {
        sprite.overlooked = !glances.take(sprite, [&] { find_contacts(sprite); });
        some_overlooked = some_overlooked || sprite.overlooked;
    });
    tell_programs();
}

/// Those that the last ones would push out of their program's list.
void SpriteWorld::World::forget_first_begun() {
    std::array<std::size_t, 256> left;
    left.fill(most_waiting);
    const auto first = std::remove_if(begun.rbegin(), begun.rend(), [&](const Begun& one) {
        std::size_t& more = left[one.sprite->state.owner];
        return more == 0 || (--more, false);
    });
    begun.erase(begun.begin(), first.base());
}

/// Of what has begun in this step.
void SpriteWorld::World::tell_programs() {
    if (begun.empty()) return;
    if (begun.size() > most_waiting) forget_first_begun();
    const std::shared_ptr<void> due = std::make_shared<char>();
    handlers_due.emplace_back(tick, due);
    std::map<std::pair<SpriteId, std::int64_t>, std::shared_ptr<void>> under_way;
    for (const CollisionPhase phase : {CollisionPhase::On, CollisionPhase::After})
        for (const Begun& one : begun) {
            std::vector<std::string> called;
            for (const RunningCommand& command : one.sprite->commands)
                if (auto* collision = command.get<run::Collision>(); collision && collision->phase == phase)
                    called.push_back(collision->handler);
            if (called.empty()) continue;
            const Sprite* other = one.other;
            CollisionRecord record{.index_a = one.sprite->id,
                                   .index_b = other ? std::int64_t(other->id) : -1,
                                   .tag_a = one.sprite->state.tag,
                                   .tag_b = other ? other->state.tag : one.boundary->boundary.tag,
                                   .edge = one.edge,
                                   .impact_vx = one.sprite->impact.x,
                                   .impact_vy = one.sprite->impact.y,
                                   .handlers = std::move(called),
                                   .keeps_places = due};
            if (other && other->handles && other->state.owner != one.sprite->state.owner) {
                if (phase == CollisionPhase::On) {
                    record.under_way = std::make_shared<char>();
                    under_way[{record.index_a, record.index_b}] = record.under_way;
                } else if (const auto first = under_way.find({other->id, record.index_a}); first != under_way.end()) {
                    record.waits_for = first->second;
                    record.waits_until = tick + (rate + 9) / 10;
                }
            }
            wait_for_turn(data(one.sprite->state.owner).waiting.collisions, std::move(record));
        }
    begun.clear();
}

// ---- asking ----

bool SpriteWorld::sprites_collide(SpriteId a, SpriteId b) const {
    const std::scoped_lock held(lock);
    const Sprite *first = world->find(a), *second = world->find(b);
    return first && second && overlap(first->box, second->box) && outlines_meet(*first, *second);
}

std::optional<SpriteId> SpriteWorld::first_colliding(SpriteId id, std::string_view tag) const {
    const std::scoped_lock held(lock);
    const Sprite* sprite = world->find(id);
    if (!sprite) return {};
    const CollisionBox box = sprite->box;
    std::optional<SpriteId> first;
    world->grid.near(box, [&](const Sprite& other) {
        if (&other != sprite && other.state.tag == tag && (!first || other.id < *first) && overlap(box, other.box) &&
            outlines_meet(*sprite, other))
            first = other.id;
    });
    return first;
}

void SpriteWorld::World::add_boundaries_touched(const Sprite& sprite, std::vector<Collision>& all) {
    const auto with_boundary = [&](const Found& found) { return contact_with_boundary(sprite, found); };
    const auto found = touched_boundaries(*this, sprite);
    std::vector<BoundaryContact> none;
    for (const Found* one : renew(none, found, with_boundary))
        all.push_back({sprite.id, -1, one->boundary->boundary.tag, std::string(edge_name(one->edge))});
}

std::optional<SpriteWorld::Touch> SpriteWorld::touching(SpriteId id, std::string_view edge_text,
                                                        std::optional<std::string_view> tag) const {
    const std::string name = upper_case(edge_text);
    const auto asked = std::ranges::find(all_sides, name, edge_name);
    if (asked == all_sides.end()) return {};
    const Edge own = *asked;
    const bool upright = own == Edge::TOP || own == Edge::BOTTOM;
    const std::scoped_lock held(lock);
    const Sprite* sprite = world->find(id);
    if (!sprite) return {};

    const CollisionBox box = sprite->box;
    CollisionBox reach = box;  // only that side is widened: a thing round the corner doesn't count
    reach.*side_of(own) += own == Edge::TOP || own == Edge::LEFT ? -touching_within : touching_within;
    const auto against = [&](const std::string& tag_there, double at_side) {
        const Transform at = transform(*sprite);
        const Point origin = sprite->origin();
        Point snap{at.x - origin.x * sprite->frame_size.x * sprite->state.scale.x,
                   at.y - origin.y * sprite->frame_size.y * sprite->state.scale.y};
        (upright ? snap.y : snap.x) += at_side - box.*side_of(own);
        return Touch{tag_there, snap};
    };

    const WorldBoundary* nearest = nullptr;
    double side = 0;
    world->boundary_grid.near(reach, [&](const WorldBoundary& one) {
        if (!one.boundary.solid || (tag && one.boundary.tag != *tag) || (nearest && nearest->number < one.number) ||
            !world->holds_for(one, *sprite))
            return;
        const Boundary& boundary = one.boundary;
        const Edge wanted = boundary.enclosure ? own : opposite(own);
        touched_edges(one, reach, [&](Edge met) {
            const bool line = met == Edge::SLOPE && upright && is_floor(*boundary.slope) == (own == Edge::BOTTOM);
            if (!line && (met != wanted || (boundary.one_way && Edge(*boundary.one_way) != met))) return;
            nearest = &one;
            side = line ? line_at(one.box, *boundary.slope, box) : one.box.*side_of(met);
        });
    });
    if (nearest) return against(nearest->boundary.tag, side);

    const Sprite* other = nullptr;
    world->grid.near(reach, [&](const Sprite& one) {
        const SpriteState& state = one.state;
        const bool listed = lists(*sprite, one);
        if (&one == sprite || (tag && state.tag != *tag) || (other && other->id < one.id) ||
            state.solidity == Solidity::GHOST || !one.collides() || !(listed || state.solidity == Solidity::SOLID) ||
            !rooms_fit(sprite->state.room, state.room))
            return;
        const CollisionBox there = one.box;
        if (!overlap(reach, there) || met_edge(reach, there) != opposite(own)) return;
        if (state.one_way == OneWayFace::NONE || Edge(state.one_way) == opposite(own)) other = &one;
    });
    if (!other) return {};
    return against(other->state.tag, other->box.*side_of(opposite(own)));
}

}  // namespace vorex
