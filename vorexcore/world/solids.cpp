// What stops a solid sprite: solid boundaries, and sprites whose tags it lists.
#include <limits>
#include <utility>

#include "vorexcore/world/slopes.h"
#include "vorexcore/world/world.h"

namespace vorex {
namespace {

constexpr double endless = std::numeric_limits<double>::infinity();
constexpr int most_waiting_to_hold = 50;   // each one takes some of the thread's stack
constexpr std::size_t patience = 1 << 20;  // for questions about one sprite

/// Something near that may hold the sprite.
struct Obstacle {
    CollisionBox box;
    Point moved;  // in this step
    const WorldBoundary* boundary = nullptr;
    const Sprite* sprite = nullptr;
    OneWayFace only = OneWayFace::NONE;

    const std::optional<SlopeCorner>& slope() const {
        static const std::optional<SlopeCorner> none;
        return boundary ? boundary->boundary.slope : none;
    }
    bool encloses() const { return boundary && boundary->boundary.enclosure; }
    Hold hold(Edge edge) const { return {edge, boundary, sprite ? std::optional(sprite->id) : std::nullopt}; }
    bool has(Edge face) const {
        if (encloses() || (only != OneWayFace::NONE && (slope() || Edge(only) != face))) return false;
        return !slope() || at_solid_corner(*slope(), face);
    }
    /// A slope ends in a tip, which is like a face for whoever reaches past it.
    bool has_tip_beside(const CollisionBox& one) const {
        if (!slope() || only != OneWayFace::NONE) return false;
        return is_floor(*slope()) ? one.y2 > box.y2 + equal_within : one.y1 < box.y1 - equal_within;
    }
};

CollisionBox shifted(const CollisionBox& box, Point by) {
    return {box.x1 + by.x, box.y1 + by.y, box.x2 + by.x, box.y2 + by.y};
}

bool contains(const CollisionBox& a, const CollisionBox& b) {
    return a.x1 <= b.x1 && a.y1 <= b.y1 && a.x2 >= b.x2 && a.y2 >= b.y2;
}

/// The nearest thing in one direction, and all that stands equally near.
struct Stop {
    double at;
    std::vector<Hold> holds;

    void consider(double where, Hold hold, bool nearer) {
        if (std::abs(where - at) <= equal_within) return holds.push_back(hold);
        if (!nearer) return;
        at = where;
        holds.assign(1, hold);
    }
};

/// Holds one sprite in one step. Each phase relies on those before it:
///
///   phase                   settles                                          since
///   find_boundaries         which `obstacles` there are, and where slopes    `from` and `to` are as the step wants
///   them
///                           may lead
///   find_sprites            the others, and who passes through it            whoever may hold it and isn't held by it
///                                                                            stands already
///   stop_sideways           x, and which low faces it climbs                 it is still at the height of `from`
///   stop_where_it_narrows   x on slopes                                      no wall is left on its way
///   stop_upright            y                                                there is room for it at that x
///   push_out                both, out of what it lay in from the start       the way itself has led into nothing
///   keep_enclosed           both                                             nothing else moves it after that
///   let_boundaries_win      the same anew, from where sprites have left it   only they may have pressed it into one
///   note_squeezers          who passes through it from now on                it stands
struct Holding {
    SpriteWorld::World& world;
    Sprite& sprite;
    SpriteState& state = sprite.state;
    CollisionBox from, to;
    std::vector<Obstacle> obstacles;
    CollisionBox searched;  // for sprites
    Point ride;             // how far what it stands on has carried it
    double lift = endless;  // the top of a low face that it climbs, coming from a slope
    double led = 0;         // how far slopes may lead it up or down
    double slant = 0;       // of the steepest ramp near it
    bool follows_ground = sprite.support.top || sprite.support.slope;
    std::vector<SpriteId> squeezers;  // that it lies inside because something leaves it no way out
    std::size_t tried = 0;            // how often something was asked whether it lies in the way
    // By edge, the last thing that did: it often lies in the next way, too.
    std::array<std::size_t, 4> last_covers{};

