// The corners of a POLYGON: where they come from, and what SCALE, ROTATE, OFFSET and UV make of them.
#pragma once
#include <optional>
#include <vector>

#include "vorexcore/host/statement.h"
#include "vorexgfx-protocol/parts.h"

namespace vorex {

/// Nothing after a report.
std::optional<std::vector<GfxPolygonVertex>> read_outline(Call& call);

}  // namespace vorex
