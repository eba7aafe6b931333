/*
 * Moves a game between its two forms, folder and archive, and describes the archive that is
 * offered to players. Unpacking and packing both write to temporary paths and hand their ownership
 * to the caller. Describing an archive reads it once from start to end, which yields size and hash
 * of the same bytes.
 */
#include "vorexcore/server/start/game_source.h"

#include <fmt/format.h>

#include <cerrno>
#include <cstring>
#include <fstream>

#include "vorexcart/writer.h"
#include "vorexcore/net/wire/log_text.h"
#include "vorexcrypto/crypto.h"
#include "vorexcrypto/encoding.h"
#include "vorexerror/log.h"

namespace vorex {

namespace fs = std::filesystem;

Result<TemporaryPath> extract_cart_to_temp(const fs::path& path, const CartKeys& keys) {
    const auto cart = TRY(open_cart_file(path, keys).in(fmt::format("open {}: ", path.string())));
    auto folder = TRY(TemporaryPath::make_folder("vorexnet-cart-").in("create tempdir: "));
    const auto left_out = TRY(extract_cart_files(cart, folder.path()).in(fmt::format("extract {}: ", path.string())));
    // Files left out for their paths don't fail the extraction; they are only logged, with names
    // passed through log_text because they come from the archive.
    for (auto& name : left_out) warn("[vorexcart] Skipping file with path traversal: {}", log_text(name));
    return folder;
}

Result<NamedCart> pack_game_dir_to_cart(const fs::path& game_dir, const std::string& game_secret,
                                        const fs::path& database_file) {
    auto name = game_dir.filename().string();
    // A path that ends in a slash has no filename: "games/chess/" gives an empty one.
    if (name.empty()) name = "game";
    VorexCartManifest manifest{.gameId = name};
    manifest.name = name;
    // The signing seed is random for each call, so packing the same folder twice signs with
    // different keys.
    CartWriter writer({.manifest = manifest, .signing_seed = random_bytes(32), .game_secret = game_secret});

    // SQLite keeps what it is about to write in files beside the database.
    const auto is_database = [&](const fs::path& file) {
        // Both paths are compared as plain text, so they must be written the same way. Beside
        // "game.db" this leaves out "game.db-wal", while "game.db2" is packed.
        const std::string_view path = file.native(), database = database_file.native();
        if (database.empty() || !path.starts_with(database)) return false;
        const auto ending = path.substr(database.size());
        return ending.empty() || ending == "-journal" || ending == "-wal" || ending == "-shm" || ending == "-reserve";
    };
    TRY(writer.add_directory(game_dir, is_database).in("add_directory: "));
    auto file = TRY(TemporaryPath::make_file(name + "-", ".vorexcart").in("tempfile: "));
    std::ofstream out(file.path(), std::ios::binary);
    if (!out) return Failure{fmt::format("write tempfile: {}", std::strerror(errno))};
    TRY(writer.write(out).in("build: "));
    return NamedCart{std::move(file), name};
}

Result<ServedCart> read_served_cart(const fs::path& path, const std::optional<std::string>& display_name) {
    std::ifstream file(path, std::ios::binary);
    ServedCart cart{.path = path, .file_name = path.filename(), .stem = path.stem()};
    Sha256 hash;
    std::string piece(1 << 16, '\0');
    // The last read is usually short and fails, yet has delivered bytes, so gcount decides and not
    // the stream's state. 150000 bytes come as 65536, 65536 and 18928.
    while (file.read(piece.data(), std::streamsize(piece.size())), file.gcount() > 0) {
        hash.add(std::string_view(piece).substr(0, std::size_t(file.gcount())));
        cart.size += std::uint64_t(file.gcount());
    }
    // A file that couldn't be opened also ends the loop at once, but without reaching the end, and
    // so fails here.
    if (!file.eof()) return Failure{fmt::format("read cart {}: {}", path.string(), std::strerror(errno))};
    cart.sha256_hex = to_hex(hash.finish());
    cart.display_name = display_name.value_or(cart.stem);
    return cart;
}

}  // namespace vorex
