#include <png.h>

#include <csetjmp>

#include "vorexcore/media/image.h"

namespace vorex {
namespace {

struct PngImage : png_image {
    PngImage() : png_image{} { version = PNG_IMAGE_VERSION; }
    PngImage(const PngImage&) = delete;
    ~PngImage() { png_image_free(this); }
};

/// Row by row, since the library's one-call reader mixes up the rows of interlaced pictures with 16 bits a channel.
/// A fault jumps back to the `setjmp` of the running step, so those steps hold nothing that needs destroying.
struct RowReader {
    std::string_view rest;
    std::string fault = "out of memory";
    png_structp png = png_create_read_struct(PNG_LIBPNG_VER_STRING, this, fail, [](png_structp, const char*) {});
    png_infop info = png_create_info_struct(png);
    int passes = 1;

    ~RowReader() { png_destroy_read_struct(&png, &info, nullptr); }

    static void fail(png_structp png, const char* message) {
        static_cast<RowReader*>(png_get_error_ptr(png))->fault = message;
        png_longjmp(png, 1);
    }
    static void take(png_structp png, png_bytep into, std::size_t size) {
        std::string_view& rest = static_cast<RowReader*>(png_get_io_ptr(png))->rest;
        if (size > rest.size()) png_error(png, "read beyond end of data");
        rest.remove_prefix(rest.copy(reinterpret_cast<char*>(into), size));
    }

    bool read_header() {
        if (!info) return false;
        if (setjmp(png_jmpbuf(png))) return false;
        png_set_read_fn(png, this, take);
        png_read_info(png, info);
        png_set_expand(png);
        png_set_scale_16(png);
        png_set_gray_to_rgb(png);
        png_set_add_alpha(png, 0xFF, PNG_FILLER_AFTER);
        passes = png_set_interlace_handling(png);
        return true;
    }
    bool read_rows(Image& image) {
        if (setjmp(png_jmpbuf(png))) return false;
        png_read_update_info(png, info);
        for (int pass = 0; pass < passes; ++pass)
            for (std::size_t row = 0; row < image.height; ++row)
                png_read_row(png, &image.pixels[row * image.width * 4], nullptr);
        return true;
    }
};

}  // namespace

std::optional<ImageSize> png_size(std::string_view bytes) {
    if (bytes.size() < 24 || !bytes.starts_with("\x89PNG\r\n\x1A\n") || bytes.substr(12, 4) != "IHDR") return {};
    const auto number = [&](std::size_t at) { return png_get_uint_32(reinterpret_cast<png_const_bytep>(&bytes[at])); };
    return ImageSize{number(16), number(20)};
}

Result<Image> decode_png(std::string_view bytes) {
    RowReader reader{bytes};
    if (!reader.read_header()) return Failure{reader.fault};
    Image image =
        TRY(blank_image(png_get_image_width(reader.png, reader.info), png_get_image_height(reader.png, reader.info)));
    if (!reader.read_rows(image)) return Failure{reader.fault};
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
