#include "vorexcore/world/random.h"

#include <algorithm>
#include <random>

namespace vorex {
namespace {

std::mt19937_64& generator() {
    thread_local std::mt19937_64 numbers(std::random_device{}());
    return numbers;
}

}  // namespace

double random_between(double low, double high) {
    const double part = double(generator()() >> 11) * 0x1p-53;
    return low + part * (high - low);
}

double random_whole(double base, std::int64_t low, std::int64_t high, bool nonzero) {
    constexpr double limit = 0x1p63;
    const double whole = base == base ? std::trunc(std::clamp(base, -limit, limit)) : 0;
    if (low > high) std::swap(low, high);
    if (nonzero && low == high && whole + double(low) == 0) return 1;
    std::uniform_int_distribution<std::int64_t> draw(low, high);
    for (;;) {
        const double sum = whole + double(draw(generator()));
        if (sum != 0 || !nonzero) return sum;
    }
}

}  // namespace vorex
