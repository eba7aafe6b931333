// Hashes, signatures and sealed bytes. Bytes travel as strings; keys and nonces must have the length that is asked for.
#pragma once
#include <memory>
#include <optional>
#include <string>
#include <string_view>

namespace vorex {

/// From the operating system's secure source.
std::string random_bytes(std::size_t count);

/// For the WebSocket handshake, and nothing that has to be safe.
std::string sha1(std::string_view bytes);
std::string sha256(std::string_view bytes);
/// The same for bytes that come piece by piece.
class Sha256 {
public:
    Sha256();
    void add(std::string_view bytes);
    std::string finish();

private:
    std::shared_ptr<void> context;
};

std::string hmac_sha256(std::string_view key, std::string_view bytes);
std::string hkdf_sha256(std::string_view secret, std::string_view salt, std::string_view info, std::size_t length);
/// Takes as long for a near miss as for a far one.
bool same_secret(std::string_view one, std::string_view other);

/// AES-256-GCM with a key of 32 bytes and a nonce of 12; the tag of 16 bytes ends the sealed bytes.
std::string seal(std::string_view key, std::string_view nonce, std::string_view bytes);
/// Nothing when the bytes were changed or sealed with another key.
std::optional<std::string> unseal(std::string_view key, std::string_view nonce, std::string_view sealed);

/// Ed25519 with keys made from a secret seed of 32 bytes.
std::string public_key_of(std::string_view seed);
std::string sign(std::string_view seed, std::string_view message);
bool is_signed(std::string_view public_key, std::string_view message, std::string_view signature);

}  // namespace vorex
