// The clock of tokens, signatures and what is stored.
#pragma once
#include <chrono>
#include <cstdint>

namespace vorex {

/// Whole seconds since 1970 began.
inline std::int64_t unix_time() {
    using namespace std::chrono;
    return duration_cast<seconds>(system_clock::now().time_since_epoch()).count();
}

}  // namespace vorex