    bool may_stand_on(const Obstacle& slope, const CollisionBox& before) const {
        const SlopeCorner corner = *slope.slope();
        const double gap = gap_to_line(slope.box, corner, before);
        if (gap < -equal_within) return false;  // it was on the solid side
        if (!slope.boundary->boundary.face_entry || sprite.support.slope == slope.boundary->number) return true;
        const CollisionBox& box = slope.box;
        switch (slope.only) {
            case OneWayFace::TOP: return before.y2 <= box.y1 + equal_within;
            case OneWayFace::BOTTOM: return before.y1 >= box.y2 - equal_within;
            case OneWayFace::LEFT: return before.x2 <= box.x1 + equal_within;
            case OneWayFace::RIGHT: return before.x1 >= box.x2 - equal_within;
            case OneWayFace::NONE: break;
        }
        return true;
    }

    CollisionBox area_passed() const {
        const double below = std::max({std::abs(to.x1 - from.x1), led, slant * (from.x2 - from.x1)}) + 2;
        return {std::min(from.x1, to.x1) - 1, std::min(from.y1, to.y1) - 1 - led, std::max(from.x2, to.x2) + 1,
                std::max(from.y2, to.y2) + below};
    }
    void find_boundaries() {
        const double known = led + slant;
        world.boundary_grid.near(area_passed(), [&](WorldBoundary& one) {
            ++world.glances;
            if (!one.boundary.solid || !world.holds_for(one, sprite)) return;
            obstacles.push_back({one.box, {}, &one, nullptr, one.boundary.one_way.value_or(OneWayFace::NONE)});
            if (!one.boundary.slope) return;
            led = std::max(led, rise_over(one.box, std::abs(to.x1 - from.x1)));
            if (is_floor(*one.boundary.slope)) slant = std::max(slant, std::min(rise_over(one.box, 1), 2.));
        });
        // Who has nothing overhead doesn't lean, and needn't know what lies deep below.
        if (slant > 0 && std::ranges::none_of(obstacles, [&](const Obstacle& one) { return one.box.y2 <= from.y2; }))
            slant = 0;
        if (led + slant == known) return lean();
        obstacles.clear();  // there may be more where they lead
        find_boundaries();
    }
    /// Who walks on a ramp stands on one corner, and leans as the ramp does: a ceiling counts by the ground below it.
    /// So there is a way through a tunnel whose ceiling rises in steps with its floor.
    void lean() {
        if (slant == 0 || !(sprite.support.top || sprite.support.slope)) return;
        double left = endless, right = -endless;  // where it stands
        for (const Obstacle& one : obstacles) {
            const CollisionBox& box = one.box;
            if (one.encloses() || !overlap(from.x1, from.x2, box.x1, box.x2)) continue;
            const bool ramp = one.slope() && is_floor(*one.slope());
            if ((ramp ? line_at(box, *one.slope(), from) : box.y1) > from.y2 + equal_within) continue;
            // A statement may have moved it into a ramp.
            if ((ramp ? box.y2 : box.y1) < from.y2 - equal_within) continue;
            const double x1 = std::max(from.x1, box.x1), x2 = std::min(from.x2, box.x2);
            left = std::min(left, ramp && solid_right(*one.slope()) ? x2 : x1);
            right = std::max(right, ramp && !solid_right(*one.slope()) ? x1 : x2);
        }
        if (left > right) return;
        std::vector<Obstacle> met;
        bool leans = false;
        for (const Obstacle& one : obstacles)
            if (tried > patience || !hangs_clear(one, left, right))
                met.push_back(one);
            else
                leans = leans || overlap(from, one.box);
        if (to.y2 < from.y2 - equal_within) {
            if (!leans) return;
            to = shifted(to, {0, from.y2 - to.y2 + 2 * equal_within});  // there is no room for a jump
            bounce(&Vector::y, &SpriteState::vy, -1);
        }
        obstacles = std::move(met);
    }
    bool hangs_clear(const Obstacle& ceiling, double left, double right) {
        const CollisionBox& box = ceiling.box;
        const double x1 = std::max(box.x1, std::min(from.x1, to.x1)), x2 = std::min(box.x2, std::max(from.x2, to.x2));
        if (ceiling.slope() || !ceiling.has(Edge::BOTTOM) || box.y2 > from.y2 || !overlap(x1, x2, box.x1, box.x2))
            return false;
        // It leans away from where it stands, not into a wall there.
        if (box.y2 > from.y1 + slant * std::max({0., x1 - right, left - x2}) + equal_within) return false;
        double ground = endless;
        for (const Obstacle& one : obstacles)
            if (!one.encloses() && one.box.y2 > box.y2 + equal_within && overlap(x1, x2, one.box.x1, one.box.x2))
                ground = std::min(ground, one.slope() ? line_at(one.box, *one.slope(), {x1, 0, x2, 0}) : one.box.y1);
        tried += obstacles.size();
        return ground < endless && ground - box.y2 >= from.y2 - from.y1 - equal_within;
    }

