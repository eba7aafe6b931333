// `math`
#include <lualib.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <limits>
#include <numbers>
#include <random>

#include "vorexcore/lua/luau/library/parts.h"

namespace vorex::lua {
namespace {

double number(lua_State* state, int argument) { return luaL_checknumber(state, argument); }

int clamp(lua_State* state) {
    const double value = number(state, 1), low = number(state, 2), high = number(state, 3);
    // A NaN bound makes the comparison fail and so raises the same error as swapped bounds, while
    // a NaN value passes through unchanged.
    luaL_argcheck(state, low <= high, 3, "max must be greater than or equal to min");
    return give(state, std::clamp(value, low, high));
}

int lerp(lua_State* state) {
    const double from = number(state, 1), to = number(state, 2), part = number(state, 3);
    // The end is given as it is, since the sum can round: from 1e16 to 1, `to - from` rounds to
    // -1e16 and the sum would be 0. A part outside 0 to 1 goes on along the line.
    return give(state, part == 1 ? to : from + (to - from) * part);
}

int map(lua_State* state) {
    const double value = number(state, 1), low = number(state, 2), high = number(state, 3);
    const double new_low = number(state, 4), new_high = number(state, 5);
    // Nothing is clamped: 15 mapped from 0..10 to 0..100 gives 150. Equal `low` and `high` divide
    // by zero, which gives an infinity or NaN and no error.
    return give(state, new_low + (value - low) * (new_high - new_low) / (high - low));
}

int logarithm(lua_State* state) {
    if (lua_isnoneornil(state, 2) || number(state, 2) != 2) return call_original(state);
    return give(state, std::log2(number(state, 1)));
}

// ---- random numbers: each state has its own ----

/// A permuted congruential generator, which needs no more than this.
struct Generator {
    std::uint64_t state;

    std::uint32_t next() {
        const std::uint64_t old = state;
        state = old * 6364136223846793005u + 105;
        return std::rotr(static_cast<std::uint32_t>((old >> 18 ^ old) >> 27), static_cast<int>(old >> 59));
    }
    void seed(std::uint64_t value) {
        // The last step carries the seed into the high bits that results are taken from. Without
        // it, seed 1 would leave the state at 106, whose first result is 0.
        state = 0;
        next();
        state += value;
        next();
    }
};

Generator& generator(lua_State* state) { return *static_cast<Generator*>(lua_touserdata(state, lua_upvalueindex(1))); }

int random_number(lua_State* state) {
    const int count = lua_gettop(state);
    if (count > 2) luaL_error(state, "wrong number of arguments");
    // Drawn before the bounds are checked, so a call with a bad interval moves the sequence on
    // too.
    const std::uint64_t bits = generator(state).next();
    if (count == 0)
        return give(state, std::ldexp(static_cast<double>(bits | std::uint64_t{generator(state).next()} << 32), -64));
    const std::int64_t low = count == 2 ? check_int(state, 1) : 1, high = check_int(state, count);
    luaL_argcheck(state, low <= high, count, "interval is empty");
    luaL_argcheck(state, high - low < UINT32_MAX, count, "interval is too large");
    // Scales 32 bits to the interval without a division: for 1 to 6, bits of 0x80000000 give 6 *
    // 2^31 >> 32 = 3, so 4; the largest bits give 5, so 6. The check above keeps the product
    // within 64 bits.
    const auto drawn = static_cast<std::int64_t>(static_cast<std::uint64_t>(high - low + 1) * bits >> 32);
    return give(state, static_cast<double>(low + drawn));
}

int seed_random(lua_State* state) {
    generator(state).seed(static_cast<std::uint64_t>(check_long(state, 1)));
    return 0;
}

constexpr luaL_Reg functions[] = {
    {"clamp", clamp},
    {"isfinite", [](lua_State* state) { return give_whether(state, std::isfinite(number(state, 1))); }},
    {"isinf", [](lua_State* state) { return give_whether(state, std::isinf(number(state, 1))); }},
    {"isnan", [](lua_State* state) { return give_whether(state, std::isnan(number(state, 1))); }},
    {"lerp", lerp},
    {"log10", [](lua_State* state) { return give(state, std::log10(number(state, 1))); }},
    {"map", map},
    {"noise", noise},
    {"round", [](lua_State* state) { return give(state, std::round(number(state, 1))); }},
    {"sign", [](lua_State* state) { return give(state, (number(state, 1) > 0) - (number(state, 1) < 0)); }},
};
// The empty entry ends the list, since `luaL_setfuncs` is given no length.
constexpr luaL_Reg with_generator[] = {{"random", random_number}, {"randomseed", seed_random}, {}};
constexpr std::pair<const char*, double> constants[] = {
    {"e", std::numbers::e},        {"nan", std::numeric_limits<double>::quiet_NaN()},
    {"phi", std::numbers::phi},    {"sqrt2", std::numbers::sqrt2},
    {"tau", 2 * std::numbers::pi},
};

}  // namespace

void open_math(lua_State* state) {
    new_library(state, "math", functions, luaopen_math,
                {"abs",  "acos",  "asin", "atan",  "atan2", "ceil",  "cos",  "cosh", "deg",
                 "exp",  "floor", "fmod", "frexp", "huge",  "ldexp", "log",  "max",  "min",
                 "modf", "pi",    "pow",  "rad",   "sin",   "sinh",  "sqrt", "tan",  "tanh"});
    wrap(state, "log", logarithm);
    for (const auto& [name, value] : constants) {
        lua_pushnumber(state, value);
        lua_setfield(state, -2, name);
    }
    std::random_device chance;
    (new (lua_newuserdata(state, sizeof(Generator))) Generator)->seed(std::uint64_t{chance()} << 32 | chance());
    // Both functions get the same userdata as their upvalue, so `randomseed` acts on what `random`
    // draws. The call pops it, which leaves the library's table on top, as `new_library` did.
    luaL_setfuncs(state, with_generator, 1);
}

}  // namespace vorex::lua
