#include "vorexcore/media/image.h"

#include <fmt/core.h>

namespace vorex {

Result<> check_image_size(std::uint64_t width, std::uint64_t height) {
    if (width <= MAX_IMAGE_PIXELS && height <= MAX_IMAGE_PIXELS && width * height <= MAX_IMAGE_PIXELS) return {};
    return Failure{
        fmt::format("{}x{} pixels are more than the {} that an image may have", width, height, MAX_IMAGE_PIXELS)};
}

Result<Image> blank_image(std::uint64_t width, std::uint64_t height) {
    TRY(check_image_size(width, height));
    return Image{static_cast<std::uint32_t>(width), static_cast<std::uint32_t>(height),
                 std::vector<std::uint8_t>(width * height * 4)};
}

Result<Image> decode_image(std::string_view bytes) {
    if (png_size(bytes)) return decode_png(bytes);
    if (bytes.starts_with("\xFF\xD8\xFF")) return decode_jpeg(bytes);
    return Failure{"it is neither a PNG nor a JPEG file"};
}

}  // namespace vorex
