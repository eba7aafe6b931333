// Which things touch, what their collision handlers hear of it, and what programs can ask.
#include <algorithm>

#include "vorexcore/value/letters.h"
#include "vorexcore/world/slopes.h"
#include "vorexcore/world/world.h"

namespace vorex {
namespace {

bool overlap(const CollisionBox& a, const CollisionBox& b) {
    return a.x1 < b.x2 && b.x1 < a.x2 && a.y1 < b.y2 && b.y1 < a.y2;
}
CollisionBox widened(const CollisionBox& box, double by = touching_within) {
    return {box.x1 - by, box.y1 - by, box.x2 + by, box.y2 + by};
}

/// Nothing but two corners are near each other.
bool meet_at_corner(const CollisionBox& a, const CollisionBox& b) {
    const auto apart = [](double a1, double a2, double b1, double b2) {
        return a1 >= b2 - equal_within || b1 >= a2 - equal_within;
    };
    return apart(a.x1, a.x2, b.x1, b.x2) && apart(a.y1, a.y2, b.y1, b.y2);
}

/// Something that a sprite touches.
struct Found {
    const WorldBoundary* boundary;
    const Sprite* sprite;
    Edge edge;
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
        const bool crossed[] = {box.y1<other.y1, box.y2> other.y2, box.x1<other.x1, box.x2> other.x2};
        for (const Edge side : {Edge::TOP, Edge::BOTTOM, Edge::LEFT, Edge::RIGHT})
            if (crossed[std::size_t(side)]) found(side);
        return;
    }
    if (!one.boundary.slope) return found(met_edge(box, other));
    const SlopeCorner corner = *one.boundary.slope;
    const double beyond = -gap_to_line(other, corner, box);
    if (beyond <= 0) return;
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

std::vector<Found> touched_boundaries(SpriteWorld::World& world, const Sprite& sprite) {
    std::vector<Found> all;
    if (!sprite.collides()) return all;
    for (const Hold& hold : sprite.holds)
        if (hold.boundary) all.push_back({hold.boundary, nullptr, hold.edge});
    const std::size_t held = all.size();
    const CollisionBox wide = widened(sprite.box);
    const bool solid = sprite.state.solidity == Solidity::SOLID;
    world.boundary_grid.near(wide, [&](const WorldBoundary& one) {
        if (one.boundary.one_way || !world.holds_for(one, sprite)) return;
        // A floor or a wall may be made of many pieces, and the sprite passes the corners of each.
        if (solid && one.boundary.solid && meet_at_corner(sprite.box, one.box)) return;
        if (std::any_of(all.begin(), all.begin() + held, [&](const Found& by) { return by.boundary == &one; })) return;
        touched_edges(one, wide, [&](Edge edge) { all.push_back({&one, nullptr, edge}); });
    });
    if (all.size() > 1) std::ranges::stable_sort(all, {}, [](const Found& found) { return found.boundary->number; });
    return all;
}

std::vector<Found> touched_sprites(SpriteWorld::World& world, const Sprite& sprite) {
    std::vector<Found> all;
    for (const Hold& hold : sprite.holds)
        if (const Sprite* other = hold.sprite ? world.find(*hold.sprite) : nullptr)
            all.push_back({nullptr, other, hold.edge});
    const std::size_t held = all.size();
    const CollisionBox box = sprite.box, wide = widened(box);
    world.grid.near(wide, [&](const Sprite& other) {
        if (&other == &sprite || other.state.one_way != OneWayFace::NONE) return;
        const CollisionBox there = other.box;
        if (!overlap(wide, there) || !rooms_fit(sprite.state.room, other.state.room)) return;
        const bool listed = lists(sprite, other) || lists(other, sprite);
        if (listed ? meet_at_corner(box, there) : !overlap(box, there)) return;
        if (!outlines_meet(sprite, other, listed ? touching_within : 0)) return;
        if (std::any_of(all.begin(), all.begin() + held, [&](const Found& by) { return by.sprite == &other; })) return;
        all.push_back({nullptr, &other, met_edge(wide, there)});
    });
    if (all.size() > 1) std::ranges::stable_sort(all, {}, [](const Found& found) { return found.sprite->id; });
    return all;
}

Contact contact_with(const Sprite& sprite, const Found& found) {
    if (found.sprite) return {found.sprite->id, {}, {}, found.sprite->birth};
    const bool solid = found.boundary->boundary.solid && sprite.state.solidity == Solidity::SOLID;
    return {{}, found.boundary->boundary.tag, solid ? std::optional(found.edge) : std::nullopt};
}

bool among(const std::vector<Contact>& contacts, const Contact& one) {
    return std::ranges::find(contacts, one) != contacts.end();
}

constexpr std::array all_sides{Edge::TOP, Edge::BOTTOM, Edge::LEFT, Edge::RIGHT};

double CollisionBox::*side_of(Edge edge) {
    constexpr double CollisionBox::*sides[] = {&CollisionBox::y1, &CollisionBox::y2, &CollisionBox::x1,
                                               &CollisionBox::x2};
    return sides[std::size_t(edge)];
}

Edge opposite(Edge edge) {
    constexpr Edge others[] = {Edge::BOTTOM, Edge::TOP, Edge::RIGHT, Edge::LEFT, Edge::SLOPE};
    return others[std::size_t(edge)];
}

}  // namespace

std::string_view edge_name(Edge edge) {
    constexpr std::string_view names[] = {"TOP", "BOTTOM", "LEFT", "RIGHT", "SLOPE"};
    return names[std::size_t(edge)];
}

void SpriteWorld::World::find_contacts(Sprite& sprite) {
    std::vector<Contact> now;
    for (const auto& all : {touched_boundaries(*this, sprite), touched_sprites(*this, sprite)})
        for (const Found& found : all) {
            Contact contact = contact_with(sprite, found);
            if (among(now, contact)) continue;
            if (!among(sprite.contacts, contact)) {
                CollisionRecord record{.index_a = sprite.id,
                                       .tag_a = sprite.state.tag,
                                       .edge = found.edge,
                                       .impact_vx = sprite.impact.x,
                                       .impact_vy = sprite.impact.y};
                if (found.sprite) record.index_b = found.sprite->id;
                record.tag_b = found.sprite ? found.sprite->state.tag : found.boundary->boundary.tag;
                begun.push_back({&sprite, std::move(record)});
            }
            now.push_back(std::move(contact));
        }
    sprite.contacts = std::move(now);
}

void SpriteWorld::World::find_contacts(std::vector<Sprite*> concerned) {
    if (handlers.empty()) return;
    const std::size_t sleepers = handlers.size() - concerned.size();
    // Sleepers meet only what is awake, or was when they met it.
    const auto met = [this](const Contact& contact) {
        const Sprite* other = contact.other ? find(*contact.other) : nullptr;
        return contact.other && (!other || other->awake);
    };
    const bool few = sleepers < awake.size();
    if (sleepers)
        for (Sprite* sprite : handlers)
            if (!sprite->awake && (few || std::ranges::any_of(sprite->contacts, met))) concerned.push_back(sprite);
    if (!few)
        for (const Awake& one : awake)
            if (one.sprite)
                grid.near(widened(one.sprite->box), [&](Sprite& other) {
                    if (other.handles && !other.awake) concerned.push_back(&other);
                });
    if (sleepers || !awake_sorted) {
        std::ranges::sort(concerned, {}, &Sprite::id);
        concerned.erase(std::unique(concerned.begin(), concerned.end()), concerned.end());
    }
    each_searching(concerned, [this](Sprite& sprite) { find_contacts(sprite); });

    if (begun.empty()) return;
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
            CollisionRecord record = one.record;
            record.handlers = std::move(called);
            record.keeps_places = due;
            const Sprite* other = record.index_b < 0 ? nullptr : find(SpriteId(record.index_b));
            if (other && other->handles && other->state.owner != one.sprite->state.owner) {
                if (phase == CollisionPhase::On) {
                    record.under_way = std::make_shared<char>();
                    under_way[{record.index_a, record.index_b}] = record.under_way;
                } else if (const auto first = under_way.find({SpriteId(record.index_b), record.index_a});
                           first != under_way.end()) {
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

std::vector<std::pair<SpriteId, SpriteId>> SpriteWorld::touching_pairs() const {
    std::vector<std::pair<SpriteId, SpriteId>> pairs;
    const std::scoped_lock held(lock);
    for (const auto& [id, sprite] : world->sprites) {
        const CollisionBox box = sprite.box;
        world->grid.near(box, [&](const Sprite& other) {
            if (other.id > id && overlap(box, other.box) && outlines_meet(sprite, other))
                pairs.emplace_back(id, other.id);
        });
    }
    std::ranges::sort(pairs);
    return pairs;
}

std::vector<SpriteWorld::Collision> SpriteWorld::collisions_snapshot() const {
    std::vector<Collision> all;
    for (const auto& [a, b] : touching_pairs()) all.push_back({a, b, {}, {}});
    const std::scoped_lock held(lock);
    for (const SpriteId id : world->sorted_ids()) {
        const Sprite& sprite = *world->find(id);
        std::vector<Contact> contacts;
        for (const Found& found : touched_boundaries(*world, sprite))
            if (Contact contact = contact_with(sprite, found); !among(contacts, contact)) {
                all.push_back({id, -1, contact.tag, std::string(edge_name(found.edge))});
                contacts.push_back(std::move(contact));
            }
    }
    return all;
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
        Point snap{at.x - origin.x * sprite->frame_size.x * sprite->state.scale_x,
                   at.y - origin.y * sprite->frame_size.y * sprite->state.scale_y};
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
