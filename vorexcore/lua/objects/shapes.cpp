// `vorex.Mutation`: its points are read anew each time, since behaviors move them.
#include "vorexcore/lua/objects/objects.h"

namespace vorex::lua {
namespace {

using script::ShapePoints;

struct Shape {
    static constexpr const char* type = "Mutation";
    std::shared_ptr<script::OwnShape> own;
    std::shared_ptr<const void> charge;
};

std::shared_ptr<const void> charge_for(lua_State* state, const ShapePoints& points, LuaCaller& caller) {
    constexpr std::size_t bytes_in_the_world = 256, bytes_a_point = 32;
    return caller.engine.charge(state, bytes_in_the_world + points.size() * bytes_a_point);
}

ShapePoints points_of(lua_State* state, int argument) { return check<Shape>(state, argument).own->points(); }

void push_point(lua_State* state, Point point) { push_coordinate(state, {point.x, point.y}); }

int assign(lua_State* state, LuaCaller& caller) {
    const auto own = check<Shape>(state, 1).own;
    const auto points = script::shape_points(check_value(state, 2, caller, {.form = script::Expected::separate}));
    if (!points) raise(state, points.error());
    auto charge = charge_for(state, *points, caller);
    accepted(state, own->assign(*points));
    check<Shape>(state, 1).charge = std::move(charge);
    return 0;
}

int copy(lua_State* state, LuaCaller& caller) { return push_shape(state, points_of(state, 1), caller); }

int read_member(lua_State* state, LuaCaller&) {
    if (lua_type(state, 2) == LUA_TSTRING && member_name(state) != "points")
        return give_method(state, {{"assign", native<assign>}, {"copy", native<copy>}});
    const ShapePoints points = points_of(state, 1);
    if (lua_type(state, 2) != LUA_TSTRING) {
        const auto place = element_place(state, points.size());
        if (place) push_point(state, points[*place]);
        return place.has_value();
    }
    lua_createtable(state, static_cast<int>(points.size()), 0);
    for (int place = 0; const Point point : points) {
        push_point(state, point);
        lua_rawseti(state, -2, ++place);
    }
    return 1;
}

int count_points(lua_State* state, LuaCaller&) { return give(state, static_cast<double>(points_of(state, 1).size())); }

int add(lua_State* state, LuaCaller& caller) {
    if (!held<Shape>(state, 1) || !held<Shape>(state, 2)) raise(state, "a Mutation adds to another Mutation");
    ShapePoints points = points_of(state, 1);
    const ShapePoints more = points_of(state, 2);
    points.insert(points.end(), more.begin(), more.end());
    return push_shape(state, points, caller);
}

int equals(lua_State* state, LuaCaller&) { return give_whether(state, points_of(state, 1) == points_of(state, 2)); }

int to_string(lua_State* state, LuaCaller&) { return give_text(state, check<Shape>(state, 1).own->text()); }

}  // namespace

GameValue shape_at(lua_State* state, int index, script::Intake& intake) {
    const Shape* const shape = held<Shape>(state, index);
    if (!shape) return GameValue::unset();
    GameValue value = shape->own->value();
    return intake.count(value.as<Mutation>().points.size()) ? value : GameValue::unset();
}

int push_shape(lua_State* state, const ShapePoints& points, LuaCaller& caller) {
    auto charge = charge_for(state, points, caller);
    push_new(state, Shape{std::make_shared<script::OwnShape>(caller.context.program, points), std::move(charge)});
    return 1;
}

void install_shapes(lua_State* state) {
    define_class<Shape>(state, {{"__index", native<read_member>},
                                {"__len", native<count_points>},
                                {"__add", native<add>},
                                {"__eq", native<equals>},
                                {"__tostring", native<to_string>}});
}

}  // namespace vorex::lua
