/*
 * Reads a game's catalog from its folder into a shared, read-only config, keeping a game without a
 * catalog apart from one whose catalog can't be read or parsed.
 */
#include "vorexcore/purchases/catalog_file.h"

#include <fmt/core.h>

#include <cerrno>
#include <cstring>
#include <fstream>
#include <sstream>

#include "vorexrecord/json.h"

namespace vorex {

Result<std::shared_ptr<const IapConfig>> read_catalog(const std::filesystem::path& game_folder) {
    const auto path = catalog_path(game_folder);
    std::error_code ignored;
    // An error while looking also counts as "no file", and gives null.
    if (!std::filesystem::exists(path, ignored)) return nullptr;

    std::ifstream file(path);
    std::ostringstream text;
    // Inserting a buffer without characters would set failbit on `text`, so an empty file skips it
    // and reaches the parser as empty text.
    if (file.peek() != std::ifstream::traits_type::eof()) text << file.rdbuf();
    if (!file.is_open() || file.bad()) return Failure{fmt::format("read {}: {}", path.string(), std::strerror(errno))};

    auto catalog = std::make_shared<IapConfig>();
    if (const auto wrong = record::read_json(text.str(), *catalog))
        return Failure{"Failed to parse iap.json: " + *wrong};
    return catalog;
}

}  // namespace vorex
