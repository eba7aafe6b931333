#include "vorexcore/media/palette.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <mutex>
#include <string>

#include "vorexcore/exec/reports.h"
#include "vorexerror/trim.h"
#include "vorexrecord/json.h"

namespace vorex {
namespace {

constexpr Color rgba(unsigned red, unsigned green, unsigned blue, unsigned alpha = 255) {
    return alpha << 24 | red << 16 | green << 8 | blue;
}

std::vector<Color> default_colors() {
    std::vector<Color> colors = {rgba(0, 0, 0),     rgba(0, 0, 170),    rgba(0, 170, 0),    rgba(0, 170, 170),
                                 rgba(170, 0, 0),   rgba(170, 0, 170),  rgba(170, 85, 0),   rgba(170, 170, 170),
                                 rgba(85, 85, 85),  rgba(85, 85, 255),  rgba(85, 255, 85),  rgba(85, 255, 255),
                                 rgba(255, 85, 85), rgba(255, 85, 255), rgba(255, 255, 85), rgba(255, 255, 255)};
    constexpr unsigned levels[] = {0, 95, 135, 175, 215, 255};
    for (unsigned red : levels)
        for (unsigned green : levels)
            for (unsigned blue : levels) colors.push_back(rgba(red, green, blue));
    for (unsigned step = 0; step < 24; ++step) colors.push_back(rgba(8 + 10 * step, 8 + 10 * step, 8 + 10 * step));
    return colors;
}

/// One component; what isn't a number from 0 to 255 gives `otherwise`.
unsigned component(std::string_view digits, int base, unsigned otherwise = 0) {
    if (digits.starts_with('+')) digits.remove_prefix(1);
    unsigned value = 0;
    const auto end = digits.data() + digits.size();
    const auto read = std::from_chars(digits.data(), end, value, base);
    return read.ec == std::errc() && read.ptr == end && value < 256 ? value : otherwise;
}

/// Written as a fraction or as a number from 0 to 255.
unsigned alpha_component(std::string_view text) {
    if (text.find('.') == text.npos) return component(text, 10, 255);
    double fraction = 0;
    const auto end = text.data() + text.size();
    const auto read = std::from_chars(text.data(), end, fraction);
    if (read.ec != std::errc() || read.ptr != end) return 255;
    return static_cast<unsigned>(std::clamp(std::round(fraction * 255), 0.0, 255.0));
}

Color parse_hexadecimal(std::string_view digits) {
    if (digits.size() == 3) {
        const auto doubled = [&](std::size_t at) { return component(std::string(2, digits[at]), 16); };
        return rgba(doubled(0), doubled(1), doubled(2));
    }
    if (digits.size() != 6 && digits.size() != 8) return opaque_black;
    const auto pair = [&](std::size_t at) { return component(digits.substr(at, 2), 16); };
    return rgba(pair(0), pair(2), pair(4), digits.size() == 8 ? pair(6) : 255);
}

}  // namespace

Palette::Palette() : colors(default_colors()) {}

void Palette::set(std::size_t index, Color color) {
    std::lock_guard hold(lock);
    if (index >= colors.size()) colors.resize(index + 1, opaque_black);
    colors[index] = color;
}

Color Palette::at(std::size_t index) const {
    std::shared_lock hold(lock);
    return index < colors.size() ? colors[index] : opaque_black;
}

std::vector<Color> Palette::snapshot() const {
    std::shared_lock hold(lock);
    return colors;
}

std::size_t Palette::nearest_index(Color color) const {
    std::shared_lock hold(lock);
    const auto distance = [color](Color other) {
        int sum = 0;
        for (int shift : {0, 8, 16}) {
            const int difference = int(color >> shift & 255) - int(other >> shift & 255);
            sum += difference * difference;
        }
        return sum;
    };
    const auto nearest = std::ranges::min_element(colors, {}, distance);
    return nearest == colors.end() ? 0 : static_cast<std::size_t>(nearest - colors.begin());
}

Color parse_color(std::string_view text) {
    if (text.starts_with('#')) return parse_hexadecimal(text.substr(1));
    const bool with_alpha = text.starts_with("rgba(");
    if (!with_alpha && !text.starts_with("rgb(")) return opaque_black;

    text.remove_prefix(text.find('(') + 1);
    text = text.substr(0, text.find(')'));
    std::vector<std::string_view> parts;
    for (std::size_t begin = 0; begin <= text.size();) {
        const auto end = std::min(text.find(',', begin), text.size());
        parts.push_back(trim(text.substr(begin, end - begin)));
        begin = end + 1;
    }
    if (parts.size() < (with_alpha ? 4 : 3)) return opaque_black;
    return rgba(component(parts[0], 10), component(parts[1], 10), component(parts[2], 10),
                with_alpha ? alpha_component(parts[3]) : 255);
}

Result<std::vector<Color>> read_palette(std::string_view json) {
    record::Json document;
    if (auto error = record::read_json(json, document)) return failure(Report::palette_file_not_json, {*error});
    const auto* members = document.value.get_if<std::map<std::string, record::Json>>();
    const auto found = members ? members->find("colors") : decltype(members->end()){};
    const auto* list =
        members && found != members->end() ? found->second.value.get_if<std::vector<record::Json>>() : nullptr;
    if (!list) return failure(Report::palette_file_without_colors);

    std::vector<Color> colors;
    for (const auto& entry : *list) {
        const auto* text = entry.value.get_if<std::string>();
        colors.push_back(text ? parse_color(*text) : opaque_black);
    }
    return colors;
}

}  // namespace vorex
