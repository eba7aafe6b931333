// Map files: JSON, as map editors write it.
#pragma once
#include <string>
#include <string_view>

#include "vorexcore/exec/loader.h"
#include "vorexcore/media/tile_map.h"

namespace vorex {

/// What is missing in the file, or of another kind than expected, has its usual value.
Result<TileMap> read_map_file(FileLoader& loader, std::string_view file);

/// The path of a file that a map file names, counted from the map's folder.
std::string resolve_map_path(std::string_view name, std::string_view map_file);

}  // namespace vorex
