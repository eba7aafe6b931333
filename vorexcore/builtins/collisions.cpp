// What overlaps and what touches: sprites of the world, and shapes that are given as numbers.
#include <fmt/format.h>

#include "vorexcore/builtins/families.h"
#include "vorexcore/builtins/sprites.h"
#include "vorexcore/value/letters.h"

namespace vorex {

namespace {

// ---- numbers ----

using Numbers = std::array<double, 8>;

struct Test {
    std::string_view type, names;
    std::size_t count;
    bool (*overlap)(const Numbers&);
};

bool boxes_overlap(const Numbers& n) {
    const auto [x1, y1, w1, h1, x2, y2, w2, h2] = n;
    return x1 < x2 + w2 && x1 + w1 > x2 && y1 < y2 + h2 && y1 + h1 > y2;
}
bool point_in_box(const Numbers& n) {
    const double x = n[0], y = n[1], left = n[2], top = n[3], width = n[4], height = n[5];
    return left <= x && x <= left + width && top <= y && y <= top + height;
}
bool circles_overlap(const Numbers& n) {
    const double across = n[3] - n[0], down = n[4] - n[1], reach = n[2] + n[5];
    return reach * reach >= across * across + down * down;
}

constexpr Test tests[] = {{"BOX", "x1,y1,w1,h1, x2,y2,w2,h2", 8, boxes_overlap},
                          {"POINT", "px,py, rx,ry,rw,rh", 6, point_in_box},
                          {"CIRCLE", "cx1,cy1,r1, cx2,cy2,r2", 6, circles_overlap}};

GameValue collision(const BuiltinCall& call) {
    if (!call.count())
        return call.refuse("no collision type given",
                           "Provide a type and its arguments, e.g. COLLISION(\"BOX\", x1,y1,w1,h1, x2,y2,w2,h2).");
    const std::string type = upper_case(call.text(0));
    const Test* test = std::ranges::find(tests, type, &Test::type);
    if (test == std::end(tests))
        return call.refuse(fmt::format("unknown collision type '{}'", type), "Valid types are BOX, CIRCLE, and POINT.");
    if (call.count() - 1 < test->count)
        return call.refuse(fmt::format("{} collision needs {} numbers after the type ({}), got {}", type, test->count,
                                       test->names, call.count() - 1),
                           fmt::format("COLLISION(\"{}\", {})", type, test->names));
    Numbers numbers{};
    for (std::size_t i = 0; i < test->count; ++i) numbers[i] = call.number(i + 1);
    return test->overlap(numbers);
}

// ---- sprites ----

GameValue sprite_collision(const BuiltinCall& call) {
    if (call[1].is_text()) return world_of(call).first_colliding(sprite_of(call), call[1].text()).has_value();
    return world_of(call).sprites_collide(sprite_of(call), sprite_of(call, 1));
}

GameValue sprite_collision_id(const BuiltinCall& call) {
    return number_or_none(world_of(call).first_colliding(sprite_of(call), call.text(1)));
}

std::optional<SpriteWorld::Touch> touched(const BuiltinCall& call) {
    if (call.count() < 3) return world_of(call).touching(sprite_of(call), call.text(1), {});
    return world_of(call).touching(sprite_of(call), call.text(1), *call.text(2));
}

GameValue touching_tag(const BuiltinCall& call) {
    const auto touch = call.count() < 2 ? std::nullopt : touched(call);
    return touch ? touch->tag : "";
}

template <auto axis, auto edge>
GameValue touching_place(const BuiltinCall& call) {
    if (call.count() < 2) return 0;
    if (const auto touch = touched(call)) return touch->snap.*axis;
    const auto box = world_of(call).placed_box(sprite_of(call));
    return box ? GameValue(*box.*edge) : 0;
}

constexpr Builtin rows[] = {
    {"COLLISION", "type, numbers...", collision,
     "Whether two rectangles (\"BOX\"), two circles (\"CIRCLE\"), or a point and a rectangle (\"POINT\") overlap.",
     "Collisions", Builtin::YES_NO | Builtin::NOT_IN_BASIC2},
    {"SPRITECOLLISION", "id, target", sprite_collision,
     "Whether a sprite overlaps another sprite, or any sprite with a tag.", "Collisions", Builtin::YES_NO},
    {"SPRITECOLLISIONID", "id, tag", sprite_collision_id,
     "The number of a sprite with this tag that a sprite overlaps, or -1 when there is none.", "Sprites"},
    {"SPRITETOUCHING$", "id, edge, tag?", touching_tag,
     "The tag of what a sprite touches with an edge, or an empty text.", "Collisions"},
    {"SPRITETOUCHINGX", "id, edge, tag?", touching_place<&Point::x, &SpriteWorld::PlacedBox::left>,
     "Where a sprite snaps to, across, against what it touches with an edge; its left edge when it touches nothing.",
     "Collisions"},
    {"SPRITETOUCHINGY", "id, edge, tag?", touching_place<&Point::y, &SpriteWorld::PlacedBox::top>,
     "Where a sprite snaps to, down, against what it touches with an edge; its top edge when it touches nothing.",
     "Collisions"},
};

}  // namespace

const std::span<const Builtin> collision_builtins = rows;

}  // namespace vorex
