#pragma once
#include <chrono>

namespace vorex {

/// How long tests wait for what must come. Only a fault takes so long, on the busiest machine and under sanitizers.
inline constexpr std::chrono::seconds patience(120);

}  // namespace vorex
