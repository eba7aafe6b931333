// `math.noise`: gradient noise with the usual shuffle, in single precision, so that a game's landscapes are the same.
#include <cmath>

#include "vorexcore/lua/luau/library/parts.h"

namespace vorex::lua {
namespace {

constexpr std::uint8_t shuffled[256] = {
    151, 160, 137, 91,  90,  15,  131, 13,  201, 95,  96,  53,  194, 233, 7,   225, 140, 36,  103, 30,  69,  142,
    8,   99,  37,  240, 21,  10,  23,  190, 6,   148, 247, 120, 234, 75,  0,   26,  197, 62,  94,  252, 219, 203,
    117, 35,  11,  32,  57,  177, 33,  88,  237, 149, 56,  87,  174, 20,  125, 136, 171, 168, 68,  175, 74,  165,
    71,  134, 139, 48,  27,  166, 77,  146, 158, 231, 83,  111, 229, 122, 60,  211, 133, 230, 220, 105, 92,  41,
    55,  46,  245, 40,  244, 102, 143, 54,  65,  25,  63,  161, 1,   216, 80,  73,  209, 76,  132, 187, 208, 89,
    18,  169, 200, 196, 135, 130, 116, 188, 159, 86,  164, 100, 109, 198, 173, 186, 3,   64,  52,  217, 226, 250,
    124, 123, 5,   202, 38,  147, 118, 126, 255, 82,  85,  212, 207, 206, 59,  227, 47,  16,  58,  17,  182, 189,
    28,  42,  223, 183, 170, 213, 119, 248, 152, 2,   44,  154, 163, 70,  221, 153, 101, 155, 167, 43,  172, 9,
    129, 22,  39,  253, 19,  98,  108, 110, 79,  113, 224, 232, 178, 185, 112, 104, 218, 246, 97,  228, 251, 34,
    242, 193, 238, 210, 144, 12,  191, 179, 162, 241, 81,  51,  145, 235, 249, 14,  239, 107, 49,  192, 214, 31,
    181, 199, 106, 157, 184, 84,  204, 176, 115, 121, 50,  45,  127, 4,   150, 254, 138, 236, 205, 93,  222, 114,
    67,  29,  24,  72,  243, 141, 128, 195, 78,  66,  215, 61,  156, 180};

// Sixteen rows, so that the low four bits of a hash choose one; the last four repeat earlier ones.
constexpr float gradients[16][3] = {{1, 1, 0},  {-1, 1, 0},  {1, -1, 0}, {-1, -1, 0}, {1, 0, 1},  {-1, 0, 1},
                                    {1, 0, -1}, {-1, 0, -1}, {0, 1, 1},  {0, -1, 1},  {0, 1, -1}, {0, -1, -1},
                                    {1, 1, 0},  {0, -1, 1},  {-1, 1, 0}, {0, -1, -1}};

/// Where a number lies among the cells, whose pattern repeats after 256.
struct Axis {
    explicit Axis(double number) {
        // Reduced while still a double, because a float has too few digits for the fraction of a
        // large number: near 1000000 its steps are 0.0625 wide.
        const auto place = static_cast<float>(std::fmod(number, 256));
        // Rounds down, so -0.25 lies in cell -1 at offset 0.75. NaN, which an infinite number has
        // become too, must not be cast to int; its offset stays NaN and so does the result.
        cell = std::isnan(place) ? 0 : static_cast<int>(std::floor(place));
        offset = place - std::floor(place);
    }
    /// Between the values at the two sides of the cell.
    template <class Side>
    float blend(Side side) const {
        // The weight is 0 at offset 0, 0.5 at 0.5 and 1 at 1, and is flat at both ends, so that
        // neighbouring cells meet without a crease.
        const float weight = offset * offset * offset * (offset * (offset * 6 - 15) + 10), near = side(0);
        return near + weight * (side(1) - near);
    }

    int cell;
    float offset;
};

}  // namespace

int noise(lua_State* state) {
    const Axis x(luaL_checknumber(state, 1)), y(luaL_optnumber(state, 2, 0)), z(luaL_optnumber(state, 3, 0));
    const auto corner = [&](int right, int up, int back) {
        int hash = 0;
        // Each step hashes the previous result with the next axis, so the order of the axes
        // matters. The mask wraps cells: -1 becomes 255.
        for (const int cell : {x.cell + right, y.cell + up, z.cell + back}) hash = shuffled[(hash + cell) & 255];
        const float* const slope = gradients[hash & 15];
        return slope[0] * (x.offset - right) + slope[1] * (y.offset - up) + slope[2] * (z.offset - back);
    };
    // Blends the eight corners along x, then y, then z. Where all three numbers are whole, the
    // weights and the distances to the first corner are 0, and so is the result.
    return give(state, z.blend([&](int back) {
        return y.blend([&](int up) { return x.blend([&](int right) { return corner(right, up, back); }); });
    }));
}

}  // namespace vorex::lua
