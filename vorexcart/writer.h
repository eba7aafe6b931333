// Packs a game into a sealed archive.
#pragma once
#include <cstdint>
#include <filesystem>
#include <functional>
#include <iosfwd>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "vorexcart/manifest.h"
#include "vorexerror/result.h"

namespace vorex {

struct CartWriterConfig {
    VorexCartManifest manifest;  // what it says of the game; the writer fills in `files` and `created`
    std::string signing_seed;    // 32 bytes, from which the Ed25519 key is made
    std::string game_secret;     // 32 bytes, shared by all who write or read this game's archives
    int compression_level = 3;
    std::uint32_t default_chunk_size = 1 << 20;
};

struct CartFileOptions {
    std::optional<bool> compress = std::nullopt;  // else unless the file's name says that it is compressed already
    std::optional<std::uint32_t> chunk_size = std::nullopt;
};

class CartWriter {
public:
    explicit CartWriter(CartWriterConfig config);

    void add_file(std::string_view virtual_path, std::string data, CartFileOptions options = {});
    /// Adds all files below a folder but links, what has a name that begins with a dot, and files that `skip` picks.
    /// They are read when the archive is written.
    Result<> add_directory(const std::filesystem::path& folder,
                           const std::function<bool(const std::filesystem::path&)>& skip = {});

    /// The stream must be able to go back to its beginning. Two archives of the same files are never alike.
    Result<> write(std::ostream& out) const;

private:
    struct PendingFile {
        std::string virtual_path;
        std::variant<std::string, std::filesystem::path> content;
        CartFileOptions options;
    };
    Result<FileEntry> write_file(std::ostream& out, const PendingFile& file, std::uint64_t offset) const;

    CartWriterConfig config;
    std::string salt, archive_key;
    std::vector<PendingFile> files;
};

}  // namespace vorex
