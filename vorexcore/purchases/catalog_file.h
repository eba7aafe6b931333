// Where a game says what it sells.
#pragma once
#include <filesystem>
#include <memory>

#include "vorexcore/records/catalog.h"
#include "vorexerror/result.h"

namespace vorex {

inline std::filesystem::path catalog_path(const std::filesystem::path& game_folder) { return game_folder / "iap.json"; }

/// Null for a game without the file.
Result<std::shared_ptr<const IapConfig>> read_catalog(const std::filesystem::path& game_folder);

}  // namespace vorex
