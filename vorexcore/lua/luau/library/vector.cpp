// `vector`: three numbers of single precision that never change.
#include <algorithm>
#include <cmath>
#include <functional>

#include "vorexcore/lua/luau/library/parts.h"
#include "vorexerror/ascii.h"

namespace vorex::lua {
namespace {

constexpr std::string_view axes = "xyz";

/// A vector of what `part` gives for each axis.
template <class Part>
int give_parts(lua_State* state, Part part) {
    push_new(state, Vector{{part(0), part(1), part(2)}});
    return 1;
}

const float* parts_of(lua_State* state, int argument) { return check<Vector>(state, argument).parts; }

float dot(const float* one, const float* other) { return one[0] * other[0] + one[1] * other[1] + one[2] * other[2]; }

Vector cross(const float* one, const float* other) {
    return {{one[1] * other[2] - one[2] * other[1], one[2] * other[0] - one[0] * other[2],
             one[0] * other[1] - one[1] * other[0]}};
}

// ---- operators ----

template <class Operation>
int calculate(lua_State* state, const char* name, bool takes_numbers, Operation operation) {
    const auto operand = [&](int index) {
        if (const Vector* vector = held<Vector>(state, index)) return *vector;
        if (!takes_numbers || !lua_isnumber(state, index))
            luaL_error(state, "attempt to perform arithmetic (%s) on %s and %s", name, type_name(state, 1),
                       type_name(state, 2));
        const auto number = static_cast<float>(lua_tonumber(state, index));
        return Vector{{number, number, number}};
    };
    const Vector left = operand(1), right = operand(2);
    return give_parts(state, [&](int axis) { return operation(left.parts[axis], right.parts[axis]); });
}

template <float (*change)(float)>
int each_part(lua_State* state) {
    return give_parts(state, [parts = parts_of(state, 1)](int axis) { return change(parts[axis]); });
}
float negated(float part) { return -part; }
float absolute(float part) { return std::abs(part); }
float rounded_up(float part) { return std::ceil(part); }
float rounded_down(float part) { return std::floor(part); }
float sign(float part) { return static_cast<float>((part > 0) - (part < 0)); }
float floored_quotient(float left, float right) { return std::floor(left / right); }

int refuse_key(lua_State* state) {
    return luaL_error(state, "attempt to index vector with '%s'", make_shown(state, 2).data());
}

int index(lua_State* state) {
    const std::string_view key = lua_type(state, 2) == LUA_TSTRING ? text_at(state, 2) : "";
    const std::size_t axis = key.size() == 1 ? axes.find(small_letter(key[0])) : axes.npos;
    return axis == axes.npos ? refuse_key(state) : give(state, parts_of(state, 1)[axis]);
}

int equals(lua_State* state) {
    return give_whether(state, std::ranges::equal(check<Vector>(state, 1).parts, check<Vector>(state, 2).parts));
}

int to_string(lua_State* state) {
    const float* const parts = parts_of(state, 1);
    return give_text(state, number_text(parts[0]) + ", " + number_text(parts[1]) + ", " + number_text(parts[2]));
}

constexpr luaL_Reg metamethods[] = {
    {"__add", [](lua_State* state) { return calculate(state, "add", false, std::plus()); }},
    {"__sub", [](lua_State* state) { return calculate(state, "sub", false, std::minus()); }},
    {"__mul", [](lua_State* state) { return calculate(state, "mul", true, std::multiplies()); }},
    {"__div", [](lua_State* state) { return calculate(state, "div", true, std::divides()); }},
    {"__idiv", [](lua_State* state) { return calculate(state, "idiv", true, floored_quotient); }},
    {"__unm", each_part<negated>},
    {"__eq", equals},
    {"__index", index},
    {"__newindex", refuse_key},
    {"__tostring", to_string},
};

// ---- functions ----

int create(lua_State* state) {
    return give_parts(state, [&](int axis) {
        return static_cast<float>(axis < 2 || lua_gettop(state) > 2 ? luaL_checknumber(state, axis + 1) : 0);
    });
}

int magnitude(lua_State* state) { return give(state, std::sqrt(dot(parts_of(state, 1), parts_of(state, 1)))); }

int normalize(lua_State* state) {
    const float* const parts = parts_of(state, 1);
    const float scale = 1 / std::sqrt(dot(parts, parts));
    return give_parts(state, [&](int axis) { return parts[axis] * scale; });
}

int dot_product(lua_State* state) {
    const float *const one = parts_of(state, 1), *const other = parts_of(state, 2);
    return give(state, dot(one, other));
}

int cross_product(lua_State* state) {
    const float *const one = parts_of(state, 1), *const other = parts_of(state, 2);
    push_new(state, cross(one, other));
    return 1;
}

int angle(lua_State* state) {
    const float *const one = parts_of(state, 1), *const other = parts_of(state, 2);
    const Vector normal = cross(one, other);
    const double size = std::atan2(std::sqrt(double{dot(normal.parts, normal.parts)}), double{dot(one, other)});
    return give(state, !lua_isnoneornil(state, 3) && dot(normal.parts, parts_of(state, 3)) < 0 ? -size : size);
}

int clamp(lua_State* state) {
    const float *const parts = parts_of(state, 1), *const low = parts_of(state, 2), *const high = parts_of(state, 3);
    return give_parts(state, [&](int axis) {
        if (!(low[axis] <= high[axis]))
            luaL_argerror(
                state, 3,
                lua_pushfstring(state, "max.%c must be greater than or equal to min.%c", axes[axis], axes[axis]));
        return std::clamp(parts[axis], low[axis], high[axis]);
    });
}

int lerp(lua_State* state) {
    const float *const from = parts_of(state, 1), *const to = parts_of(state, 2);
    const auto part = static_cast<float>(luaL_checknumber(state, 3));
    return give_parts(state,
                      [&](int axis) { return part == 1 ? to[axis] : from[axis] + (to[axis] - from[axis]) * part; });
}

template <class Order>
int first_by(lua_State* state) {
    return give_parts(state, [&](int axis) {
        float first = parts_of(state, 1)[axis];
        for (int argument = 2; argument <= lua_gettop(state); ++argument)
            first = std::min(first, parts_of(state, argument)[axis], Order());
        return first;
    });
}

constexpr luaL_Reg functions[] = {
    {"abs", each_part<absolute>},
    {"angle", angle},
    {"ceil", each_part<rounded_up>},
    {"clamp", clamp},
    {"create", create},
    {"cross", cross_product},
    {"dot", dot_product},
    {"floor", each_part<rounded_down>},
    {"lerp", lerp},
    {"magnitude", magnitude},
    {"max", first_by<std::greater<>>},
    {"min", first_by<std::less<>>},
    {"normalize", normalize},
    {"sign", each_part<sign>},
};

}  // namespace

void open_vector(lua_State* state) {
    define_class<Vector>(state, metamethods);
    new_library(state, "vector", functions);
    push_new(state, Vector{{0, 0, 0}});
    lua_setfield(state, -2, "zero");
    push_new(state, Vector{{1, 1, 1}});
    lua_setfield(state, -2, "one");
}

}  // namespace vorex::lua
