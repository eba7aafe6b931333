// Opens sealed game archives and unpacks them.
#pragma once
#include <cstdint>
#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "vorexcart/manifest.h"
#include "vorexerror/result.h"

namespace vorex {

struct CartKeys {
    std::string game_secret = std::string(32, '\0');       // must be the one that the archive was sealed with
    std::optional<std::string> public_key = std::nullopt;  // 32 bytes; where given, only archives signed by it open
};

/// An archive whose manifest could be read. The file stays open.
struct OpenedCart {
    std::shared_ptr<std::istream> file;
    std::uint64_t size = 0;
    std::string archive_key;
    VorexCartManifest manifest;
};

Result<OpenedCart> open_cart_file(const std::filesystem::path& path, const CartKeys& keys);

/// Writes the archive's files below a folder and checks each one. An archive that unpacks to more than `most_bytes`
/// is refused. Gives the paths that would have left the folder; these files are left out.
Result<std::vector<std::string>> extract_cart_files(const OpenedCart& cart, const std::filesystem::path& folder,
                                                    std::uint64_t most_bytes = std::uint64_t(4) << 30);

}  // namespace vorex
