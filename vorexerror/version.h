// The version that games and other programs are told.
#pragma once
#include <string_view>

namespace vorex {

inline constexpr std::string_view product_version = "2.0.2";

}  // namespace vorex