    static bool can_hold(const Sprite& sprite, const Sprite& other) {
        return &other != &sprite && lists(sprite, other) && other.state.solidity != Solidity::GHOST &&
               other.collides() && rooms_fit(sprite.state.room, other.state.room);
    }
    void find_sprites() {
        if (state.solid_tags.empty()) return;
        const std::size_t boundaries = obstacles.size();
        std::vector<Sprite*> first;  // they may hold this one, which doesn't hold them
        searched = area_passed();
        world.grid.near(searched, [&](Sprite& one) {
            ++world.glances;
            if (!can_hold(sprite, one)) return;
            const bool is_due = one.awake && one.held_in != world.tick && can_be_held(one),
                       is_mutual = can_be_held(one) && lists(one, sprite);
            if (is_due && !is_mutual && world.waiting_to_hold < most_waiting_to_hold) return first.push_back(&one);
            Obstacle found{one.box, movement(one), nullptr, &one, one.state.one_way};
            if (lay_in(found) && (is_squeezed(sprite, one) || is_squeezed(one, sprite)))
                return squeezers.push_back(one.id);
            // Of two that hold each other, the first is stopped by the place where the other stood. So that place is
            // free, and the other is stopped on its way from there, unless something has pressed the first one into it.
            const bool holds_it = is_mutual && sprite.collides() && state.one_way == OneWayFace::NONE;
            if (holds_it && is_due) {
                found.box = shifted(found.box, {-found.moved.x, -found.moved.y});
                found.moved = {};
                // Whatever carries this one carries it too if it stands on this one. Others may have lifted it already.
                const Sprite* carrier = one.support.sprite ? world.find(*one.support.sprite) : nullptr;
                if (carrier == &sprite)
                    found.box = shifted(found.box, found.moved = ride);
                else if (carrier && carrier->held_in == world.tick)
                    found.box.y1 += std::min(movement(*carrier).y, 0.);
            } else if (holds_it && !overlap(from, one.box)) {
                found.moved = {};
            }
            obstacles.push_back(found);
        });
        if (first.empty()) return;
        // Those have only been moved. Where they really stand shows once they are held.
        ++world.waiting_to_hold;
        for (Sprite* one : first) world.hold(*one);
        --world.waiting_to_hold;
        obstacles.erase(obstacles.begin() + std::ptrdiff_t(boundaries), obstacles.end());
        squeezers.clear();
        find_sprites();
    }
    /// Whether one has been pressed against something by the other, which now passes through it.
    static bool is_squeezed(const Sprite& one, const Sprite& by) {
        return std::ranges::binary_search(one.support.squeezers, by.id);
    }

    /// Whether it did so when the step began.
    bool lay_in(const Obstacle& one) const { return overlap(shifted(from, one.moved), one.box); }

    void meet_obstacles() {
        stop_sideways();
        stop_where_it_narrows();
        stop_upright();
        push_out();
        keep_enclosed();
    }

