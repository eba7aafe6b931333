// Times as they are stored and shown.
#pragma once
#include <chrono>
#include <string>

namespace vorex {

/// In UTC, with as many digits of a second as are exact: "2024-05-01T12:00:00.250+00:00".
std::string datetime_to_rfc3339(std::chrono::system_clock::time_point time);

}  // namespace vorex
