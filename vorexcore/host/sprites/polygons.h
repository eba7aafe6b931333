// How a polygon is drawn, for SET POLYGON and for particles that are emitted from a shape.
#pragma once
#include <optional>

#include "vorexcore/host/statement.h"
#include "vorexcore/world/sprite.h"

namespace vorex {

/// TEXTURE, COLOR, FILL and UV in place of what a polygon has, or a new one would have. The world gets the UV shape.
/// What is refused has been reported.
std::optional<PolygonLook> read_polygon_look(Call& call, std::optional<PolygonLook> before);

}  // namespace vorex
