// The clock that games see.
#pragma once
#include <chrono>

namespace vorex {

/// Milliseconds since the first call in this process; never goes back.
inline double program_clock() {
    static const auto start = std::chrono::steady_clock::now();
    return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count();
}

}  // namespace vorex
