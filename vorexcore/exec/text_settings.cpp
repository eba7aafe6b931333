#include "vorexcore/exec/text_settings.h"

#include <unicode/uchar.h>
#include <unicode/utf8.h>

#include <algorithm>
#include <cmath>
#include <limits>
#include <vector>

#include "vorexcore/value/value.h"

namespace vorex {
namespace {

std::int32_t limited(std::int64_t value) {
    using Limits = std::numeric_limits<std::int32_t>;
    return static_cast<std::int32_t>(std::clamp<std::int64_t>(value, Limits::min(), Limits::max()));
}

std::vector<char32_t> characters(std::string_view text) {
    std::vector<char32_t> out;
    for (std::size_t at = 0; at < text.size();) {
        UChar32 character;
        U8_NEXT_OR_FFFD(text.data(), at, text.size(), character);
        out.push_back(static_cast<char32_t>(character));
    }
    return out;
}

bool is_white(char32_t character) { return u_isUWhiteSpace(static_cast<UChar32>(character)); }

}  // namespace

void TextSettings::set_viewport(std::optional<Rectangle> rectangle) {
    viewport = rectangle;
    if (!rectangle) return;
    cursor_x = rectangle->x1;
    cursor_y = rectangle->y1;
}

void TextSettings::locate(std::optional<std::int32_t> row, std::optional<std::int32_t> column, std::int32_t cell,
                          std::int32_t line) {
    if (row) cursor_y = limited(std::int64_t(line) * (std::int64_t(*row) - 1));
    if (column) cursor_x = limited(std::int64_t(cell) * (std::int64_t(*column) - 1));
}

void TextSettings::move_cursor(std::int32_t rows, std::int32_t columns) {
    cursor_y = limited(cursor_y + std::int64_t(rows) * line_height);
    cursor_x = limited(cursor_x + std::int64_t(columns) * cell_width);
}

void TextSettings::reset() {
    viewport.reset();
    cursor_x = cursor_y = 0;
    origin_x = origin_y = 0;
}

TextSettings::Position TextSettings::advance(std::string_view text, const Printing& how) {
    const float left = viewport ? float(viewport->x1) : 0;
    const float limit = viewport ? float(viewport->x2) : float(how.screen_width);
    const float line_start = left + float(origin_x);
    float x = float(origin_x) + float(cursor_x);
    std::int64_t y = std::int64_t(origin_y) + cursor_y;
    const auto next_line = [&] {
        x = line_start;
        y += how.line_height;
    };
    const auto width_of = [&](char32_t character) {
        return how.width_of ? how.width_of(character) : float(how.cell_width);
    };

    const auto letters = characters(text);
    for (std::size_t i = 0; i < letters.size(); ++i) {
        if (letters[i] == '\n') {
            next_line();
            continue;
        }
        // A word that fits a line of its own isn't broken.
        const bool starts_word = !is_white(letters[i]) && (i == 0 || is_white(letters[i - 1]));
        if (how.wrap && starts_word && x > line_start) {
            float word = 0;
            for (std::size_t end = i; end < letters.size() && !is_white(letters[end]); ++end)
                word += width_of(letters[end]);
            if (limit - x < word && word <= limit - line_start) next_line();
        }
        x += width_of(letters[i]);
        if (x >= limit) next_line();
    }

    cursor_x = how.newline ? limited(std::int64_t(left)) : limited(to_integer(std::round(x)) - std::int64_t(origin_x));
    cursor_y = limited(y - origin_y + (how.newline ? how.line_height : 0));
    return cursor();
}

}  // namespace vorex
