/*
 * Turns the points of a POLYGON statement into vertices with places on the texture. Corners come
 * from a variable or from a written list, texture places from a UV argument or from the single
 * corners. Both sets pass through the same reading and transforming functions, and Words and
 * Modifiers tell these which names to use for options and reports. The corners are read before the
 * UV argument, and only at the end are positions checked and narrowed to float. An empty optional
 * means that a report was made, and each caller passes it on without another.
 */
#include "vorexcore/host/sprites/outline.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <numbers>

#include "vorexcore/value/array.h"
#include "vorexcore/value/object.h"
#include "vorexcore/value/shapes.h"
#include "vorexcore/world/sprite_world.h"

namespace vorex {
namespace {

using N = Name;
using Points = std::vector<Point>;

// ---- points in a variable ----

/// The corners themselves and their places on the texture are given alike, under other names.
struct Words {
    // `statement` is the name that reports go under, `variable` is what the report calls a wrong
    // operand, and the two fields are the keys looked up in an object.
    std::string_view statement, variable, first_field, second_field;
};
constexpr Words of_corners{"POLYGON", "Variable", "X", "Y"}, of_texture{"POLYGON UV", "UV variable", "U", "V"};

// One element can be a coordinate, an object with the two named fields or an array of at least two
// values, of which the rest is ignored. An unset field or value is reported.
std::optional<Point> point_of(Call& call, const GameValue& element, const Words& words) {
    if (const auto* place = element.get_if<Coordinate>()) return Point{place->parts.at(0), place->parts.at(1)};
    if (const auto* object = element.get_if<Object>()) {
        const GameValue x = object->get_any_case(words.first_field), y = object->get_any_case(words.second_field);
        if (x.is_set() && y.is_set()) return Point{to_f64(x), to_f64(y)};
        call.refuse(Report::points_object_fields, {words.first_field, words.second_field});
    } else if (const auto* pair = element.get_if<Array>(); pair && pair->size() >= 2) {
        const GameValue x = pair->get(0), y = pair->get(1);
        if (x.is_set() && y.is_set()) return Point{to_f64(x), to_f64(y)};
        call.refuse(Report::points_pair_broken);
    } else {
        call.refuse(Report::points_element_kind, {kind_name(element)});
    }
    return {};
}

// Takes a list of single points or a table with two columns. Shape [4, 2] makes four points, while
// [2, 4] is refused although it holds as many numbers.
std::optional<Points> points_of(Call& call, const Array& array, const Words& words) {
    const Shape shape = array.shape();
    const std::vector<GameValue> elements = array.elements();
    Points points;
    if (shape.size() == 1) {
        for (const GameValue& element : elements) {
            const auto point = point_of(call, element, words);
            if (!point) return {};
            points.push_back(*point);
        }
        return points;
    }
    if (shape.size() != 2 || shape[1] != 2) {
        call.refuse(Report::points_shape, {fmt::format("[{}]", fmt::join(shape, ", "))});
    } else if (elements.size() != shape[0] * 2) {
        call.refuse(Report::points_rows_broken);
    } else {
        // Two neighbours make a point: elements 0 and 1 the first, 2 and 3 the second. The size
        // check above guarantees that i + 1 exists.
        for (std::size_t i = 0; i < elements.size(); i += 2)
            points.push_back({to_f64(elements[i]), to_f64(elements[i + 1])});
        return points;
    }
    return {};
}

std::optional<Points> points_in(Call& call, const Operand& variable, const Words& words) {
    const GameValue value = call.of(variable);
    if (const auto* array = value.get_if<Array>()) return points_of(call, *array, words);
    if (const auto* shape = value.get_if<Mutation>()) {
        if (shape->name)  // the world may have moved it
            if (auto moved = call.program.world->mutation_points(call.program.slot, *shape->name)) return moved;
        // Reached by a shape without a name and by one for whose name the world has no points; the
        // value's own points count then.
        return shape->points;
    }
    const std::string name =
        call.is_written(variable.name) ? display(variable.given) : std::string(text_of(variable.name));
    call.refuse(Report::points_kind, {words.variable, name, kind_name(value)});
    return {};
}

// ---- SCALE, SCALETO, ROTATE, OFFSET ----

struct Modifiers {
    // The option names for one set of points, so that transform can serve the corners and the
    // texture places alike.
    Name scale, scale_to, rotate, rotate_origin, offset;
};
constexpr Modifiers plain{N::scale, N::scale_to, N::rotate, N::rotate_origin, N::offset},
    prefixed{N::uv_scale, N::uv_scale_to, N::uv_rotate, N::uv_rotate_origin, N::uv_offset};

// The mean of the points, not the centre of the area: (0, 0), (6, 0) and (6, 3) give (4, 1), and a
// corner listed twice counts twice. Dividing by at least 1 gives (0, 0) for no points.
Point centroid(const Points& points) {
    Point sum;
    for (const Point& point : points) sum.x += point.x, sum.y += point.y;
    const auto count = static_cast<double>(std::max<std::size_t>(points.size(), 1));
    return {sum.x / count, sum.y / count};
}

/// What stretches the points to a length; those that have none stay as they are.
double factor_for(double length, const Points& points, double Point::*axis) {
    // minmax needs at least one point, hence the early return. Points from 10 to 30 that are to be
    // 50 long give 50 / 20 = 2.5. Without any extent the factor is 1, which avoids dividing by
    // zero.
    if (points.empty()) return 1;
    const auto [least, most] = std::ranges::minmax(points, {}, axis);
    return most.*axis > least.*axis ? length / (most.*axis - least.*axis) : 1;
}

// The caller must know that SCALE or SCALETO is given, because without SCALE the other is read
// unasked.
std::optional<Point> scale_factors(Call& call, const Points& points, const Modifiers& names, const Words& words) {
    if (call.given(names.scale) && call.given(names.scale_to)) {
        call.context.report(words.statement, Report::scale_and_scaleto);
        return {};
    }
    // A single number stretches both axes alike; anything else is read as a coordinate with a
    // factor for each axis.
    if (const auto scale = call.value(names.scale))
        return scale->is_number() ? Point{scale->number(), scale->number()} : call.point(names.scale, words.statement);
    const auto size = call.point(names.scale_to, words.statement);
    if (!size) return {};
    return Point{factor_for(size->x, points, &Point::x), factor_for(size->y, points, &Point::y)};
}

/// Scaled first, so that turning doesn't shear the shape. False after a report.
bool transform(Call& call, Points& points, const Modifiers& names, const Words& words) {
    // Taken once, before anything moves. Scaling about the mean leaves the mean in place, so it is
    // still right as the pivot for turning. After a false result the points may be scaled already,
    // so they must not be used.
    const Point center = centroid(points);
    if (call.given(names.scale) || call.given(names.scale_to)) {
        const auto factor = scale_factors(call, points, names, words);
        if (!factor) return false;
        for (auto& [x, y] : points)
            x = center.x + (x - center.x) * factor->x, y = center.y + (y - center.y) * factor->y;
    }
    if (call.given(names.rotate)) {
        // Degrees become radians. With an angle of 90 a point at (1, 0) from the pivot goes to (0,
        // 1).
        const double angle = call.number(names.rotate) * std::numbers::pi / 180;
        // A given origin is a position in the same coordinates as the points, not a distance from
        // their centre.
        const auto pivot = call.given(names.rotate_origin) ? call.point(names.rotate_origin, words.statement) : center;
        if (!pivot) return false;
        const double cosine = std::cos(angle), sine = std::sin(angle);
        for (Point& point : points) {
            const double x = point.x - pivot->x, y = point.y - pivot->y;
            point = {pivot->x + x * cosine - y * sine, pivot->y + x * sine + y * cosine};
        }
    }
    // Moving comes last, so neither the centre nor a given pivot has to be shifted along.
    if (call.given(names.offset)) {
        const auto offset = call.point(names.offset, words.statement);
        if (!offset) return false;
        for (auto& [x, y] : points) x += offset->x, y += offset->y;
    }
    return true;
}

// ---- corners ----

struct Corners {
    Points places;
    // read_outline uses one index for both vectors, so each corner needs an entry here, an empty
    // one if it has no UV.
    std::vector<std::optional<Point>> on_texture;  // as many
};

std::optional<Corners> read_corners(Call& call) {
    Corners corners;
    if (const Operand& points = *call.find(N::points); points.form != Operand::list) {
        auto places = points_in(call, points, of_corners);
        if (!places) return {};
        corners.on_texture.resize(places->size());
        corners.places = std::move(*places);
        return corners;
    }
    for (Call& corner : call.records(N::points)) {
        const auto at = corner.pixel(N::at);
        if (!at) return {};
        corners.places.push_back({double(at->x), double(at->y)});
        // emplace_back returns the new entry. An empty one is an error only if the corner did have
        // a UV that could not be read.
        if (!corners.on_texture.emplace_back(corner.point(N::uv)) && corner.given(N::uv)) return {};
    }
    return corners;
}

std::optional<Points> read_uv(Call& call, const Operand& source, const Modifiers& names) {
    // A written list starts out empty and is filled from its parts below; other operands are read
    // as a variable.
    std::optional<Points> points = source.form == Operand::list ? Points() : points_in(call, source, of_texture);
    for (const Operand& written : source.parts) {
        const auto point = expect_coordinate(call.of(written), call.statement.name, call.context);
        if (!point) return {};
        points->push_back(*point);
    }
    if (!points || !transform(call, *points, names, of_texture)) return {};
    return points;
}

/// In BASIC the modifiers of UV(...) stand inside it; scripts give them beside it, under names of their own.
std::optional<Points> read_uv(Call& call) {
    const Operand* uv = call.find(N::uv);
    // No points is a valid answer here and differs from nothing, which would stop the statement.
    if (!uv) return Points();
    if (uv->form != Operand::record) return read_uv(call, *uv, prefixed);
    // Lookups in this record find the modifiers inside the parentheses, so the plain names can't
    // be confused with those of the corners.
    Call inside = call.records(N::uv).front();
    return read_uv(inside, *inside.find(N::points), plain);
}

}  // namespace

std::optional<std::vector<GfxPolygonVertex>> read_outline(Call& call) {
    auto corners = read_corners(call);
    if (!corners) return {};
    const auto mapping = read_uv(call);
    // The texture places were transformed about their own centre in read_uv; here the corners
    // follow with the plain modifiers.
    if (!mapping || !transform(call, corners->places, plain, of_corners)) return {};
    std::vector<GfxPolygonVertex> vertices(corners->places.size());
    for (std::size_t i = 0; i < vertices.size(); ++i) {
        if (!fit_floats({corners->places[i].x, corners->places[i].y}, call.statement.name, call.context)) return {};
        vertices[i] = {static_cast<float>(corners->places[i].x), static_cast<float>(corners->places[i].y)};
        // The UV argument goes before the UV of the single corner. If it has three points for four
        // corners, the fourth uses its own, and surplus points are ignored. With neither, u and v
        // keep their initial values.
        if (const auto uv = i < mapping->size() ? (*mapping)[i] : corners->on_texture[i])
            vertices[i].u = static_cast<float>(uv->x), vertices[i].v = static_cast<float>(uv->y);
    }
    return vertices;
}

}  // namespace vorex
