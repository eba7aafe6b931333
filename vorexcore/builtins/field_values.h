// The fields of songs and instruments as a game reads them.
#pragma once
#include <concepts>
#include <cstdint>
#include <optional>
#include <string>

#include "vorexcore/value/value.h"

namespace vorex {

/// Whole numbers and flags are INTEGERs.
GameValue field_value(std::integral auto whole) { return static_cast<std::int64_t>(whole); }
GameValue field_value(std::floating_point auto number) { return static_cast<double>(number); }
inline GameValue field_value(const std::string& text) { return text; }
/// What isn't set is 0, or the empty text.
template <class Value>
GameValue field_value(const std::optional<Value>& value) {
    return field_value(value.value_or(Value()));
}

}  // namespace vorex
