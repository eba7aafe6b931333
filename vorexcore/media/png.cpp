#include <png.h>

#include "vorexcore/media/image.h"

namespace vorex {
namespace {

struct PngImage : png_image {
    PngImage() : png_image{} { version = PNG_IMAGE_VERSION; }
    PngImage(const PngImage&) = delete;
    ~PngImage() { png_image_free(this); }
};

}  // namespace

std::optional<ImageSize> png_size(std::string_view bytes) {
    if (bytes.size() < 24 || !bytes.starts_with("\x89PNG\r\n\x1A\n") || bytes.substr(12, 4) != "IHDR") return {};
    const auto number = [&](std::size_t at) { return png_get_uint_32(reinterpret_cast<png_const_bytep>(&bytes[at])); };
    return ImageSize{number(16), number(20)};
}

Result<Image> decode_png(std::string_view bytes) {
    PngImage png;
    if (!png_image_begin_read_from_memory(&png, bytes.data(), bytes.size())) return Failure{png.message};
    png.format = PNG_FORMAT_RGBA;
    png.flags |= PNG_IMAGE_FLAG_16BIT_sRGB;
    Image image = TRY(blank_image(png.width, png.height));
    if (!png_image_finish_read(&png, nullptr, image.pixels.data(), 0, nullptr)) return Failure{png.message};
    return image;
}

Result<std::string> encode_png(const Image& image) {
    PngImage png;
    png.width = image.width;
    png.height = image.height;
    png.format = PNG_FORMAT_RGBA;
    png_alloc_size_t size = PNG_IMAGE_PNG_SIZE_MAX(png);
    std::string bytes(size, '\0');
    if (!png_image_write_to_memory(&png, bytes.data(), &size, 0, image.pixels.data(), 0, nullptr))
        return Failure{png.message};
    bytes.resize(size);
    return bytes;
}

}  // namespace vorex
