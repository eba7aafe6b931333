// Where the game comes from, and the archive that players' clients download.
#pragma once
#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>

#include "vorexcart/reader.h"
#include "vorexcore/server/start/temporary_path.h"
#include "vorexerror/result.h"

namespace vorex {

struct GameSource {
    std::filesystem::path folder;               // where the game lies; the server runs in it
    std::optional<std::filesystem::path> cart;  // the archive that it came from
    std::optional<std::string> display_name;
    std::optional<TemporaryPath> downloaded, extracted;  // for as long as the server runs
    CartKeys keys;
};

/// An archive in a temporary file, with the name that was found for its game.
struct NamedCart {
    TemporaryPath file;
    std::string name;
};

/// An address for the log: without the user, the password and the query, which may hold a key.
std::string shown_url(const std::string& url);
/// Whether nobody on the way could have put another archive in place of the one that was asked for.
bool is_safe_url(const std::string& url);
Result<NamedCart> download_cart_url(const std::string& url);

/// Opens, checks and unpacks an archive. It may run only when this gives a folder.
Result<TemporaryPath> extract_cart_to_temp(const std::filesystem::path& cart, const CartKeys& keys);

/// Packs the game folder, but never the server's own database, which may lie in it.
Result<NamedCart> pack_game_dir_to_cart(const std::filesystem::path& game_dir, const std::string& game_secret,
                                        const std::filesystem::path& database_file);

/// The archive that is offered for download.
struct ServedCart {
    std::filesystem::path path;
    std::string file_name, stem, sha256_hex, display_name;
    std::uint64_t size = 0;
    std::optional<TemporaryPath> temporary;  // the file, if it was packed to be offered and goes with this
};
/// Without a display name the file's name serves.
Result<ServedCart> read_served_cart(const std::filesystem::path& path, const std::optional<std::string>& display_name);

}  // namespace vorex
