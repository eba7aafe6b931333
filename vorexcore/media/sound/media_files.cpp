/*
 * Small text helpers: a file's ending, a data URL, and a SHA-256 hash in hex.
 */
#include "vorexcore/media/sound/media_files.h"

#include <fmt/format.h>

#include "vorexcore/value/letters.h"
#include "vorexcrypto/crypto.h"
#include "vorexcrypto/encoding.h"

namespace vorex {

std::string file_ending(std::string_view path) {
    // Without a slash, npos + 1 wraps to 0 and the whole path is the name. "a.b/Song.WAV" gives
    // "wav", and "a.b/song" gives nothing.
    const std::string_view name = path.substr(path.find_last_of("/\\") + 1);
    const std::size_t dot = name.rfind('.');
    return dot == name.npos || dot == 0 ? "" : lower_case(name.substr(dot + 1));
}

std::string data_url(std::string_view media_type, std::string_view base64) {
    return fmt::format("data:{};base64,{}", media_type, base64);
}

std::string content_hash(std::string_view bytes) { return to_hex(sha256(bytes)); }

}  // namespace vorex
