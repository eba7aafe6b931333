/*
 * Opens an archive by way of its header, which says where the sealed manifest lies and holds the
 * salt for the archive's key. Unpacking then follows the manifest's entries: each chunk is read,
 * unsealed and, if need be, decompressed into a `Target`, which writes and hashes in one go. All
 * reads move the position of the one stream in `OpenedCart`, so two threads must not unpack from
 * the same opened archive at once.
 */
#include "vorexcart/reader.h"

#include <fmt/format.h>
#include <zstd.h>

#include <cerrno>
#include <fstream>

#include "vorexcart/format.h"
#include "vorexcrypto/encoding.h"
#include "vorexrecord/binary.h"
#include "vorexrecord/json.h"

namespace vorex {

namespace {

Failure bad_format(std::string_view what) { return {fmt::format("Invalid format: {}", what)}; }

Result<std::string> read_at(std::istream& file, std::uint64_t offset, std::uint64_t size) {
    std::string bytes(size, '\0');
    // An earlier read that ran past the end leaves its fail flag set, and with it every later seek
    // on this shared stream would fail.
    file.clear();
    if (!file.seekg(std::streamoff(offset)).read(bytes.data(), std::streamsize(size))) return cart::io_error(errno);
    return bytes;
}

Result<std::string> open_seal(const std::string& key, std::string_view nonce, std::string_view sealed) {
    auto bytes = unseal(key, nonce, sealed);
    if (!bytes) return Failure{"Decryption failed: the data is damaged, or sealed with another key"};
    return std::move(*bytes);
}

/// Only a part `..` leads out of the folder, so a file named `a..b` stays. A NUL would end the path for the system.
bool leaves_folder(std::string_view path) {
    if (path.find('\0') != path.npos) return true;
    // Looks at one part between slashes at a time. In `a/../b` these are `a`, `..` and `b`; the
    // last part ends at the size, so `from` becomes size + 1 and the loop ends.
    for (std::size_t from = 0, to; from <= path.size(); from = to + 1) {
        to = std::min(path.find('/', from), path.size());
        if (path.substr(from, to - from) == "..") return true;
    }
    return false;
}

/// Takes a file's bytes as they are unpacked, and drops what is more than the manifest says.
class Target {
public:
    Target(const std::filesystem::path& path, std::uint64_t size) : out(path, std::ios::binary), rest(size) {}