    /// Sprites may have pushed it anywhere. Boundaries have the last word: it goes that way again, among them alone.
    /// Whether that brings it elsewhere.
    bool let_boundaries_win() {
        if (std::ranges::none_of(sprite.holds, [](const Hold& hold) { return bool(hold.sprite); })) return false;
        std::vector<Obstacle> met = std::exchange(obstacles, {});
        follows_ground = false;
        find_boundaries();
        const CollisionBox pushed_to = to;
        meet_obstacles();
        // What it was pushed against on its way doesn't hold it here.
        tried += sprite.holds.size() * met.size();
        std::erase_if(sprite.holds, [&](const Hold& hold) {
            return std::ranges::any_of(
                met, [&](const Obstacle& one) { return is_it(one, hold) && !lies_at(one, hold.edge); });
        });
        obstacles = std::move(met);
        return to != pushed_to;
    }
    /// What has come into it, since it couldn't give way, passes through it from now on.
    void note_squeezers(bool is_pressed) {
        // In a heap it lies in others from the start, and goes on leaving them.
        const bool in_heap =
            std::ranges::any_of(obstacles, [&](const Obstacle& one) { return one.sprite && lay_in(one); });
        if (in_heap && !is_pressed) return;
        if (!in_heap && !contains(searched, to)) {  // there may be others
            obstacles.clear();
            squeezers.clear();
            find_sprites();
        }
        for (const Obstacle& one : obstacles)
            if (one.sprite && one.only == OneWayFace::NONE && overlap(to, one.box)) squeezers.push_back(one.sprite->id);
    }
    static bool is_it(const Obstacle& one, const Hold& hold) {
        return hold.sprite ? one.sprite && one.sprite->id == *hold.sprite : one.boundary == hold.boundary;
    }
    bool lies_at(const Obstacle& one, Edge face) const {
        return one.encloses() || face == Edge::SLOPE ||
               std::abs(to.*side_of(opposite(face)) - one.box.*side_of(face)) <= equal_within;
    }

    /// Faces LEFT and RIGHT, at the height where the step began.
    void stop_sideways() {
        Stop right{endless, {}}, left{-endless, {}};
        for (const Obstacle& one : obstacles) {
            const CollisionBox before = shifted(from, one.moved), &box = one.box;
            if (one.encloses()) {
                if (!overlap(from, box)) continue;
                const double end = std::max(box.x2, from.x2), start = std::min(box.x1, from.x1);
                if (to.x2 > end + equal_within) right.consider(end, one.hold(Edge::RIGHT), end < right.at);
                if (to.x1 < start - equal_within) left.consider(start, one.hold(Edge::LEFT), start > left.at);
                continue;
            }
            // What comes into it past a corner shoves it aside, not into the ground.
            if (!overlap(before.y1, before.y2, box.y1, box.y2) && !overlap(shifted(from, ride), box)) continue;
            const bool tip = one.has_tip_beside(before);
            if ((one.has(Edge::LEFT) || tip) && before.x2 <= box.x1 + equal_within && to.x2 > box.x1 + equal_within &&
                !climbs(one, before))
                right.consider(box.x1, one.hold(Edge::LEFT), box.x1 < right.at);
            if ((one.has(Edge::RIGHT) || tip) && before.x1 >= box.x2 - equal_within && to.x1 < box.x2 - equal_within &&
                !climbs(one, before))
                left.consider(box.x2, one.hold(Edge::RIGHT), box.x2 > left.at);
        }
        if (!right.holds.empty()) held_sideways(right, right.at - to.x2, 1);
        if (!left.holds.empty() && to.x1 < left.at) held_sideways(left, left.at - to.x1, -1);
    }
    bool climbs(const Obstacle& face, const CollisionBox& before) {
        if (!sprite.support.slope) return false;
        const bool is_tip = face.has_tip_beside(before) && is_floor(*face.slope());
        const double top = is_tip ? face.box.y2 : face.box.y1;
        if (before.y2 - top > std::abs(to.x1 - from.x1) + equal_within) return false;
        lift = std::min(lift, top);
        return true;
    }
    void held_sideways(const Stop& stop, double back, int direction) {
        to = shifted(to, {back, 0});
        sprite.holds.insert(sprite.holds.end(), stop.holds.begin(), stop.holds.end());
        bounce(&Vector::x, &SpriteState::vx, direction);
    }

    /// Calls `under` with all that the sprite can stand on at that place, and `over` with all that ends a jump there.
    void each_surface(const CollisionBox& place, auto under, auto over) const {
        for (const Obstacle& one : obstacles) {
            CollisionBox before = shifted(from, one.moved);
            before.y2 = std::min(before.y2, lift);
            const CollisionBox& box = one.box;
            if (one.encloses()) {
                if (!overlap(from, box)) continue;
                under(one.hold(Edge::BOTTOM), std::max(box.y2, from.y2));
                over(one.hold(Edge::TOP), std::min(box.y1, from.y1));
                continue;
            }
            if (!overlap(place.x1, place.x2, box.x1, box.x2)) continue;
            if (one.has(Edge::TOP) && before.y2 <= box.y1 + equal_within) under(one.hold(Edge::TOP), box.y1);
            if (one.has(Edge::BOTTOM) && before.y1 >= box.y2 - equal_within) over(one.hold(Edge::BOTTOM), box.y2);
            if (!one.slope() || !may_stand_on(one, before)) continue;
            const double line = line_at(box, *one.slope(), place);
            is_floor(*one.slope()) ? under(one.hold(Edge::SLOPE), line) : over(one.hold(Edge::SLOPE), line);
        }
    }

