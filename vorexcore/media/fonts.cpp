#include "vorexcore/media/fonts.h"

#include <freetype/freetype.h>
#include <freetype/ftadvanc.h>
#include <woff2/decode.h>

#include <algorithm>
#include <cmath>
#include <fstream>
#include <iterator>
#include <limits>

namespace vorex {
namespace {

/// All their characters are equally wide. The files are Debian's, and only a program with a screen of its own reads
/// them.
constexpr const char* face_8_by_8 = "/usr/share/fonts/pc/Px_IBM_BIOS.ttf";
constexpr struct BuiltIn {
    std::string_view name;
    float advance, line_height;
    const char* file;
} built_in[] = {
    {"IBM BIOS", 1, 1, face_8_by_8},
    {"IBM EGA 8x8", 1, 1, face_8_by_8},
    {"Liberation Mono", 1229.0f / 2048, 2320.0f / 2048,
     "/usr/share/fonts/truetype/liberation2/LiberationMono-Regular.ttf"},
};

std::int32_t whole_pixels(float length) {
    constexpr double most = std::numeric_limits<std::int32_t>::max();
    return length >= 1 ? static_cast<std::int32_t>(std::min<double>(std::round(length), most)) : 1;
}

Failure parse_failure(std::string_view reason) { return {"Font parse error: " + std::string(reason)}; }

Font measure(FT_Face face) {
    const float size = face->units_per_EM;
    const auto advance = [&](FT_UInt glyph) {
        FT_Fixed units = 0;  // stays so for a glyph that the file lacks
        FT_Get_Advance(face, glyph, FT_LOAD_NO_SCALE, &units);
        return static_cast<float>(units) / size;
    };
    Font font{.line_height = face->height > 0 ? face->height / size : 1, .usual_advance = advance(0)};
    constexpr FT_ULong last_character = 0x10FFFF;
    FT_UInt glyph = 0;
    for (FT_ULong code = FT_Get_First_Char(face, &glyph); glyph && code <= last_character;
         code = FT_Get_Next_Char(face, code, &glyph))
        font.advances.emplace_back(static_cast<char32_t>(code), advance(glyph));
    return font;
}

Result<Font> read_outlines(std::string_view bytes) {
    FT_Library library = nullptr;
    if (FT_Init_FreeType(&library)) return parse_failure("out of memory");
    const std::unique_ptr<FT_LibraryRec_, decltype(&FT_Done_FreeType)> owner(library,
                                                                             FT_Done_FreeType);  // and its faces
    FT_Face face = nullptr;
    const FT_Error error = FT_New_Memory_Face(library, reinterpret_cast<const FT_Byte*>(bytes.data()),
                                              static_cast<FT_Long>(bytes.size()), 0, &face);
    if (error || !FT_IS_SFNT(face) || !face->units_per_EM)
        return parse_failure("this is no TrueType or OpenType font, or it is damaged");
    return measure(face);
}

}  // namespace

float Font::advance(char32_t character, float size) const {
    const auto found = std::ranges::lower_bound(advances, character, {}, &std::pair<char32_t, float>::first);
    return size * (found != advances.end() && found->first == character ? found->second : usual_advance);
}

Font::Cell Font::cell(float size) const { return {whole_pixels(advance('0', size)), whole_pixels(line_height * size)}; }

Result<Font> read_font(std::string_view bytes) {
    if (bytes.starts_with("wOFF")) return Failure{"WOFF1 fonts not yet supported, please use WOFF2 or TTF"};
    if (!bytes.starts_with("wOF2")) return read_outlines(bytes);
    std::string unpacked;
    woff2::WOFF2StringOut into(&unpacked);
    if (!woff2::ConvertWOFF2ToTTF(reinterpret_cast<const std::uint8_t*>(bytes.data()), bytes.size(), &into))
        return Failure{"WOFF2 decode error: the file is damaged"};
    return read_outlines(unpacked);
}

Result<std::string> built_in_font_file(std::string_view name) {
    const BuiltIn* known = std::ranges::find(built_in, name, &BuiltIn::name);
    if (known == std::end(built_in)) return Failure{"there is no such built-in font"};
    std::ifstream file(known->file, std::ios::binary);
    if (!file) return Failure{std::string(known->file) + " is not installed"};
    return std::string(std::istreambuf_iterator<char>(file), {});
}

void FontStore::add(std::string name, Font font) {
    std::lock_guard hold(lock);
    fonts.insert_or_assign(std::move(name), std::make_shared<const Font>(std::move(font)));
}

std::shared_ptr<const Font> FontStore::find(std::string_view name) const {
    std::lock_guard hold(lock);
    const auto found = fonts.find(name);
    return found == fonts.end() ? nullptr : found->second;
}

std::shared_ptr<const Font> FontStore::use(std::string_view name) {
    if (auto font = find(name)) return font;
    const BuiltIn* known = std::ranges::find(built_in, name, &BuiltIn::name);
    if (known != std::end(built_in))
        add(std::string(name), {.line_height = known->line_height, .usual_advance = known->advance});
    return find(name);
}

std::vector<std::string> FontStore::names() const {
    std::lock_guard hold(lock);
    std::vector<std::string> all;
    for (const auto& [name, font] : fonts) all.push_back(name);
    return all;
}

}  // namespace vorex
