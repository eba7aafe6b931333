#include "pictures.h"

#include <gtest/gtest.h>
#include <jpeglib.h>

#include "tests/support/folders.h"
#include "tests/support/scratch.h"
#include "vorexcore/media/aseprite_sheet.h"
#include "vorexcore/media/blend.h"
#include "vorexcrypto/encoding.h"

namespace vorex {
namespace {

using namespace ase;

const std::string red = bytes({255, 0, 0, 255}), green = bytes({0, 255, 0, 255}), blue = bytes({0, 0, 255, 255});

/// The sheet's pixels as RRGGBBAA, or why there are none.
std::string drawn(const std::string& file, const AsepriteChoice& choice = {}) {
    const auto sheet = aseprite_sheet(file, choice);
    if (!sheet) return sheet.error();
    const Image image = *decode_png(sheet->png);
    std::string shown;
    for (auto pixel = image.pixels.begin(); pixel != image.pixels.end(); pixel += 4)
        (shown += shown.empty() ? "" : " ") += to_hex(std::string(pixel, pixel + 4));
    return shown;
}

std::string grey_jpeg(unsigned width, std::uint8_t grey) {
    jpeg_compress_struct jpeg{};
    jpeg_error_mgr errors{};
    jpeg.err = jpeg_std_error(&errors);
    jpeg_create_compress(&jpeg);
    std::vector<unsigned char> room(4096), row(width, grey);
    unsigned char *out = room.data(), *rows = row.data();
    unsigned long size = room.size();
    jpeg_mem_dest(&jpeg, &out, &size);
    jpeg.image_width = width, jpeg.image_height = 1, jpeg.input_components = 1, jpeg.in_color_space = JCS_GRAYSCALE;
    jpeg_set_defaults(&jpeg);
    jpeg_start_compress(&jpeg, TRUE);
    jpeg_write_scanlines(&jpeg, &rows, 1);
    jpeg_finish_compress(&jpeg);
    jpeg_destroy_compress(&jpeg);
    return {out, out + size};
}

TEST(Pictures, AreDecodedByWhatTheyBeginWith) {
    EXPECT_EQ(decode_image(png_file(2, 1, [](auto x, auto) { return x == 1; }))->pixels,
              (std::vector<std::uint8_t>{0, 0, 0, 0, 255, 255, 255, 255}));
    EXPECT_EQ(decode_image(grey_jpeg(1, 128))->pixels, (std::vector<std::uint8_t>{128, 128, 128, 255}));
    EXPECT_FALSE(decode_image("GIF89a"));
    EXPECT_FALSE(decode_image(png_file(8, 8).substr(0, 50)));
    EXPECT_FALSE(decode_image(grey_jpeg(8, 0).substr(0, 30)));
}

TEST(Pictures, ThatAreInterlacedWithSixteenBitsKeepTheirRows) {
    std::vector<std::uint8_t> pixels;
    for (std::uint8_t y = 0; y < 9; ++y)
        for (std::uint8_t x = 0; x < 9; ++x) pixels.insert(pixels.end(), {x, y, 0, std::uint8_t(x > y ? 255 : 0)});
    EXPECT_EQ(decode_png(file_content(source_folder() + "/tests/media/interlaced16.png"))->pixels, pixels);
}

TEST(Pictures, ThatClaimAHugeSizeAreRefused) {
    std::string jpeg = grey_jpeg(1, 0);
    jpeg.replace(jpeg.find("\xFF\xC0") + 5, 4, "\xF0\xF0\xF0\xF0");
    EXPECT_EQ(decode_image(jpeg).error(), "61680x61680 pixels are more than the 67108864 that an image may have");
    EXPECT_EQ(drawn(file(60000, 60000, {{}})), "60000x60000 pixels are more than the 67108864 that an image may have");
    EXPECT_EQ(drawn(file(1, 1, {{layer("a"), any_cel(0, 0, 2, word(60000) + word(60000))}})),
              "Failed to copy frame 0: 60000x60000 pixels are more than the 67108864 that an image may have");
}

TEST(Aseprite, FlattensItsLayers) {
    const std::string stack =
        file(3, 1,
             {{layer("Body"), layer("Gear", {.visible = false, .kind = 1}), layer("Hat", {.depth = 1}), layer("Turret"),
               cel(0, 0, 2, red + red), cel(2, 0, 1, green), cel(3, 1, 3, blue + zeros(4) + blue)}});
    const std::string palette = chunk(0x2019, long_word(2) + long_word(0) + long_word(1) + zeros(8) + word(1) + red +
                                                  text("named") + word(0) + green);
    const std::string tiles = packed(zeros(8) + red + green);
    const std::string tileset = chunk(0x2023, long_word(0) + long_word(2) + long_word(2) + word(2) + word(1) +
                                                  zeros(16) + text("") + long_word(std::ssize(tiles)) + tiles);
    const std::string flipped_tile = any_cel(
        0, 0, 3,
        word(1) + word(1) + word(32) + long_word(0xFF) + long_word(0x100) + zeros(18) + packed(long_word(0x101)));
    const struct {
        std::string file;
        AsepriteChoice choice;
        std::string_view pixels;
    } cases[] = {
        {stack, {}, "ff0000ff 0000ffff 00000000"},
        {stack, {.layers = {"turret", 0}}, "ff0000ff ff0000ff 00000000"},
        {stack, {.layers = {"GEAR"}}, "00ff00ff 00000000 00000000"},
        {stack,
         {.layers = {4}},
         "LAYERS: layer index 4 is out of range — this file has 4 layer(s), valid indices 0..3. Available layers: "
         "Body, Gear, Hat, Turret"},
        {stack, {.tag = "run"}, "animation tag 'run' not found — this file has no animation tags"},
        {file(1, 1, {{layer("a"), layer("b", {.opacity = 51}), cel(0, 0, 1, red), cel(1, 0, 1, blue)}}),
         {},
         "cc0033ff"},
        {file(1, 1, {{layer("a"), layer("b", {.blend = 16}), cel(0, 0, 1, red), cel(1, 0, 1, blue)}}), {}, "ff00ffff"},
        {file(1, 1, {{layer("a"), layer("b"), cel(0, 0, 1, red, 1), cel(1, 0, 1, blue)}}), {}, "ff0000ff"},
        // The second frame's cel is linked to the first's; both begin left of the frame.
        {file(1, 1, {{layer("a"), cel(0, -1, 2, red + green)}, {any_cel(0, -1, 1, word(0))}}), {}, "00ff00ff 00ff00ff"},
        {file(1, 1, {{layer("a"), any_cel(0, 0, 0, word(1) + word(1) + bytes({9, 255}))}}, 16), {}, "090909ff"},
        {file(2, 1, {{palette, layer("a"), cel(0, 0, 2, bytes({0, 1}))}}, 8), {}, "00000000 00ff00ff"},
        {file(2, 1, {{tileset, layer("a", {.kind = 2}), flipped_tile}}), {}, "00ff00ff ff0000ff"},
        {file(1, 1, {}), {}, "ASE file has no frames"},
        {png_file(1, 1), {}, "Cannot parse ASE file: it is not an Aseprite file"},
    };
    for (const auto& one : cases) EXPECT_EQ(drawn(one.file, one.choice), one.pixels);
}

TEST(Aseprite, KeepsDurationsAndSlicesOfATagsFrames) {
    std::vector<Chunks> frames(6);
    frames[0] = {tag("Run", 2, 9), slice("hit", {{5, -4, 0, 8, 99}, {3, 4, 2, 2, 2}}), slice("none", {})};
    const auto sheet = aseprite_sheet(file(8, 4, frames), {.tag = "run", .with_picture = false});
    ASSERT_TRUE(sheet) << sheet.error();
    EXPECT_EQ(sheet->whole.width, 32u);
    EXPECT_EQ(sheet->durations_ms, (std::vector<std::uint32_t>{102, 103, 104, 105}));
    const std::array<double, 4> early{0.5, 0.5, 0.75, 1}, late{0, 0, 0.5, 1};
    EXPECT_EQ(sheet->slices.at(0).second, (AsepriteSheet::Boxes{early, early, early, late}));
    EXPECT_EQ(sheet->slices.at(1).second, AsepriteSheet::Boxes(4));
}

TEST(Aseprite, SurvivesDamageAnywhere) {
    const std::string whole = file(2, 1,
                                   {{layer("a"), layer("b", {.depth = 1}), tag("t", 0, 1),
                                     slice("s", {{0, 0, 0, 1, 1}}), cel(0, 0, 2, red + green)},
                                    {any_cel(0, 0, 1, word(0))}});
    for (std::size_t i = 0; i < whole.size(); ++i) {
        EXPECT_FALSE(aseprite_sheet(whole.substr(0, i), {})) << i;
        for (const char byte : {'\0', '\3', '\xFF'}) {
            std::string damaged = whole;
            damaged[i] = byte;
            const auto sheet = aseprite_sheet(damaged, {});
            EXPECT_TRUE(!sheet || png_size(sheet->png)->width == sheet->whole.width) << i;
        }
    }
}

TEST(Blend, MixesOnlyWhereSomethingLiesBelow) {
    const Rgba below{200, 100, 0, 255}, above{51, 255, 102, 255};
    EXPECT_EQ(blend(Blend::multiply, below, above, 1), (Rgba{40, 100, 0, 255}));
    EXPECT_EQ(blend(Blend::difference, below, above, 1), (Rgba{149, 155, 102, 255}));
    EXPECT_EQ(blend(Blend::saturation, below, {9, 9, 9, 255}, 1), (Rgba{119, 119, 119, 255}));
    EXPECT_EQ(blend(Blend::multiply, {}, above, 1), above);
}

}  // namespace
}  // namespace vorex