    /// Where it really stands: it may never get to where it has only been moved.
    CollisionBox known_place(const Sprite& one) const {
        const Point by = can_be_held(one) && one.held_in != world.tick ? movement(one) : Point{};
        return shifted(one.box, {-by.x, -by.y});
    }
    /// How far somebody who stands on this one alone can be lifted, with all who stand on them.
    double room_over(const Sprite& rider) const {
        if (rider.held_in == world.tick || rider.support.sprite != sprite.id || rider.support.slope) return 0;
        double room = endless;
        std::vector<const Sprite*> pile{&rider};
        for (std::size_t i = 0; i < pile.size(); ++i) {
            const Sprite& one = *pile[i];
            const CollisionBox box = known_place(one);
            const double way = to.x1 - from.x1 + one.box.x1 - box.x1;
            const CollisionBox above{box.x1 + std::min(way, 0.), box.y1 - led - 1, box.x2 + std::max(way, 0.), box.y1};
            const auto ends_at = [&](double bottom, const CollisionBox& other) {
                if (overlap(above, other) && bottom <= box.y1 + equal_within) room = std::min(room, box.y1 - bottom);
            };
            world.boundary_grid.near(above, [&](const WorldBoundary& other) {
                ++world.glances;
                const auto& slope = other.boundary.slope;
                if (other.boundary.solid && !other.boundary.enclosure && !other.boundary.one_way &&
                    world.holds_for(other, one))
                    ends_at(slope && !is_floor(*slope) ? line_at(other.box, *slope, above) : other.box.y2, other.box);
            });
            world.grid.near(above, [&](const Sprite& other) {
                ++world.glances;
                const CollisionBox place = known_place(other);
                if (place.y1 >= box.y1) return;  // a statement may have moved them into a ring
                if (other.support.sprite == one.id && other.held_in != world.tick)
                    pile.push_back(&other);
                else if (can_hold(one, other))
                    ends_at(place.y2, place);
            });
        }
        return room;
    }

    /// A slope may lead to where there is no room: up to a ceiling or somebody's corner, or down to the floor.
    void stop_where_it_narrows() {
        if (led == 0) return;
        std::optional<SpriteId> in_the_way;
        const auto has_room_at = [&](double x) {
            double floor = endless, ceiling = -endless;
            std::optional<SpriteId> below, above;
            each_surface(
                shifted(from, {x - from.x1, 0}),
                [&](const Hold& hold, double at) {
                    if (at < floor) floor = at, below = hold.sprite;
                },
                [&](const Hold& hold, double at) {
                    if (hold.sprite) at -= room_over(*world.find(*hold.sprite));
                    if (at > ceiling) ceiling = at, above = hold.sprite;
                });
            if (floor - ceiling >= from.y2 - from.y1 - equal_within) return true;
            in_the_way = above ? above : below;
            return false;
        };
        if (has_room_at(to.x1)) return;
        double free = from.x1, tight = to.x1;
        for (int halves = 0; halves < 30; ++halves) {
            const double middle = (free + tight) / 2;
            (has_room_at(middle) ? free : tight) = middle;
        }
        tried += 32 * obstacles.size();
        // It stays clear of what begins there, or the next step would find it beyond.
        const double way = free - from.x1, clear = std::abs(way) - equal_within;
        const int direction = to.x1 > from.x1 ? 1 : -1;
        to = shifted(to, {from.x1 - to.x1 + (clear > equal_within ? direction * clear : 0), 0});
        if (in_the_way) sprite.holds.push_back({direction > 0 ? Edge::LEFT : Edge::RIGHT, nullptr, in_the_way});
        bounce(&Vector::x, &SpriteState::vx, direction);
    }

