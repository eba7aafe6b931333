// `bit32`. Lua's own rounds a fraction, where Luau drops it.
#include <algorithm>
#include <bit>
#include <functional>

#include "vorexcore/lua/luau/library/parts.h"

namespace vorex::lua {
namespace {

using Bits = std::uint32_t;
constexpr Bits all = UINT32_MAX;

template <class Operation>
Bits combined(lua_State* state, Bits bits) {
    for (int argument = 1; argument <= lua_gettop(state); ++argument)
        bits = Operation()(bits, check_bits(state, argument));
    return bits;
}

Bits shifted_left(Bits bits, std::int64_t by) { return by <= -32 || by >= 32 ? 0 : by < 0 ? bits >> -by : bits << by; }

template <int direction>
int shift(lua_State* state) {
    const Bits bits = check_bits(state, 1);
    return give(state, shifted_left(bits, std::int64_t{check_int(state, 2)} * direction));
}

int shift_with_sign(lua_State* state) {
    const auto bits = static_cast<std::int32_t>(check_bits(state, 1));
    const int by = check_int(state, 2);
    return by < 0 ? shift<-1>(state) : give(state, static_cast<Bits>(bits >> std::min(by, 31)));
}

template <int direction>
int rotate(lua_State* state) {
    const Bits bits = check_bits(state, 1);
    return give(state, std::rotl(bits, check_int(state, 2) % 32 * direction));
}

struct Field {
    int first;
    Bits mask;
};
Field check_field(lua_State* state, int argument) {
    const int first = check_int(state, argument), width = optional_int(state, argument + 1, 1);
    luaL_argcheck(state, first >= 0, argument, "field cannot be negative");
    luaL_argcheck(state, width > 0, argument + 1, "width must be positive");
    if (width > 32 - first) luaL_error(state, "trying to access non-existent bits");
    return {first, all >> (32 - width) << first};
}

int extract(lua_State* state) {
    const Bits bits = check_bits(state, 1);
    const auto [first, mask] = check_field(state, 2);
    return give(state, (bits & mask) >> first);
}

int replace(lua_State* state) {
    const Bits bits = check_bits(state, 1), value = check_bits(state, 2);
    const auto [first, mask] = check_field(state, 3);
    return give(state, (bits & ~mask) | (value << first & mask));
}

constexpr luaL_Reg functions[] = {
    {"arshift", shift_with_sign},
    {"band", [](lua_State* state) { return give(state, combined<std::bit_and<>>(state, all)); }},
    {"bnot", [](lua_State* state) { return give(state, ~check_bits(state, 1)); }},
    {"bor", [](lua_State* state) { return give(state, combined<std::bit_or<>>(state, 0)); }},
    {"btest", [](lua_State* state) { return give_whether(state, combined<std::bit_and<>>(state, all) != 0); }},
    {"bxor", [](lua_State* state) { return give(state, combined<std::bit_xor<>>(state, 0)); }},
    {"byteswap", [](lua_State* state) { return give(state, __builtin_bswap32(check_bits(state, 1))); }},
    {"countlz", [](lua_State* state) { return give(state, std::countl_zero(check_bits(state, 1))); }},
    {"countrz", [](lua_State* state) { return give(state, std::countr_zero(check_bits(state, 1))); }},
    {"extract", extract},
    {"lrotate", rotate<1>},
    {"lshift", shift<1>},
    {"replace", replace},
    {"rrotate", rotate<-1>},
    {"rshift", shift<-1>},
};

}  // namespace

void open_bit32(lua_State* state) { new_library(state, "bit32", functions); }

}  // namespace vorex::lua
