// Coordinates and ranges. They never change, and their numbers lie in Lua's own memory.
#include <fmt/format.h>

#include <algorithm>
#include <span>

#include "vorexcore/lua/objects/objects.h"

namespace vorex::lua {
namespace {

using Numbers = std::span<const double>;

/// The numbers follow it.
struct Parts {
    std::size_t count;
    Numbers numbers() const { return {reinterpret_cast<const double*>(this + 1), count}; }
};
struct LuaCoordinate : Parts {
    static constexpr const char* type = "Coordinate";
};
/// Those of its start, then those of its end.
struct LuaRange : Parts {
    static constexpr const char* type = "Range";
    Numbers start() const { return numbers().first(count / 2); }
    Numbers stop() const { return numbers().last(count / 2); }
};

template <class Kind>
double* push_parts(lua_State* state, std::size_t count) {
    return reinterpret_cast<double*>(&push_new(state, Kind{{count}}, count * sizeof(double)) + 1);
}

template <class Kind>
int equals(lua_State* state) {
    return give_whether(state, std::ranges::equal(check<Kind>(state, 1).numbers(), check<Kind>(state, 2).numbers()));
}

int to_string(lua_State* state, LuaCaller& caller) { return give_text(state, display(check_value(state, 1, caller))); }

int refuse_change(lua_State* state) {
    return luaL_error(state, "a %s never changes: make a new one", type_name(state, 1));
}

// ---- coordinates ----

int make_coordinate(lua_State* state, LuaCaller& caller) {
    const int count = std::max(lua_gettop(state), 1);
    script::Intake intake(caller.session.dialect);
    Components place(static_cast<std::size_t>(count));
    for (int i = 0; i < count; ++i) place[static_cast<std::size_t>(i)] = component(state, i + 1, intake);
    if (intake.refusal) raise(state, intake.refusal->text);
    return push_coordinate(state, place);
}

int read_component(lua_State* state) {
    const Numbers numbers = check<LuaCoordinate>(state, 1).numbers();
    const std::string_view name = member_name(state);
    const std::size_t axis =
        name.size() == 1 ? std::string_view("xyz").find(name) : element_place(state, numbers.size()).value_or(SIZE_MAX);
    return axis < numbers.size() ? give(state, numbers[axis]) : 0;
}

int count_components(lua_State* state) {
    return give(state, static_cast<double>(check<LuaCoordinate>(state, 1).count));
}

// ---- ranges ----

int make_range(lua_State* state, LuaCaller& caller) {
    const script::Expected end{ops::ParamKind::NumberOrCoordinate};
    const GameValue start = check_value(state, 1, caller, end), stop = check_value(state, 2, caller, end);
    script::Intake intake(caller.session.dialect);
    const GameValue range = intake.range(start, stop);
    if (intake.refusal) raise(state, intake.refusal->text);
    return push_range(state, range.as<Range>());
}

int read_end(lua_State* state) {
    const LuaRange& range = check<LuaRange>(state, 1);
    const std::string_view name = member_name(state);
    if (name != "start" && name != "stop") return give_method(state, {});
    const Numbers end = name == "start" ? range.start() : range.stop();
    return end.size() == 1 ? give(state, end.front()) : push_coordinate(state, Components(end));
}

}  // namespace

double component(lua_State* state, int index, script::Intake& intake) {
    if (lua_type(state, index) != LUA_TNUMBER)
        intake.refuse(script::Refusal::type, fmt::format("a coordinate is a table of numbers, and this one holds a {}",
                                                         lua_isnone(state, index) ? "nil" : type_name(state, index)));
    const double number = lua_tonumber(state, index);
    intake.number(number);
    return number;
}

GameValue place_at(lua_State* state, int index, script::Intake& intake) {
    if (const auto* place = held<LuaCoordinate>(state, index))
        return intake.count(place->count) ? coordinate(Components(place->numbers())) : GameValue::unset();
    if (const auto* range = held<LuaRange>(state, index); range && intake.count(range->count))
        return GameValue::make<Range>(Components(range->start()), Components(range->stop()));
    const auto* vector = held<Vector>(state, index);
    if (!vector) return GameValue::unset();
    const auto [x, y, z] = vector->parts;
    for (const float part : vector->parts) intake.number(part);
    return intake.failed() ? GameValue::unset() : coordinate(Components{x, y, z});
}

int push_coordinate(lua_State* state, const Components& place) {
    std::ranges::copy(place, push_parts<LuaCoordinate>(state, place.size()));
    return 1;
}

int push_range(lua_State* state, const Range& range) {
    double* const numbers = push_parts<LuaRange>(state, 2 * range.start.size());
    std::ranges::copy(range.end, std::ranges::copy(range.start, numbers).out);
    return 1;
}

void install_coordinates(lua_State* state) {
    define_class<LuaCoordinate>(state, {{"__index", read_component},
                                        {"__newindex", refuse_change},
                                        {"__len", count_components},
                                        {"__eq", equals<LuaCoordinate>},
                                        {"__tostring", native<to_string>}});
    define_class<LuaRange>(state, {{"__index", read_end},
                                   {"__newindex", refuse_change},
                                   {"__eq", equals<LuaRange>},
                                   {"__tostring", native<to_string>}});
    set_functions(state, {{"coord", native<make_coordinate>}, {"range", native<make_range>}});
}

}  // namespace vorex::lua
