#include <csetjmp>
#include <cstdio>

// After <cstdio>, which it needs and doesn't include.
#include <jpeglib.h>

#include "vorexcore/media/image.h"

namespace vorex {
namespace {

/// The library leaves a failed call by a long jump, so the functions that call it hold nothing that must be destroyed.
class Decoder {
public:
    Decoder() {
        jpeg.err = jpeg_std_error(&errors);
        jpeg.client_data = this;
        errors.output_message = [](j_common_ptr) {};
        errors.error_exit = [](j_common_ptr failed) {
            auto& decoder = *static_cast<Decoder*>(failed->client_data);
            failed->err->format_message(failed, decoder.message);
            std::longjmp(decoder.way_out, 1);
        };
    }
    Decoder(const Decoder&) = delete;
    ~Decoder() { jpeg_destroy_decompress(&jpeg); }

    bool read_header(std::string_view bytes) {
        if (setjmp(way_out)) return false;
        jpeg_create_decompress(&jpeg);
        jpeg_mem_src(&jpeg, reinterpret_cast<const unsigned char*>(bytes.data()), bytes.size());
        jpeg_read_header(&jpeg, TRUE);
        return true;
    }

    bool read_pixels(Image& image) {
        if (setjmp(way_out)) return false;
        jpeg.out_color_space = JCS_EXT_RGBA;
        jpeg_start_decompress(&jpeg);
        while (jpeg.output_scanline < image.height) {
            JSAMPROW row = &image.pixels[std::size_t(jpeg.output_scanline) * image.width * 4];
            jpeg_read_scanlines(&jpeg, &row, 1);
        }
        return true;
    }

    jpeg_decompress_struct jpeg{};
    char message[JMSG_LENGTH_MAX] = "";

private:
    jpeg_error_mgr errors{};
    std::jmp_buf way_out{};
};

}  // namespace

Result<Image> decode_jpeg(std::string_view bytes) {
    Decoder decoder;
    if (!decoder.read_header(bytes)) return Failure{decoder.message};
    Image image = TRY(blank_image(decoder.jpeg.image_width, decoder.jpeg.image_height));
    if (!decoder.read_pixels(image)) return Failure{decoder.message};
    return image;
}

}  // namespace vorex