    /// Faces TOP and BOTTOM, and slopes, at the x that is left now.
    void stop_upright() {
        Stop down{endless, {}}, up{-endless, {}};
        const double reach = from.y2 + std::abs(to.x1 - from.x1) + 1;
        Stop ground{reach + 2 * equal_within, {}};
        // A program that sets the velocity in every tick leaves no fall to stop, and its sprite stands all the same.
        const double pull = std::max(sprite.passed_over.y, 0.);
        const bool sinks = to.y2 + pull > from.y2 + 1e-9;
        each_surface(
            to,
            [&](const Hold& hold, double surface) {
                const bool rests = pull > 0 && std::abs(to.y2 - surface) <= equal_within;
                if (to.y2 > surface + equal_within || rests)
                    down.consider(surface, hold, surface < down.at);
                else if (follows_ground && sinks && surface <= reach + equal_within)
                    ground.consider(surface, hold, surface < ground.at);
            },
            [&](const Hold& hold, double surface) {
                if (to.y1 < surface - equal_within) up.consider(surface, hold, surface > up.at);
            });
        const bool slopes =
            sprite.support.slope || std::ranges::find(ground.holds, Edge::SLOPE, &Hold::edge) != ground.holds.end();
        if (!down.holds.empty())
            held_upright(down, down.at - to.y2, 1);
        else if (!ground.holds.empty() && slopes)
            held_upright(ground, ground.at - to.y2, 1);
        if (!up.holds.empty() && to.y1 < up.at) held_upright(up, up.at - to.y1, -1);
    }
    void held_upright(const Stop& stop, double back, int direction) {
        to = shifted(to, {0, back});
        sprite.holds.insert(sprite.holds.end(), stop.holds.begin(), stop.holds.end());
        const auto slope = std::ranges::find(stop.holds, Edge::SLOPE, &Hold::edge);
        if (slope != stop.holds.end() && stop.holds.size() == 1)
            bounce_off_line(*slope->boundary);
        else
            bounce(&Vector::y, &SpriteState::vy, direction);
    }

    /// Still, since the step began, or since it was pushed out of something else.
    bool is_inside(const Obstacle& one, bool pushed) const {
        return !one.encloses() && one.only == OneWayFace::NONE && overlap(to, one.box) && (pushed || lay_in(one)) &&
               (!one.slope() || gap_to_line(one.box, *one.slope(), to) < -equal_within);
    }
    struct Way {
        Edge edge;
        Point by;
        const Obstacle* out_of;

        double length() const { return std::abs(by.x + by.y); }
    };
    /// Ground may be made of many pieces: whether another one lies against that side, as far as the sprite reaches.
    bool is_covered(const Obstacle& one, Edge side) {
        if (side == Edge::SLOPE) return false;
        const CollisionBox& box = one.box;
        CollisionBox beyond{std::max(box.x1, to.x1), std::max(box.y1, to.y1), std::min(box.x2, to.x2),
                            std::min(box.y2, to.y2)};
        beyond.*side_of(opposite(side)) = box.*side_of(side);
        beyond.*side_of(side) = box.*side_of(side) + (side == Edge::TOP || side == Edge::LEFT ? -1 : 1);
        const auto covers = [&](const Obstacle& other) {
            ++tried;
            return !other.encloses() && other.only == OneWayFace::NONE && !other.slope() && overlap(beyond, other.box);
        };
        std::size_t& last = last_covers[std::size_t(side)];
        if (last < obstacles.size() && covers(obstacles[last])) return true;
        last = std::size_t(std::ranges::find_if(obstacles, covers) - obstacles.begin());
        return last < obstacles.size();
    }
    std::array<Way, 4> ways_out_of(const Obstacle& one) const {
        const CollisionBox& box = one.box;
        std::array<Way, 4> ways{{{Edge::TOP, {0, box.y1 - to.y2}, &one},
                                 {Edge::BOTTOM, {0, box.y2 - to.y1}, &one},
                                 {Edge::LEFT, {box.x1 - to.x2, 0}, &one},
                                 {Edge::RIGHT, {box.x2 - to.x1, 0}, &one}}};
        if (one.slope()) {
            const bool floor = is_floor(*one.slope());
            const double gap = gap_to_line(box, *one.slope(), to);
            ways[floor ? 0 : 1] = {Edge::SLOPE, {0, floor ? gap : -gap}, &one};
        }
        return ways;
    }
    /// The shortest way out of something that leads into nothing else. Where there is none, the shortest.
    std::optional<Way> way_out(bool pushed) {
        std::optional<Way> clear, shortest;
        for (const Obstacle& one : obstacles) {
            if (!is_inside(one, pushed)) continue;
            for (const Way& way : ways_out_of(one)) {
                if (clear && way.length() >= clear->length()) continue;
                if (!shortest || way.length() < shortest->length()) shortest = way;
                if (tried < patience && !is_covered(one, way.edge)) clear = way;
            }
        }
        return clear ? clear : shortest;
    }
    /// A statement put it there, or it has grown.
    void push_out() {
        bool risen = false;
        for (int pushes = 0; pushes < 4; ++pushes) {
            std::optional<Way> best = way_out(false);
            if (!best && pushes > 0) best = way_out(true);
            // Without room it stays on the floor.
            if (!best || (risen && best->by.y > 0 && (sprite.support.top || sprite.support.slope))) return;
            risen = best->by.y < 0;
            to = shifted(to, best->by);
            sprite.holds.push_back(best->out_of->hold(best->edge));
            if (best->by.x != 0)
                bounce(&Vector::x, &SpriteState::vx, best->by.x < 0 ? 1 : -1);
            else
                bounce(&Vector::y, &SpriteState::vy, best->by.y < 0 ? 1 : -1);
        }
    }

