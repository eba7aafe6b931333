#pragma once
#include "vorexcore/value/value.h"

namespace vorex {

/// Equal and of the same kind, also whatever they hold: the text "7" and the number 7 are only equal.
bool is_same_value(const GameValue& one, const GameValue& other);

}  // namespace vorex
