/*
 * Compares the crypto functions with fixed results, then hands them altered input, and does the
 * same for the text encodings with round trips and malformed spellings. Keys, nonces and
 * signatures are plain strings of raw bytes, turned into hex where a result has to be compared
 * with a literal. A refusal must show as false, so that it differs from an empty but valid result.
 */
#include "vorexcrypto/crypto.h"

#include <gtest/gtest.h>

#include "vorexcrypto/encoding.h"

using namespace vorex;

// value() throws on a malformed literal, so a typing error in a vector ends the test instead of
// comparing wrong bytes.
static std::string hex(std::string_view text) { return from_hex(text).value(); }

// The published vectors: archives are read by the players' client, tokens by the hosting service.
TEST(Crypto, GivesThePublishedResults) {
    EXPECT_EQ(to_hex(hkdf_sha256(std::string(22, '\x0b'), hex("000102030405060708090a0b0c"),
                                 hex("f0f1f2f3f4f5f6f7f8f9"), 42)),
              "3cb25f25faacd57a90434f64d0362f2a2d2d0a90cf1a5a4c5db02d56ecc4c5bf34007208d5b887185865");
    EXPECT_EQ(to_hex(hmac_sha256("Jefe", "what do ya want for nothing?")),
              "5bdcc146bf60754e6a042426089575c75a003f089d2739839dec58b964ec3843");
    EXPECT_EQ(to_hex(seal(std::string(32, '\0'), std::string(12, '\0'), std::string(16, '\0'))),
              "cea7403d4d606b6e074ec5d3baf39d18d0d1c8a799996bf0265b98b5d48ab919");

    const auto seed = hex("9d61b19deffd5a60ba844af492ec2cc44449c5697b326919703bac031cae7f60");
    EXPECT_EQ(to_hex(public_key_of(seed)), "d75a980182b10ab7d54bfed3c964073a0ee172f3daa62325af021a68f707511a");
    EXPECT_EQ(
        to_hex(sign(seed, "")),
        "e5564300c360ac729086e2cc806e828a84877f1eb8e5d974d873e065224901555fb8821590a33bacc61e39701cf9b46bd25bf5f05"
        "95bbe24655141438e7a100b");
}

TEST(Crypto, RefusesWhatWasChanged) {
    const auto seed = random_bytes(32), key = random_bytes(32), nonce = random_bytes(12);
    auto signature = sign(seed, "score 10");
    EXPECT_TRUE(is_signed(public_key_of(seed), "score 10", signature));
    EXPECT_FALSE(is_signed(public_key_of(seed), "score 99", signature));
    EXPECT_FALSE(is_signed(public_key_of(random_bytes(32)), "score 10", signature));
    EXPECT_FALSE(is_signed(public_key_of(seed), "score 10", signature.substr(1)));
    EXPECT_FALSE(is_signed("no key", "score 10", signature));

    // Sealing nothing is valid: a refusal would not compare equal to the empty string.
    auto sealed = seal(key, nonce, "");
    EXPECT_EQ(unseal(key, nonce, sealed), "");
    sealed = seal(key, nonce, "score 10");
    EXPECT_EQ(unseal(key, nonce, sealed), "score 10");
    EXPECT_FALSE(unseal(random_bytes(32), nonce, sealed));
    // One flipped bit must make the whole text unreadable, not just change one letter of it.
    sealed[3] ^= 1;
    EXPECT_FALSE(unseal(key, nonce, sealed));
    EXPECT_FALSE(unseal(key, nonce, "short"));
}

TEST(Encoding, ReadsBackWhatItWrote) {
    // Lengths 1, 2 and 3 cover two, one and no padding signs. The last row needs the two
    // characters in which the alphabets differ, so `+/` turns into `-_`.
    const struct {
        std::string bytes, standard, unpadded, url;
    } cases[] = {
        {"", "", "", ""},
        {"f", "Zg==", "Zg", "Zg"},
        {"fo", "Zm8=", "Zm8", "Zm8"},
        {"foo", "Zm9v", "Zm9v", "Zm9v"},
        {"\xfb\xff\xbf\x80", "+/+/gA==", "+/+/gA", "-_-_gA"},
    };
    for (auto& [bytes, standard, unpadded, url] : cases) {
        EXPECT_EQ(to_base64(bytes), standard);
        EXPECT_EQ(to_base64(bytes, Base64::unpadded), unpadded);
        EXPECT_EQ(to_base64(bytes, Base64::url), url);
        EXPECT_EQ(*from_base64(standard), bytes);
        EXPECT_EQ(*from_base64(unpadded, Base64::unpadded), bytes);
        EXPECT_EQ(*from_base64(url, Base64::url), bytes);
    }
}

TEST(Encoding, TakesOnlyTheOneSpelling) {
    // `Zh==` differs from `Zg==` in bits that belong to no byte; both would give `f`, so the
    // second spelling is refused.
    for (const auto text : {"Zg", "Zg=", "Zh==", "Z===", "Zm9v\n", "Zm 9", "-_-_", "Zg==Zg==", "===="})
        EXPECT_FALSE(from_base64(text)) << text;
    for (const auto text : {"Zg==", "Z", "+/+/"}) EXPECT_FALSE(from_base64(text, Base64::url)) << text;
    EXPECT_EQ(from_hex("00fFa1"), std::string("\0\xff\xa1", 3));
    EXPECT_FALSE(from_hex("0"));
    EXPECT_FALSE(from_hex("0g"));
}