    /// Other things may have pushed it against a side since: an enclosure has the last word.
    void keep_enclosed() {
        for (const Obstacle& one : obstacles) {
            if (!one.encloses() || !overlap(from, one.box)) continue;
            const auto keep = [&](Edge side, Point back) {
                if (std::abs(back.x + back.y) <= equal_within) return;
                to = shifted(to, back);
                const auto same = [&](const Hold& hold) { return hold.boundary == one.boundary && hold.edge == side; };
                if (std::ranges::none_of(sprite.holds, same)) sprite.holds.push_back({side, one.boundary, {}});
            };
            keep(Edge::TOP, {0, std::max(0., std::min(one.box.y1, from.y1) - to.y1)});
            keep(Edge::BOTTOM, {0, std::min(0., std::max(one.box.y2, from.y2) - to.y2)});
            keep(Edge::LEFT, {std::max(0., std::min(one.box.x1, from.x1) - to.x1), 0});
            keep(Edge::RIGHT, {std::min(0., std::max(one.box.x2, from.x2) - to.x2), 0});
        }
    }

    const Vector* factors() const {
        const Vector* last = nullptr;
        for (const RunningCommand& command : sprite.commands)
            if (auto* bounce = command.get<run::Bounce>()) last = &bounce->factor;
        return last;
    }
    template <class Change>
    void each_steady(Change change) {
        for (RunningCommand& command : sprite.commands)
            if (auto* velocity = command.get<run::Velocity>()) change(velocity->v);
    }

