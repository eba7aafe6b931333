// The bytes of a game archive: header, sealed files, sealed manifest, signature. Players' clients read the same.
#pragma once
#include <cstdint>
#include <cstring>
#include <string>
#include <string_view>

#include "vorexcrypto/crypto.h"
#include "vorexerror/result.h"

namespace vorex::cart {

constexpr std::string_view magic = "VORXCART";
constexpr std::size_t header_size = 96, nonce_size = 12, signature_size = 64;

template <class Number>
void put(std::string& out, Number value) {
    for (std::size_t i = 0; i < sizeof(Number); ++i) out += char(value >> 8 * i);
}

template <class Number>
Number take(std::string_view& from) {
    Number value = 0;
    for (std::size_t i = 0; i < sizeof(Number); ++i) value |= Number(static_cast<unsigned char>(from[i])) << 8 * i;
    from.remove_prefix(sizeof(Number));
    return value;
}

struct Header {
    std::uint16_t version = 2, flags = 3;
    std::uint32_t file_count = 0;
    std::uint64_t metadata_offset = 0, metadata_length = 0;
    std::string salt, key_fingerprint;  // 32 bytes each

    std::string bytes() const {
        std::string out(magic);
        put(out, version), put(out, flags), put(out, file_count), put(out, metadata_offset), put(out, metadata_length);
        return out + salt + key_fingerprint;
    }
    /// Of `header_size` bytes that begin with `magic`.
    static Header of(std::string_view bytes) {
        bytes.remove_prefix(magic.size());
        Header header{take<std::uint16_t>(bytes), take<std::uint16_t>(bytes), take<std::uint32_t>(bytes),
                      take<std::uint64_t>(bytes), take<std::uint64_t>(bytes)};
        header.salt = bytes.substr(0, 32);
        header.key_fingerprint = bytes.substr(32);
        return header;
    }
};

/// Seals the manifest and every chunk of one archive.
inline std::string archive_key(std::string_view game_secret, std::string_view salt) {
    return hkdf_sha256(game_secret, salt, "vorexcart-aes-key", 32);
}

/// Each chunk has a nonce of its own, made from the file's.
inline std::string chunk_nonce(std::string_view file_nonce, std::uint32_t chunk) {
    std::string nonce(file_nonce.substr(0, 8));
    put(nonce, chunk);
    return nonce;
}

inline Failure io_error(int code) { return {std::string("IO error: ") + std::strerror(code)}; }

}  // namespace vorex::cart
