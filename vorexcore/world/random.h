// Random numbers for behaviours, from a generator of the calling thread.
#pragma once
#include <cstdint>

namespace vorex {

/// From low up to, not including, high; the bounds may be swapped.
double random_between(double low, double high);
/// The whole part of `base` plus a whole number from low to high. `nonzero`: the sum isn't 0, whatever the range.
double random_whole(double base, std::int64_t low, std::int64_t high, bool nonzero);

}  // namespace vorex
