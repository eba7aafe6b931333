/*
 * Changes the case and the composed form of UTF-8 texts with ICU, and counts, finds and reverses
 * their characters. Texts of pure ASCII skip the library. Counting and searching rest on one fact:
 * a character begins at each byte that isn't a continuing one, so eight bytes can be tested at
 * once with plain arithmetic. A character here is one code point, so a letter and a separate
 * accent count as two.
 */
#include "vorexcore/value/letters.h"

#include <unicode/bytestream.h>
#include <unicode/casemap.h>
#include <unicode/normalizer2.h>
#include <unicode/utf8.h>

#include <algorithm>
#include <cstring>
#include <new>

namespace vorex {

namespace {

using CaseFunction = void (*)(const char*, std::uint32_t, icu::StringPiece, icu::ByteSink&, icu::Edits*, UErrorCode&);

/// Names and most texts hold only ASCII letters, which need no tables.
template <class Change>
std::string change_case(std::string_view text, Change change, CaseFunction change_all) {
    std::string out;
    // An ASCII text keeps its length, so it is changed byte by byte. Other texts can grow or
    // shrink and go through a sink that appends.
    if (is_ascii(text)) {
        out.resize(text.size());
        std::ranges::transform(text, out.begin(), change);
        return out;
    }
    icu::StringByteSink sink(&out, static_cast<std::int32_t>(text.size()));
    UErrorCode error = U_ZERO_ERROR;
    change_all("", 0, {text.data(), static_cast<std::int32_t>(text.size())}, sink, nullptr, error);
    return out;
}

/// `form` is one of the library's own, which live as long as the process.
std::string normalized(std::string_view text, const icu::Normalizer2* (*form)(UErrorCode&)) {
    // ASCII characters are the same in both forms.
    if (is_ascii(text)) return std::string(text);
    std::string out;
    icu::StringByteSink sink(&out, static_cast<std::int32_t>(text.size()));
    UErrorCode error = U_ZERO_ERROR;
    if (const icu::Normalizer2* const known = form(error))
        known->normalizeUTF8(0, {text.data(), static_cast<std::int32_t>(text.size())}, sink, nullptr, error);
    if (U_FAILURE(error)) throw std::bad_alloc();  // it has no other reason
    return out;
}

constexpr std::uint64_t each = 0x0101010101010101;  // of eight bytes

/// A 1 for each byte that goes on with a character.
std::uint64_t continuing_bytes(const char* eight) {
    std::uint64_t bytes;
    std::memcpy(&bytes, eight, 8);
    // A continuing byte has bit 7 set and bit 6 clear; both are moved to bit 0 and the mask drops
    // what came from neighbours. For é, 0xC3 gives 0 and 0xA9 gives 1. The order of bytes doesn't
    // matter, as callers just add them up.
    return bytes >> 7 & ~bytes >> 6 & each;
}

}  // namespace

std::string upper_case(std::string_view text) { return change_case(text, capital_letter, icu::CaseMap::utf8ToUpper); }

std::string lower_case(std::string_view text) { return change_case(text, small_letter, icu::CaseMap::utf8ToLower); }

std::string folded_case(std::string_view text) {
    return change_case(
        text, small_letter,
        [](const char*, std::uint32_t options, icu::StringPiece from, icu::ByteSink& to, icu::Edits* edits,
           UErrorCode& error) { icu::CaseMap::utf8Fold(options, from, to, edits, error); });
}

std::string composed(std::string_view text) { return normalized(text, icu::Normalizer2::getNFCInstance); }
std::string decomposed(std::string_view text) { return normalized(text, icu::Normalizer2::getNFDInstance); }

std::size_t count_characters(std::string_view text) {
    // Eight bytes at once, each with a counter of its own that is emptied before it can overflow.
    std::size_t continuing = 0, at = 0;
    while (text.size() - at >= 8) {
        std::uint64_t counters = 0;
        // At most 255 rounds add at most 255 to a byte. A text of 20 bytes takes two rounds here
        // and leaves four bytes to the last loop.
        for (const std::size_t end = at + std::min<std::size_t>((text.size() - at) / 8, 255) * 8; at < end; at += 8)
            counters += continuing_bytes(&text[at]);
        // Neighbouring counters are added into four fields of 16 bits, since their total of up to
        // 2040 doesn't fit in a byte. The multiplication gathers the sum of all four in the top
        // field.
        continuing +=
            ((counters & 0x00FF00FF00FF00FF) + (counters >> 8 & 0x00FF00FF00FF00FF)) * 0x0001000100010001 >> 48;
    }
    for (; at < text.size(); ++at) continuing += continues(text[at]);
    return text.size() - continuing;
}

std::size_t byte_of_character(std::string_view text, std::size_t place) {
    std::size_t at = 0;
    // The product holds the sum of the eight marks in its top byte. Four é take eight bytes with
    // four continuing ones, so `place` falls by 4. As it is at least 8 before, it can't drop below
    // zero.
    for (; place >= 8 && text.size() - at >= 8; at += 8)  // at most eight characters begin there
        place -= 8 - (continuing_bytes(&text[at]) * each >> 56);
    for (; at < text.size(); ++at)
        if (!continues(text[at]) && place-- == 0) return at;
    return text.size();
}

std::string reversed_characters(std::string_view text) {
    std::string result(text.size(), '\0');
    // Filled from the back, one whole character at a time, so its bytes keep their order. A
    // separate accent ends up before its letter.
    for (auto place = result.end(); !text.empty();) {
        const auto letter = text.substr(0, byte_of_character(text, 1));
        place = std::ranges::copy_backward(letter, place).out;
        text.remove_prefix(letter.size());
    }
    return result;
}

std::optional<std::string> character(std::uint32_t code) {
    // The macro below checks nothing, so codes beyond Unicode and surrogates are turned away
    // first. What is left needs at most four bytes.
    if (code > 0x10FFFF || U_IS_SURROGATE(code)) return {};
    char bytes[4];
    std::int32_t size = 0;
    U8_APPEND_UNSAFE(bytes, size, code);
    return std::string(bytes, size);
}

std::uint32_t first_code(std::string_view text) {
    if (text.empty()) return 0;
    std::int32_t at = 0;
    UChar32 code = 0;
    // Malformed bytes at the start give U+FFFD.
    U8_NEXT_OR_FFFD(text.data(), at, static_cast<std::int32_t>(text.size()), code);
    return static_cast<std::uint32_t>(code);
}

std::string valid_utf8(std::string_view bytes) {
    std::string out;
    const auto size = static_cast<std::int32_t>(bytes.size());
    std::int32_t good = 0;  // where the part that is to be copied begins
    for (std::int32_t at = 0; at < size;) {
        const std::int32_t start = at;
        UChar32 letter = 0;
        U8_NEXT(bytes.data(), at, size, letter);
        if (letter >= 0) continue;
        // Good bytes are copied in one piece up to the bad ones. For a, 0xFF, b this appends a and
        // the replacement, sets `good` to 2, and leaves b to the last line.
        out.append(bytes.substr(good, start - good)).append("\xEF\xBF\xBD");
        good = at;
    }
    return out.append(bytes.substr(good));
}

}  // namespace vorex
