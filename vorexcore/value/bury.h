// How containers let go of what they hold.
#pragma once
#include <vector>

#include "vorexcore/value/value.h"

namespace vorex {

/// Empties a container that dies. A chain of a million objects would otherwise die from the inside of a million
/// destructors, and take the stack with it. This works when memory has run out, too.
void bury(std::vector<GameValue>& values);
void bury(std::vector<std::pair<std::string, GameValue>>& fields);

}  // namespace vorex
