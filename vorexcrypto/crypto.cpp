/*
 * Wraps OpenSSL's hashes, key derivation, AES-256-GCM and Ed25519 in functions that take and
 * return strings. Library objects sit in owning pointers, so an exception frees them too. Most
 * library calls go through `must`, which throws, while a tag or signature that doesn't match is an
 * ordinary answer from `unseal` or `is_signed`. Only a `Sha256` object keeps state between calls.
 */
#include "vorexcrypto/crypto.h"

#include <openssl/core_names.h>
#include <openssl/crypto.h>
#include <openssl/evp.h>
#include <openssl/hmac.h>
#include <openssl/kdf.h>
#include <openssl/rand.h>

#include <algorithm>
#include <stdexcept>

namespace vorex {

namespace {

using Byte = unsigned char;

const Byte* in(std::string_view bytes) { return reinterpret_cast<const Byte*>(bytes.data()); }
Byte* out(std::string& bytes) { return reinterpret_cast<Byte*>(bytes.data()); }

/// With the right lengths these calls fail only when memory runs out or the library is broken.
void must(bool done) {
    if (!done) throw std::runtime_error("the cryptography library failed");
}

// The release function is part of the type, so a `Handle` is built from the pointer alone. A null
// pointer is never released, which lets callers test for it afterwards.
template <auto release>
struct Release {
    template <class T>
    void operator()(T* held) const {
        release(held);
    }
};
template <class T, auto release>
using Handle = std::unique_ptr<T, Release<release>>;

using Key = Handle<EVP_PKEY, EVP_PKEY_free>;
using DigestContext = Handle<EVP_MD_CTX, EVP_MD_CTX_free>;
using CipherContext = Handle<EVP_CIPHER_CTX, EVP_CIPHER_CTX_free>;

constexpr std::size_t tag_size = 16;

// A seed that isn't 32 bytes long gives no key, and so throws.
Key key_from(std::string_view seed) {
    Key key(EVP_PKEY_new_raw_private_key(EVP_PKEY_ED25519, nullptr, in(seed), seed.size()));
    must(key != nullptr);
    return key;
}

/// The library counts in `int`, and a sealed chunk may be longer than that.
void each_piece(std::string_view bytes, auto work) {
    // Fits an `int`. With 2.5 GiB the pieces start at 0, 1 and 2 GiB, and the last is half a GiB;
    // empty bytes cause no call at all.
    constexpr std::size_t most = 1 << 30;
    for (std::size_t at = 0; at < bytes.size(); at += most) work(at, int(std::min(most, bytes.size() - at)));
}

}  // namespace

std::string random_bytes(std::size_t count) {
    std::string bytes(count, '\0');
    must(RAND_bytes(out(bytes), int(count)) == 1);
    return bytes;
}

// The pointer is to `void`, so the deleter has to restore the type. Copies of a `Sha256` share
// this one context: bytes added to one count for the other.
Sha256::Sha256() : context(EVP_MD_CTX_new(), [](void* held) { EVP_MD_CTX_free(static_cast<EVP_MD_CTX*>(held)); }) {
    must(context && EVP_DigestInit_ex(static_cast<EVP_MD_CTX*>(context.get()), EVP_sha256(), nullptr));
}

void Sha256::add(std::string_view bytes) {
    must(EVP_DigestUpdate(static_cast<EVP_MD_CTX*>(context.get()), bytes.data(), bytes.size()));
}

// Ends the running hash. The context isn't started again, so no `add` may follow.
std::string Sha256::finish() {
    std::string hash(32, '\0');
    must(EVP_DigestFinal_ex(static_cast<EVP_MD_CTX*>(context.get()), out(hash), nullptr));
    return hash;
}

static std::string digest(const EVP_MD* method, std::string_view bytes) {
    std::string hash(std::size_t(EVP_MD_get_size(method)), '\0');
    must(EVP_Digest(bytes.data(), bytes.size(), out(hash), nullptr, method, nullptr));
    return hash;
}
std::string sha1(std::string_view bytes) { return digest(EVP_sha1(), bytes); }
std::string sha256(std::string_view bytes) { return digest(EVP_sha256(), bytes); }

std::string hmac_sha256(std::string_view key, std::string_view bytes) {
    std::string hash(32, '\0');
    must(HMAC(EVP_sha256(), key.data(), int(key.size()), in(bytes), bytes.size(), out(hash), nullptr));
    return hash;
}

std::string hkdf_sha256(std::string_view secret, std::string_view salt, std::string_view info, std::size_t length) {
    const Handle<EVP_KDF, EVP_KDF_free> method(EVP_KDF_fetch(nullptr, "HKDF", nullptr));
    // A failed fetch makes this null as well, so the one check of `context` below covers both.
    const Handle<EVP_KDF_CTX, EVP_KDF_CTX_free> context(EVP_KDF_CTX_new(method.get()));
    char digest[] = "SHA256";
    // The parameters hold pointers, not copies: what they point to must outlive the derivation. It
    // only reads them, which is why the `const` may be cast away.
    const auto bytes = [](const char* name, std::string_view value) {
        return OSSL_PARAM_construct_octet_string(name, const_cast<char*>(value.data()), value.size());
    };
    const OSSL_PARAM parameters[] = {OSSL_PARAM_construct_utf8_string(OSSL_KDF_PARAM_DIGEST, digest, 0),
                                     bytes(OSSL_KDF_PARAM_KEY, secret), bytes(OSSL_KDF_PARAM_SALT, salt),
                                     bytes(OSSL_KDF_PARAM_INFO, info), OSSL_PARAM_construct_end()};
    std::string key(length, '\0');
    // HKDF yields at most 255 hashes, here 8160 bytes; a greater `length` throws.
    must(context && EVP_KDF_derive(context.get(), out(key), length, parameters) == 1);
    return key;
}

bool same_secret(std::string_view one, std::string_view other) {
    // The comparison reads the same count from both sides, so the sizes must be equal first.
    return one.size() == other.size() && CRYPTO_memcmp(one.data(), other.data(), one.size()) == 0;
}

// The library gets bare pointers and reads 32 and 12 bytes from them, whatever the views' sizes. A
// nonce must never serve twice under one key.
std::string seal(std::string_view key, std::string_view nonce, std::string_view bytes) {
    const CipherContext context(EVP_CIPHER_CTX_new());
    std::string sealed(bytes.size() + tag_size, '\0');
    must(context && EVP_EncryptInit_ex2(context.get(), EVP_aes_256_gcm(), in(key), in(nonce), nullptr));
    // GCM writes as many bytes as it reads, so `at` is right for both sides and `done` can be
    // ignored.
    each_piece(bytes, [&](std::size_t at, int size) {
        int done = 0;
        must(EVP_EncryptUpdate(context.get(), out(sealed) + at, &done, in(bytes) + at, size));
    });
    int rest = 0;
    // Writes no more bytes, but completes the tag, which can't be fetched before. 100 bytes become
    // 116, with the tag from offset 100.
    must(EVP_EncryptFinal_ex(context.get(), out(sealed) + bytes.size(), &rest));
    must(EVP_CIPHER_CTX_ctrl(context.get(), EVP_CTRL_GCM_GET_TAG, tag_size, out(sealed) + bytes.size()));
    return sealed;
}

std::optional<std::string> unseal(std::string_view key, std::string_view nonce, std::string_view sealed) {
    // Exactly 16 bytes are valid: the tag of an empty message.
    if (sealed.size() < tag_size) return std::nullopt;
    const CipherContext context(EVP_CIPHER_CTX_new());
    // Copied because the library wants a pointer it could write through, and taken before the
    // suffix is cut off.
    std::string tag(sealed.substr(sealed.size() - tag_size));
    sealed.remove_suffix(tag_size);
    std::string bytes(sealed.size(), '\0');
    must(context && EVP_DecryptInit_ex2(context.get(), EVP_aes_256_gcm(), in(key), in(nonce), nullptr));
    each_piece(sealed, [&](std::size_t at, int size) {
        int done = 0;
        must(EVP_DecryptUpdate(context.get(), out(bytes) + at, &done, in(sealed) + at, size));
    });
    must(EVP_CIPHER_CTX_ctrl(context.get(), EVP_CTRL_GCM_SET_TAG, tag_size, out(tag)));
    int rest = 0;
    // Here the tag is compared, so it has to be set before. Until this succeeds the decrypted
    // bytes are unproven and must not leave the function.
    if (EVP_DecryptFinal_ex(context.get(), out(bytes) + bytes.size(), &rest) != 1) return std::nullopt;
    return bytes;
}

std::string public_key_of(std::string_view seed) {
    std::string key(32, '\0');
    auto size = key.size();
    // `size` goes in as the room available. The temporary key lives until the whole statement
    // ends.
    must(EVP_PKEY_get_raw_public_key(key_from(seed).get(), out(key), &size));
    return key;
}

std::string sign(std::string_view seed, std::string_view message) {
    const Key key = key_from(seed);
    const DigestContext context(EVP_MD_CTX_new());
    std::string signature(64, '\0');
    auto size = signature.size();
    // No digest is named, because Ed25519 does its own hashing. It also needs the message in one
    // call, not piece by piece.
    must(context && EVP_DigestSignInit(context.get(), nullptr, nullptr, nullptr, key.get()));
    must(EVP_DigestSign(context.get(), out(signature), &size, in(message), message.size()));
    return signature;
}

bool is_signed(std::string_view public_key, std::string_view message, std::string_view signature) {
    const Key key(EVP_PKEY_new_raw_public_key(EVP_PKEY_ED25519, nullptr, in(public_key), public_key.size()));
    const DigestContext context(EVP_MD_CTX_new());
    // A key of the wrong length is null and gives false, not an exception. The results are
    // compared with 1 because errors can be negative, which would count as true.
    return key && context && EVP_DigestVerifyInit(context.get(), nullptr, nullptr, nullptr, key.get()) == 1 &&
           EVP_DigestVerify(context.get(), in(signature), signature.size(), in(message), message.size()) == 1;
}

}  // namespace vorex
