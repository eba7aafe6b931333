#include "vorexcore/script/shapes.h"

#include <fmt/format.h>

#include <optional>

#include "vorexcore/value/array.h"
#include "vorexcore/world/sprite_world.h"

namespace vorex::script {
namespace {

std::optional<Point> point_of(const GameValue& value) {
    if (const auto* given = value.get_if<Coordinate>(); given && given->parts.size() == 2)
        return Point{given->parts[0], given->parts[1]};
    if (const auto* list = value.get_if<Array>(); list && list->size() == 2)
        if (const GameValue x = list->get(0), y = list->get(1); x.is_number() && y.is_number())
            return Point{x.number(), y.number()};
    return {};
}

}  // namespace

Result<ShapePoints> shape_points(const GameValue& value) {
    if (const auto* shape = value.get_if<Mutation>()) return shape->points;
    const auto* list = value.get_if<Array>();
    if (!list) return Failure{"a shape is a list of (x, y) points, or another shape"};
    ShapePoints points;
    for (const GameValue& element : list->elements()) {
        const auto point = point_of(element);
        if (!point) return Failure{"a shape is a list of (x, y) points"};
        points.push_back(*point);
    }
    return points;
}

OwnShape::OwnShape(const Program& program, const ShapePoints& points)
    : world(program.world), slot(program.slot), name(world->new_mutation(slot, points)) {}

OwnShape::~OwnShape() { world->release_mutation(slot, name); }

ShapePoints OwnShape::points() const { return world->mutation_points(slot, name).value_or(ShapePoints()); }

GameValue OwnShape::value() const { return GameValue::make<Mutation>(points(), name, true); }

Answer OwnShape::assign(const ShapePoints& given) {
    if (world->set_mutation_points(slot, name, given)) return {};
    return Refusal{Refusal::value,
                   fmt::format("this shape is bound or driven by a behavior, so it keeps its {} points (given {})",
                               points().size(), given.size())};
}

std::string OwnShape::text() const {
    std::vector<std::string> parts;
    for (const auto [x, y] : points()) parts.push_back(fmt::format("({}, {})", display(x), display(y)));
    return fmt::format("Mutation({})", fmt::join(parts, ", "));
}

}  // namespace vorex::script
