// How text looks on each drawing layer, and where the next one goes.
#pragma once
#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <string_view>

namespace vorex {

struct TextSettings {
    struct Rectangle {
        std::int32_t x1 = 0, y1 = 0, x2 = 0, y2 = 0;
    };
    std::string font = "IBM EGA 8x8";
    std::optional<std::uint32_t> background = {};
    std::optional<Rectangle> viewport = {};
    std::int32_t cursor_x = 0, cursor_y = 0;  // from the origin
    std::int32_t origin_x = 0, origin_y = 0;
    std::int32_t cell_width = 8, line_height = 10;
    float font_size = 8;
    std::uint32_t foreground = 15;

    struct Position {
        std::int64_t x, y;
        bool operator==(const Position&) const = default;
    };
    /// The cursor on the layer.
    Position cursor() const { return {std::int64_t(origin_x) + cursor_x, std::int64_t(origin_y) + cursor_y}; }

    /// WINDOW: the cursor goes to the rectangle's corner; without one it stays.
    void set_viewport(std::optional<Rectangle> rectangle);
    /// LOCATE: rows and columns count from 1.
    void locate(std::optional<std::int32_t> row, std::optional<std::int32_t> column, std::int32_t cell_width,
                std::int32_t line_height);
    /// LOCATE RELATIVE: by rows and columns of the font.
    void move_cursor(std::int32_t rows, std::int32_t columns);
    /// CLS: font, colours and cell stay.
    void reset();

    struct Printing {
        std::int32_t cell_width = 8, line_height = 10;
        std::uint32_t screen_width = 0;
        bool wrap = true, newline = true;
        std::function<float(char32_t)> width_of = {};  // of a character in the font; without it, a cell
    };
    /// Moves the cursor as the players' screens do when they print the text, and answers where it is then.
    Position advance(std::string_view text, const Printing& how);
};

/// The settings of all layers, as one thread of a program sees them. A layer that was never touched has the usual ones.
class TextLayers {
public:
    const TextSettings& of(std::uint32_t layer) const {
        static const TextSettings usual;
        const auto found = layers.find(layer);
        return found == layers.end() ? usual : found->second;
    }
    TextSettings& change(std::uint32_t layer) { return layers[layer]; }

private:
    std::map<std::uint32_t, TextSettings> layers;
};

}  // namespace vorex
