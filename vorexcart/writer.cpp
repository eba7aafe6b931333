/*
 * Packs files into an archive of header, sealed files, sealed manifest and signature. Files are
 * only queued at first, as bytes or as a path; `write` then reads, compresses and seals them one
 * by one and gathers their entries in the manifest. One key seals everything, derived from the
 * game's secret and a salt drawn when the writer is made. The header holds places that are known
 * last, so it is written over a blank at the end.
 */
#include "vorexcart/writer.h"

#include <fmt/chrono.h>
#include <fmt/format.h>
#include <zstd.h>

#include <algorithm>
#include <cerrno>
#include <fstream>
#include <sstream>

#include "vorexcart/format.h"
#include "vorexcrypto/encoding.h"
#include "vorexerror/ascii.h"
#include "vorexerror/trim.h"
#include "vorexrecord/binary.h"
#include "vorexrecord/json.h"

namespace vorex {

namespace {

bool is_compressed_already(std::string_view path) {
    const auto dot = path.rfind('.');
    if (dot == path.npos) return false;
    const std::string ending = small_letters(path.substr(dot + 1));
    constexpr std::string_view endings[] = {"png", "jpg",  "jpeg", "gif", "webp", "mp3", "ogg", "opus",
                                            "mp4", "webm", "mov",  "zip", "gz",   "zst", "br"};
    return std::find(std::begin(endings), std::end(endings), ending) != std::end(endings);
}

/// Names of files can hold any bytes; the manifest can't.
std::string as_text(std::string name) {
    // Each round turns one bad byte into the three bytes of U+FFFD, which are good text, so the
    // good part grows and the loop ends.
    for (std::size_t bad; (bad = record::utf8_length(name)) < name.size();) name.replace(bad, 1, "\ufffd");
    return name;
}

Result<std::string> compressed(std::string_view bytes, int level) {
    // Room for the worst case, so that data which won't shrink still fits; the string is then cut
    // to the real size.
    std::string frame(ZSTD_compressBound(bytes.size()), '\0');
    const auto size = ZSTD_compress(frame.data(), frame.size(), bytes.data(), bytes.size(), level);
    if (ZSTD_isError(size)) return Failure{std::string("Compression failed: ") + ZSTD_getErrorName(size)};
    frame.resize(size);
    return frame;
}

std::string now() {
    using namespace std::chrono;
    // A clock set before 1970 counts as 1970, since a negative remainder would spoil the three
    // digits. 1500 ms give second 1 and `.500`.
    const auto time = std::max(system_clock::now().time_since_epoch(), system_clock::duration(0));
    const auto millis = duration_cast<milliseconds>(time).count();
    return fmt::format("{:%Y-%m-%dT%H:%M:%S}.{:03}Z", fmt::gmtime(std::time_t(millis / 1000)), millis % 1000);
}

}  // namespace

// Members are made in the order of their declaration, so `archive_key` finds `config` and `salt`
// ready.
CartWriter::CartWriter(CartWriterConfig given)
    : config(std::move(given)), salt(random_bytes(32)), archive_key(cart::archive_key(config.game_secret, salt)) {
    config.manifest.gameId = trim(config.manifest.gameId);
}

void CartWriter::add_file(std::string_view virtual_path, std::string data, CartFileOptions options) {
    std::string path(virtual_path);
    std::replace(path.begin(), path.end(), '\\', '/');
    // `\maps\a.txt` ends up as `maps/a.txt`. The minimum is for a path of nothing but slashes,
    // which becomes empty.
    path.erase(0, std::min(path.find_first_not_of('/'), path.size()));
    files.push_back({std::move(path), std::move(data), options});
}

Result<> CartWriter::add_directory(const std::filesystem::path& folder,
                                   const std::function<bool(const std::filesystem::path&)>& skip) {
    std::error_code fault;
    std::filesystem::recursive_directory_iterator at(folder, fault);
    while (!fault && at != std::filesystem::recursive_directory_iterator()) {
        // A dot keeps out a file as well as a whole folder. The status below is that of a link
        // itself, so a link is no regular file and is passed over.
        if (at->path().filename().native().starts_with('.'))
            at.disable_recursion_pending();
        else if (std::filesystem::is_regular_file(at->symlink_status(fault)) && !(skip && skip(at->path())))
            files.push_back({as_text(at->path().lexically_relative(folder).string()), at->path(), {}});
        // Going on would reset `fault` and lose an error from the status above.
        if (!fault) at.increment(fault);
    }
    if (fault) return cart::io_error(fault.value());
    return {};
}

Result<FileEntry> CartWriter::write_file(std::ostream& out, const PendingFile& file, std::uint64_t offset) const {
    std::unique_ptr<std::istream> in;
    if (auto* data = std::get_if<std::string>(&file.content))
        in = std::make_unique<std::istringstream>(*data);
    else
        in = std::make_unique<std::ifstream>(std::get<std::filesystem::path>(file.content), std::ios::binary);
    if (!*in) return cart::io_error(errno);

    const bool compress = file.options.compress.value_or(!is_compressed_already(file.virtual_path));
    const auto nonce = random_bytes(cart::nonce_size);
    FileEntry entry{.virtualPath = file.virtual_path,
                    .dataOffset = offset,
                    .compressionType = compress,
                    .chunkSize = std::max(1u, file.options.chunk_size.value_or(config.default_chunk_size)),
                    .nonce = to_base64(nonce)};
    Sha256 hash;
    std::string chunk(entry.chunkSize, '\0');
    do {  // an empty file has one chunk, too
        // A short last read sets the fail flag, which is no error here. A file of 2.5 chunk sizes
        // makes three chunks and one of exactly 2 makes two, because `peek` looks for the end
        // before another round.
        in->read(chunk.data(), std::streamsize(chunk.size()));
        if (in->bad()) return cart::io_error(errno);
        auto bytes = std::string_view(chunk).substr(0, std::size_t(in->gcount()));
        hash.add(bytes);
        entry.originalSize += bytes.size();
        std::string frame;
        // From here `bytes` is a view of `frame`, which therefore has to live until the sealing.
        if (compress && !bytes.empty()) bytes = frame = TRY(compressed(bytes, config.compression_level));
        const auto sealed = seal(archive_key, cart::chunk_nonce(nonce, entry.chunkCount++), bytes);
        std::string length;
        cart::put(length, std::uint32_t(sealed.size()));
        out << length << sealed;
        // Counts the length and the seal as well, since `write` adds this up to find where the
        // next file begins.
        entry.compressedSize += length.size() + sealed.size();
    } while (in->peek() != std::istream::traits_type::eof());
    entry.checksum = to_base64(hash.finish());
    return entry;
}

Result<> CartWriter::write(std::ostream& out) const {
    if (config.manifest.gameId.empty()) return Failure{"Crypto error: game_id is required and cannot be empty"};
    // `metadata_offset` doubles as the place of the next file, and so ends up behind the last one,
    // where the manifest goes.
    cart::Header header{.file_count = std::uint32_t(files.size()),
                        .metadata_offset = cart::header_size,
                        .salt = salt,
                        .key_fingerprint = sha256(public_key_of(config.signing_seed))};
    auto manifest = config.manifest;
    manifest.created = now();
    manifest.files.clear();

    out << std::string(cart::header_size, '\0');
    for (const auto& file : files) {
        manifest.files.push_back(TRY(write_file(out, file, header.metadata_offset)));
        header.metadata_offset += manifest.files.back().compressedSize;
    }
    const auto nonce = random_bytes(cart::nonce_size);
    const auto metadata = nonce + seal(archive_key, nonce, record::to_json(manifest));
    header.metadata_length = metadata.size();
    // The header must be complete by now: the signature covers its final bytes, and the same bytes
    // go to the front below.
    out << metadata << sign(config.signing_seed, header.bytes() + metadata);
    out.seekp(0) << header.bytes();
    if (!out.flush()) return cart::io_error(errno);
    return {};
}

}  // namespace vorex
