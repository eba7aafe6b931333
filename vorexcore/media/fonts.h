// The fonts of a program, as far as it takes to know where a player's screen puts each character.
#pragma once
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "vorexerror/result.h"

namespace vorex {

/// The measures of a font, in parts of its size. Nothing is drawn with it here.
struct Font {
    float line_height = 1;
    float usual_advance = 1;                           // of a character that isn't listed
    std::vector<std::pair<char32_t, float>> advances;  // by ascending character

    /// How far a character moves the cursor, in pixels.
    float advance(char32_t character, float size) const;

    /// What LOCATE counts in: whole pixels, at least one.
    struct Cell {
        std::int32_t width, height;
    };
    Cell cell(float size) const;
};

/// From a TrueType, OpenType or WOFF2 file.
Result<Font> read_font(std::string_view bytes);

/// The TrueType file of a built-in font.
Result<std::string> built_in_font_file(std::string_view name);

/// Fonts by their exact names. Any thread of the program may call it.
class FontStore {
public:
    void add(std::string name, Font font);
    /// One that was added; else null.
    std::shared_ptr<const Font> find(std::string_view name) const;
    /// The same, but a built-in font is added when it is first named.
    std::shared_ptr<const Font> use(std::string_view name);
    std::vector<std::string> names() const;  // sorted

private:
    mutable std::mutex lock;
    std::map<std::string, std::shared_ptr<const Font>, std::less<>> fonts;
};

}  // namespace vorex