    void add(std::string_view bytes) {
        // Cutting before the subtraction keeps `rest` from wrapping below zero. With 3 left and 5
        // bytes given, 3 are written and hashed and 2 are dropped.
        bytes = bytes.substr(0, rest);
        rest -= bytes.size();
        hash.add(bytes);
        out << bytes;
    }
    std::ofstream out;
    std::uint64_t rest;
    Sha256 hash;
};

/// A small chunk can unpack to a huge one, so it goes on piece by piece, and no further than the file.
Result<> decompress(std::string_view frame, Target& target) {
    const std::unique_ptr<ZSTD_DStream, decltype(&ZSTD_freeDStream)> stream(ZSTD_createDStream(), ZSTD_freeDStream);
    std::string piece(ZSTD_DStreamOutSize(), '\0');
    ZSTD_inBuffer in{frame.data(), frame.size(), 0};
    // Zstandard gives 0 once a frame is complete; `left` starts at 1 only to enter the loop. A
    // full target ends it too, whatever the frame still holds.
    for (std::size_t left = 1; left && target.rest;) {
        ZSTD_outBuffer out{piece.data(), piece.size(), 0};
        left = ZSTD_decompressStream(stream.get(), &out, &in);
        // Used-up input alone doesn't show a cut: if the piece was filled as well, the decoder may
        // hold more output, which another round fetches.
        const bool is_cut_off = left && in.pos == in.size && out.pos < out.size;
        if (ZSTD_isError(left) || is_cut_off)
            return Failure{fmt::format("Decryption failed: Zstd decompression failed: {}",
                                       is_cut_off ? "the data is cut off" : ZSTD_getErrorName(left))};
        target.add(std::string_view(piece).substr(0, out.pos));
    }
    return {};
}

Result<> extract(const OpenedCart& cart, const FileEntry& entry, const std::filesystem::path& path) {
    const auto nonce = TRY(from_base64(entry.nonce).in("Invalid format: Invalid nonce base64: "));
    if (nonce.size() < cart::nonce_size) return bad_format("Nonce too short");
    const auto checksum = TRY(from_base64(entry.checksum).in("Invalid format: Invalid checksum base64: "));

    Target target(path, entry.originalSize);
    std::uint64_t at = entry.dataOffset;
    // Compares by subtraction, as `at + size` could overflow with an offset from the manifest. The
    // first test keeps the difference from wrapping.
    const auto has = [&](std::uint64_t size) { return at <= cart.size && size <= cart.size - at; };
    // A chunk is a length of 4 bytes, low byte first, and then that many sealed bytes. Its number
    // goes into the nonce, so a chunk in another's place meets the wrong nonce.
    for (std::uint32_t chunk = 0; chunk < entry.chunkCount; ++chunk) {
        if (!has(4)) return bad_format("Unexpected end of data reading chunk length");
        const auto length_bytes = TRY(read_at(*cart.file, at, 4));
        std::string_view rest = length_bytes;
        const auto length = cart::take<std::uint32_t>(rest);
        at += 4;
        if (!has(length)) return bad_format("Unexpected end of data reading chunk");
        const auto bytes =
            TRY(open_seal(cart.archive_key, cart::chunk_nonce(nonce, chunk), TRY(read_at(*cart.file, at, length))));
        at += length;
        // An empty chunk is stored without a frame even in a compressed file; `decompress` would
        // report it as cut off.
        if (entry.compressionType == 0)
            target.add(bytes);
        else if (!bytes.empty())
            TRY(decompress(bytes, target));
    }
    // A failure to open or write the file shows only here, since nothing has looked at the
    // stream's state before.
    if (!target.out.flush()) return cart::io_error(errno);
    if (target.hash.finish() != checksum) return Failure{"Checksum mismatch: " + entry.virtualPath};
    return {};
}

}  // namespace

Result<OpenedCart> open_cart_file(const std::filesystem::path& path, const CartKeys& keys) {
    OpenedCart cart;
    cart.file = std::make_shared<std::ifstream>(path, std::ios::binary | std::ios::ate);
    if (!*cart.file) return cart::io_error(errno);
    cart.size = std::uint64_t(cart.file->tellg());

    if (cart.size < cart::header_size) return bad_format("VorexCart file too small");
    const auto header_bytes = TRY(read_at(*cart.file, 0, cart::header_size));
    if (!header_bytes.starts_with(cart::magic)) return bad_format("Invalid VorexCart file: bad magic bytes");
    const auto header = cart::Header::of(header_bytes);
    if (header.version > 2) return bad_format(fmt::format("Unsupported VorexCart version: {}", header.version));
    if (header.metadata_offset > cart.size || header.metadata_length > cart.size - header.metadata_offset)
        return bad_format("Metadata section extends beyond file");
    if (header.metadata_length < cart::nonce_size) return bad_format("Metadata section too small");

    const auto metadata = TRY(read_at(*cart.file, header.metadata_offset, header.metadata_length));
    if (keys.public_key) {
        // The signature lies right behind the manifest and covers the header and the sealed
        // manifest, and through the checksums in that also the files. It is checked before the
        // manifest is unsealed.
        const auto end = header.metadata_offset + header.metadata_length;
        if (cart.size - end < cart::signature_size ||
            !is_signed(*keys.public_key, header_bytes + metadata, TRY(read_at(*cart.file, end, cart::signature_size))))
            return Failure{"Invalid signature: the archive is not signed with the configured key"};
    }

    cart.archive_key = cart::archive_key(keys.game_secret, header.salt);
    const std::string_view nonce_and_rest = metadata;
    const auto manifest = TRY(open_seal(cart.archive_key, nonce_and_rest.substr(0, cart::nonce_size),
                                        nonce_and_rest.substr(cart::nonce_size)));
    if (!record::is_utf8(manifest)) return bad_format("Invalid manifest UTF-8: not all of it is text");
    if (const auto fault = record::read_json(manifest, cart.manifest))
        return bad_format("Invalid manifest JSON: " + *fault);
    return cart;
}

Result<std::vector<std::string>> extract_cart_files(const OpenedCart& cart, const std::filesystem::path& folder,
                                                    std::uint64_t most_bytes) {
    // Adds up the stated sizes before a single file is written. With 10 bytes allowed and files of
    // 6 and 5, the second meets a rest of 4 and is refused; a plain sum could overflow instead. A
    // `Target` never writes more than its stated size, so the limit holds for the real bytes too.
    std::uint64_t rest = most_bytes;
    for (const auto& entry : cart.manifest.files) {
        if (entry.originalSize > rest)
            return bad_format(fmt::format("the archive unpacks to more than {} bytes", most_bytes));
        rest -= entry.originalSize;
    }
    std::vector<std::string> left_out;
    std::error_code fault;
    std::filesystem::create_directories(folder, fault);
    if (fault) return cart::io_error(fault.value());
    for (const auto& entry : cart.manifest.files) {
        // Leading slashes must go, since joining a folder with an absolute path gives that path
        // and forgets the folder.
        const auto start = std::min(entry.virtualPath.find_first_not_of('/'), entry.virtualPath.size());
        const auto name = entry.virtualPath.substr(start);
        if (leaves_folder(name)) {
            left_out.push_back(entry.virtualPath);
            continue;
        }
        const auto path = folder / name;
        std::filesystem::create_directories(path.parent_path(), fault);
        if (fault) return cart::io_error(fault.value());
        if (auto done = extract(cart, entry, path); !done) {
            std::filesystem::remove(path, fault);  // nobody should take a damaged file for the game's
            return Failure{done.error()};
        }
    }
    return left_out;
}

}  // namespace vorex
