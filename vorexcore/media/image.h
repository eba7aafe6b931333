// Pictures as pixels, and the files that hold them.
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "vorexerror/result.h"

namespace vorex {

struct Image {
    std::uint32_t width = 0, height = 0;
    std::vector<std::uint8_t> pixels;  // red, green, blue, alpha
};

struct ImageSize {
    std::uint32_t width = 0, height = 0;
};

/// A few bytes of a file can claim any size, so larger pictures are refused before memory is taken for them.
inline constexpr std::uint64_t MAX_IMAGE_PIXELS = 8192 * 8192;
Result<> check_image_size(std::uint64_t width, std::uint64_t height);
/// All transparent.
Result<Image> blank_image(std::uint64_t width, std::uint64_t height);

/// What the header says; nothing for any other kind of file.
std::optional<ImageSize> png_size(std::string_view bytes);
Result<Image> decode_png(std::string_view bytes);
Result<std::string> encode_png(const Image& image);
Result<Image> decode_jpeg(std::string_view bytes);
/// Either of them, told by the first bytes.
Result<Image> decode_image(std::string_view bytes);

}  // namespace vorex
