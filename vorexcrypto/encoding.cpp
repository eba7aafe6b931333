/*
 * Writes bytes as hexadecimal, percent-encoded or Base64 text, and reads the first and last of
 * these back. The Base64 tables for reading are built from the same alphabets that writing uses,
 * so the two can't drift apart. A reader that meets a wrong letter gives up the whole text and
 * returns no partial bytes.
 */
#include "vorexcrypto/encoding.h"

#include <array>
#include <cstdint>

#include "vorexerror/ascii.h"

namespace vorex {

namespace {

constexpr std::string_view hex_digits = "0123456789abcdef";
constexpr std::string_view standard_letters = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
constexpr std::string_view url_letters = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_";

// Can't be mistaken for a value, since those end at 63.
constexpr std::uint8_t no_digit = 255;

constexpr std::array<std::uint8_t, 256> values_of(std::string_view letters) {
    std::array<std::uint8_t, 256> values{};
    values.fill(no_digit);
    // The cast keeps bytes above 127 from becoming negative indexes. `+` gets 62 in the standard
    // table and stays `no_digit` in the other.
    for (std::size_t i = 0; i < letters.size(); ++i) values[static_cast<unsigned char>(letters[i])] = std::uint8_t(i);
    return values;
}

constexpr auto standard_values = values_of(standard_letters), url_values = values_of(url_letters);

}  // namespace

std::string to_hex(std::string_view bytes) {
    std::string text;
    text.reserve(bytes.size() * 2);
    for (const unsigned char byte : bytes) text += hex_digits[byte >> 4], text += hex_digits[byte & 15];
    return text;
}

std::optional<std::string> from_hex(std::string_view text) {
    if (text.size() % 2) return std::nullopt;
    std::string bytes;
    for (std::size_t i = 0; i < text.size(); i += 2) {
        int byte = 0;
        for (const char digit : text.substr(i, 2)) {
            // Capitals are accepted too: `2F` gives 2, then 2 * 16 + 15 = 47. An empty text gives
            // empty bytes, not a failure.
            const auto value = hex_digits.find(small_letter(digit));
            if (value == hex_digits.npos) return std::nullopt;
            byte = byte << 4 | int(value);
        }
        bytes += char(byte);
    }
    return bytes;
}

std::string percent_encoded(std::string_view bytes) {
    std::string encoded;
    for (const char byte : bytes) {
        // `url_letters` already holds `-` and `_`, so only two more are named. A space becomes
        // `%20`, not `+`.
        const bool is_plain = url_letters.find(byte) != std::string_view::npos || byte == '.' || byte == '~';
        encoded += is_plain ? std::string(1, byte) : '%' + capital_letters(to_hex({&byte, 1}));
    }
    return encoded;
}

std::string to_base64(std::string_view bytes, Base64 form) {
    const auto letters = form == Base64::url ? url_letters : standard_letters;
    std::string text;
    text.reserve((bytes.size() + 2) / 3 * 4);
    for (std::size_t i = 0; i < bytes.size(); i += 3) {
        std::uint32_t word = 0;
        const auto count = std::min<std::size_t>(3, bytes.size() - i);
        // Missing bytes count as zeros, so the first byte is always the top one of 24 bits.
        for (std::size_t j = 0; j < 3; ++j) word = word << 8 | (j < count ? std::uint8_t(bytes[i + j]) : 0u);
        // `count` bytes need one letter more than that. The single byte 77 gives the values 19 and
        // 16, so `TQ`, then `==` in the standard form.
        for (std::size_t j = 0; j <= count; ++j) text += letters[word >> (18 - 6 * j) & 63];
        if (form == Base64::standard) text.append(3 - count, '=');
    }
    return text;
}

Result<std::string> from_base64(std::string_view text, Base64 form) {
    const auto& values = form == Base64::url ? url_values : standard_values;
    if (form == Base64::standard) {
        if (text.size() % 4) return Failure{"its length is no multiple of four"};
        // At most two are removed; a third fails below as an invalid letter.
        if (text.ends_with('=')) text.remove_suffix(text.ends_with("==") ? 2 : 1);
    }
    // One letter carries 6 bits, too few for a byte.
    if (text.size() % 4 == 1) return Failure{"a letter is left over at its end"};
    std::string bytes;
    bytes.reserve(text.size() / 4 * 3 + 2);
    std::uint32_t word = 0;
    int bits = 0;
    for (std::size_t i = 0; i < text.size(); ++i) {
        const auto value = values[static_cast<unsigned char>(text[i])];
        if (value == no_digit) return Failure{"invalid letter at offset " + std::to_string(i)};
        // Old bits fall off the top of `word` harmlessly, as no more than 12 are ever waiting.
        word = word << 6 | value, bits += 6;
        if (bits >= 8) bits -= 8, bytes += char(word >> bits & 255);
    }
    // `TQ` leaves four zero bits and passes, while `TR` leaves a 1 and fails, though both would
    // give byte 77.
    if (word & ((1u << bits) - 1)) return Failure{"bits are left over in its last letter"};
    return bytes;
}

}  // namespace vorex
