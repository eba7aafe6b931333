// How a debugger shows values.
#pragma once
#include <string>

#include "vorexcore/value/value.h"

namespace vorex {

/// A text that tells the kinds apart: texts in quotes, at most 100 elements of an array.
std::string value_display_text(const GameValue& value);

/// A whole number without a point, as far as integers reach; any other as display() writes it.
std::string number_text(double value);

}  // namespace vorex
