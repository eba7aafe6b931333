// Memory for many values at once.
#pragma once
#include <cstddef>
#include <vector>

#include "vorexcore/value/value.h"

namespace vorex {

/// No elements yet, and room for so many. Getting memory page by page is most of what a large array costs, so the
/// system is asked for large pages.
std::vector<GameValue> with_room_for(std::size_t count);

}  // namespace vorex
