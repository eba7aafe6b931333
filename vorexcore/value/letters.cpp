#include "vorexcore/value/letters.h"

#include <unicode/bytestream.h>
#include <unicode/casemap.h>
#include <unicode/utf8.h>

#include <algorithm>

namespace vorex {

namespace {

using CaseFunction = void (*)(const char*, std::uint32_t, icu::StringPiece, icu::ByteSink&, icu::Edits*, UErrorCode&);

/// Names and most texts hold only ASCII letters, which need no tables.
template <class Change>
std::string change_case(std::string_view text, Change change, CaseFunction change_all) {
    std::string out;
    if (std::ranges::all_of(text, [](char letter) { return static_cast<unsigned char>(letter) < 0x80; })) {
        out.resize(text.size());
        std::ranges::transform(text, out.begin(), change);
        return out;
    }
    icu::StringByteSink sink(&out, static_cast<std::int32_t>(text.size()));
    UErrorCode error = U_ZERO_ERROR;
    change_all("", 0, {text.data(), static_cast<std::int32_t>(text.size())}, sink, nullptr, error);
    return out;
}

}  // namespace

std::string upper_case(std::string_view text) {
    return change_case(
        text, [](char letter) { return letter >= 'a' && letter <= 'z' ? char(letter - 32) : letter; },
        icu::CaseMap::utf8ToUpper);
}

std::string lower_case(std::string_view text) {
    return change_case(
        text, [](char letter) { return letter >= 'A' && letter <= 'Z' ? char(letter + 32) : letter; },
        icu::CaseMap::utf8ToLower);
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
        out.append(bytes.substr(good, start - good)).append("\xEF\xBF\xBD");
        good = at;
    }
    return out.append(bytes.substr(good));
}

}  // namespace vorex