    /// Only what goes against the thing ends or turns round: a faster one pushes from behind.
    void bounce(double Vector::*axis, double SpriteState::*velocity, int direction) {
        const Vector* factor = factors();
        const auto turn = [&](double& speed) {
            if (speed * direction > 0) speed *= factor ? -(factor->*axis) : 0;
        };
        if (factor && state.*velocity * direction > 0) each_steady([&](Vector& v) { v.*axis *= -(factor->*axis); });
        turn(sprite.momentum.*axis);
        turn(state.*velocity);
        sprite.passed_over.*axis = 0;
    }
    void bounce_off_line(const WorldBoundary& slope) {
        sprite.passed_over.y = 0;
        const Vector* factor = factors();
        if (!factor || factor->y == 0) {  // it walks
            sprite.momentum.y = state.vy = 0;
            return;
        }
        const Point along = line_direction(slope.box, *slope.boundary.slope);
        const auto mirror = [&](double& x, double& y) {
            const double part = 2 * (x * along.x + y * along.y);
            x = (part * along.x - x) * factor->x;
            y = (part * along.y - y) * factor->y;
        };
        mirror(sprite.momentum.x, sprite.momentum.y);
        mirror(state.vx, state.vy);
        each_steady([&](Vector& v) { mirror(v.x, v.y); });
    }
};

/// A swing that meets something leaves the place alone around which it swings.
void stop_swing_at(double& place, double& swing, double at) {
    const double middle = place - swing, back = at - place;
    place = at;
    if (std::abs(back) > equal_within) swing = at - (back < 0 ? std::min(middle, at) : std::max(middle, at));
}

}  // namespace

Point movement(const Sprite& sprite) {
    if (!sprite.awake) return {};
    if (sprite.steady) return {sprite.state.vx, sprite.state.vy};
    const Transform now = transform(sprite);
    return {now.x - sprite.from.x, now.y - sprite.from.y};
}

bool SpriteWorld::World::holds_for(const WorldBoundary& one, const Sprite& sprite) const {
    return one.set->in_force && (one.set->program == 0 || one.set->program == sprite.state.owner) &&
           (!one.boundary.layer || *one.boundary.layer == sprite.state.layer) &&
           rooms_fit(one.boundary.room, sprite.state.room);
}

/// What a sprite rides on is held first, so that the rider goes as far as its carrier really does.
void SpriteWorld::World::hold(Sprite& sprite) {
    if (sprite.held_in == tick) return;
    std::vector<Sprite*> carriers;
    for (const Sprite* rider = &sprite; rider->support.sprite; rider = carriers.back()) {
        Sprite* below = find(*rider->support.sprite);
        if (!below || !below->awake || !can_be_held(*below) || below->held_in == tick) break;
        if (below->box.y1 <= rider->box.y1) break;  // a statement has moved one of them, perhaps into a ring
        carriers.push_back(below);
    }
    for (; !carriers.empty(); carriers.pop_back()) hold_alone(*carriers.back());
    hold_alone(sprite);
}

void SpriteWorld::World::hold_alone(Sprite& sprite) {
    sprite.held_in = tick;
    sprite.stuck = !glances.take(sprite, [&] { hold_now(sprite); });
    if (!sprite.stuck) return;
    some_stuck = true;
    SpriteState& state = sprite.state;
    stop_swing_at(state.x, sprite.swing.x, sprite.from.x);
    stop_swing_at(state.y, sprite.swing.y, sprite.from.y);
    place_swept(sprite);
    leave_behind(sprite);
}

void SpriteWorld::World::hold_now(Sprite& sprite) {
    SpriteState& state = sprite.state;
    Holding holding{*this, sprite};
    const Sprite* rides = sprite.support.sprite ? find(*sprite.support.sprite) : nullptr;
    if (rides) {
        holding.ride = movement(*rides);
        state.x += holding.ride.x;
        state.y += holding.ride.y;
    }
    holding.from = box_at(sprite, sprite.from);
    holding.to = box_at(sprite, {state.x, state.y});
    const CollisionBox wanted = holding.to;
    holding.find_boundaries();
    holding.find_sprites();
    if (!holding.obstacles.empty()) {
        holding.meet_obstacles();
        holding.note_squeezers(holding.let_boundaries_win());
        glances += holding.tried / 8;
    }

    std::ranges::sort(holding.squeezers);
    sprite.support = {.squeezers = std::move(holding.squeezers)};
    for (const Hold& hold : sprite.holds) {
        if (hold.boundary) hold.boundary->set->has_held = true;
        if (hold.boundary && hold.boundary->boundary.enclosure) {
            sprite.support.top = sprite.support.top || hold.edge == Edge::BOTTOM;
        } else if (hold.edge == Edge::TOP) {
            sprite.support.top = true;
            if (hold.sprite) sprite.support.sprite = hold.sprite;
        } else if (hold.edge == Edge::SLOPE && is_floor(*hold.boundary->boundary.slope)) {
            sprite.support.slope = hold.boundary->number;
        }
    }
    if (holding.to != wanted) {
        stop_swing_at(state.x, sprite.swing.x, state.x + holding.to.x1 - wanted.x1);
        stop_swing_at(state.y, sprite.swing.y, state.y + holding.to.y1 - wanted.y1);
    }
    keep_finite(sprite);
    if (!rides && sprite.holds.empty() && holding.to == wanted) return;
    place_swept(sprite);
    leave_behind(sprite);
}

}  // namespace vorex
