// Polygons: sprites that are drawn from a shape's points. The shape keeps its points as they were written; the sprite
// holds the pose, so that nothing drifts however often it is turned and scaled.
#include <algorithm>

#include "vorexcore/world/world.h"

namespace vorex {
namespace {

using Points = SpriteWorld::Points;

// The smallest y comes first, as y1. Points (0, 0), (4, 0) and (0, 2) give {0, 0, 4, 2}; no points
// give an empty box.
CollisionBox extent(const Points& points) {
    if (points.empty()) return {};
    const auto [left, right] = std::ranges::minmax(points, {}, &Point::x);
    const auto [top, bottom] = std::ranges::minmax(points, {}, &Point::y);
    return {left.x, top.y, right.x, bottom.y};
}

/// The anchor's place when the points stand where they were written.
Point anchor_of(const BoundPolygon& polygon, Point origin) {
    // The origin is a share of the box: with x from 10 to 30, an origin of 0.5 lies at 20.
    const CollisionBox& box = polygon.extent;
    return {box.x1 + origin.x * (box.x2 - box.x1), box.y1 + origin.y * (box.y2 - box.y1)};
}

std::vector<Point2F> as_sent(const Points& points) {
    std::vector<Point2F> all;
    for (const Point point : points) all.push_back({float(point.x), float(point.y)});
    return all;
}

}  // namespace

Points posed_points(const Sprite& sprite, Point at) {
    const SpriteState& state = sprite.state;
    const CollisionBox& box = state.polygon->extent;
    const Point size{sprite.frame_size.x * state.scale.x, sprite.frame_size.y * state.scale.y};
    // Where the box's first corner would be without rotation, if the anchor is at the given place.
    // Flipping and scaling happen inside the box, then the turn about the pivot.
    const Point corner{at.x - sprite.origin().x * size.x, at.y - sprite.origin().y * size.y};
    const Point pivot{state.rotate_origin.x * size.x, state.rotate_origin.y * size.y};
    // Where the turn takes the x axis; the y axis goes to {-across.y, across.x}. So the angle is
    // worked out once, not for each point. With across at {0, 1}, a point {3, 0} from the pivot
    // ends up at {0, 3}.
    const Point across = turned({1, 0}, transform(sprite).angle);
    Points points = state.polygon->points;
    for (Point& point : points) {
        // A flipped point is measured from the far edge. In a box from 10 to 30, a point at 12 is
        // 2 inside, or 18 when flipped; a scale of 2 makes that 4 or 36.
        const Point inside{(state.flip_x ? box.x2 - point.x : point.x - box.x1) * state.scale.x,
                           (state.flip_y ? box.y2 - point.y : point.y - box.y1) * state.scale.y};
        const Point by{inside.x - pivot.x, inside.y - pivot.y};
        point = {corner.x + pivot.x + by.x * across.x - by.y * across.y,
                 corner.y + pivot.y + by.x * across.y + by.y * across.x};
    }
    return points;
}

Points posed_points(const Sprite& sprite) {
    const Transform at = transform(sprite);
    return posed_points(sprite, {at.x, at.y});
}

// The box round the points as they are posed, so it changes with the rotation, unlike the
// polygon's own extent.
CollisionBox polygon_extent(const Sprite& sprite, Point at) { return extent(posed_points(sprite, at)); }

GfxCommand::SetPolygon polygon_command(const Sprite& sprite) {
    // The sprite must have a polygon.
    const BoundPolygon& polygon = *sprite.state.polygon;
    GfxCommand::SetPolygon command{.id = sprite.id,
                                   .vertices = as_sent(posed_points(sprite)),
                                   .color = polygon.look.color,
                                   .fill = polygon.look.fill,
                                   .texture = polygon.look.texture,
                                   .layer = sprite.state.layer,
                                   .z_order = sprite.state.z_order};
    // Texture coordinates belong to the vertices by position, so they are left out unless there is
    // one for each.
    if (!polygon.uvs.empty() && polygon.uvs.size() == polygon.points.size()) command.uvs = as_sent(polygon.uvs);
    return command;
}

// ---- polygons and their shapes ----

void SpriteWorld::World::take_outline(Sprite& sprite, BoundPolygon polygon) {
    // A shape that isn't found leaves the points or coordinates that the polygon came with. Place
    // and pose are left to the caller.
    const auto& shapes = data(sprite.state.owner).shapes;
    if (const auto shape = shapes.find(polygon.shape); shape != shapes.end()) polygon.points = shape->second.points;
    if (const auto shape = shapes.find(polygon.look.uv_shape); shape != shapes.end())
        polygon.uvs = shape->second.points;
    polygon.extent = extent(polygon.points);
    // A new object rather than a change in place, so whoever holds the former polygon can still
    // compare with it.
    sprite.state.polygon = std::make_shared<const BoundPolygon>(std::move(polygon));
    sprite.look_changed = true;
}

void SpriteWorld::World::drop_pose(Sprite& sprite) {
    SpriteState& state = sprite.state;
    state.scale = {1, 1};
    state.rotation = 0;
    state.flip_x = state.flip_y = false;
    // Puts the anchor where it lies among the points as written, so that the polygon is drawn just
    // there. With x from 10 to 30 and origin 0.5 the anchor is at 20, the corner at 10, and a
    // point at 12 comes out at 12. take_outline() has to come first, since this needs the extent.
    const Point own = to_own(sprite, anchor_of(*state.polygon, sprite.origin()));
    state.x = own.x;
    state.y = own.y;
}

void SpriteWorld::World::shapes_changed(std::vector<const NamedShape*> changed, bool rewritten) {
    if (changed.empty()) return;
    // Shapes are told apart by address, not by name, since two programs may use the same name.
    // Sorted for the binary search below.
    std::ranges::sort(changed);
    std::vector<Sprite*> followers;
    for (Sprite* sprite : polygons) {
        const auto& shapes = data(sprite->state.owner).shapes;
        const auto is_it = [&](const std::string& name) {
            const auto found = shapes.find(name);
            return found != shapes.end() && std::ranges::binary_search(changed, &found->second);
        };
        // Keeps the former polygon alive, as take_outline() replaces the sprite's pointer and the
        // old anchor is needed afterwards.
        const auto before = sprite->state.polygon;
        const bool outline = is_it(before->shape);
        if (!outline && !is_it(before->look.uv_shape)) continue;
        take_outline(*sprite, *before);
        if (outline && rewritten) {
            drop_pose(*sprite);
        } else {
            // The pose stays, and the sprite moves as far as its anchor has moved within the
            // shape. If x went from 0 to 10 and now goes to 20, an anchor in the middle moves from
            // 5 to 10, so 5 is added.
            const Point from = anchor_of(*before, sprite->origin()),
                        to = anchor_of(*sprite->state.polygon, sprite->origin());
            sprite->state.x += to.x - from.x;
            sprite->state.y += to.y - from.y;
        }
        know_frame_size(*sprite);
        moved(*sprite);
        followers.push_back(sprite);
    }
    // All followers have their new places in the grid before the first is touched.
    place_in_grid(followers);
    for (Sprite* sprite : followers) touch(*sprite);
}

// The lowest id wins, so the answer doesn't depend on the order of the polygons.
const Sprite* SpriteWorld::World::polygon_of(ProgramSlot program, std::string_view shape) const {
    const Sprite* first = nullptr;
    for (const Sprite* sprite : polygons)
        if (sprite->state.owner == program && sprite->state.polygon->shape == shape &&
            (!first || sprite->id < first->id))
            first = sprite;
    return first;
}

// ---- from outside ----

bool SpriteWorld::bind_polygon(ProgramSlot program, SpriteId id, std::string shape, PolygonLook look) {
    const std::scoped_lock held(lock);
    // Asked before the search, since the sprite may not exist yet.
    if (!world->may_change(program, id)) return false;
    Sprite* sprite = world->find(id);
    // A new sprite is made visible; one that exists keeps its visibility but loses its z-order and
    // pose below.
    if (!sprite) (sprite = &world->create(program, id))->state.visible = true;
    sprite->state.z_order.reset();
    sprite->state.rotate_origin = {0.5, 0.5};
    const auto before = sprite->state.polygon;
    world->take_outline(*sprite, {.shape = std::move(shape), .look = std::move(look)});
    world->drop_pose(*sprite);
    world->set_up(*sprite);
    // Comes last, when this sprite no longer refers to the former shape.
    if (before) world->forget_shape(program, before->shape);
    return true;
}

bool SpriteWorld::shape_particle(ProgramSlot program, SpriteId id, Points points, PolygonLook look) {
    const std::scoped_lock held(lock);
    Sprite* sprite = world->find_for(program, id);
    if (!sprite) return false;
    // The sprite must exist and keeps its place and pose. With the origin in the middle, its
    // position is the centre of the points, wherever they were written.
    sprite->state.origin = {0.5, 0.5};
    sprite->state.rotate_origin = {0.5, 0.5};
    world->take_outline(*sprite, {.look = std::move(look), .points = std::move(points)});
    world->set_up(*sprite);
    return true;
}

bool SpriteWorld::set_polygon_look(ProgramSlot program, SpriteId id, PolygonLook look) {
    const std::scoped_lock held(lock);
    Sprite* sprite = world->find_for(program, id);
    if (!sprite || !sprite->is_polygon) return false;
    BoundPolygon polygon = *sprite->state.polygon;
    polygon.look = std::move(look);
    // The outline is taken again because the new look may name another shape for its texture
    // coordinates.
    world->take_outline(*sprite, std::move(polygon));
    return true;
}

std::optional<GfxCommand::SetPolygon> SpriteWorld::set_polygon_record(SpriteId id) const {
    const std::scoped_lock held(lock);
    const Sprite* sprite = world->find(id);
    if (!sprite || !sprite->is_polygon) return {};
    return polygon_command(*sprite);
}

std::optional<GfxCommand::SetSpriteAlpha> SpriteWorld::polygon_alpha(SpriteId id) const {
    const std::scoped_lock held(lock);
    Sprite* sprite = world->find(id);
    return sprite && sprite->is_polygon ? world->polygon_alpha(*sprite) : std::nullopt;
}

}  // namespace vorex
