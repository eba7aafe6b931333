// Small picture files, made for a test.
#pragma once
#include <zlib.h>

#include <cstdint>
#include <initializer_list>
#include <string>
#include <vector>

#include "vorexcore/media/image.h"

namespace vorex {

/// White where `is_opaque` says so, else transparent.
std::string png_file(std::uint32_t width, std::uint32_t height, auto is_opaque) {
    Image image = *blank_image(width, height);
    for (std::size_t i = 0; i < image.pixels.size(); ++i)
        if (is_opaque(i / 4 % width, i / 4 / width)) image.pixels[i] = 255;
    return *encode_png(image);
}
inline std::string png_file(std::uint32_t width, std::uint32_t height) {
    return png_file(width, height, [](auto, auto) { return true; });
}

/// The pieces of an Aseprite file.
namespace ase {

using Chunks = std::vector<std::string>;

inline std::string bytes(std::initializer_list<int> values) { return {values.begin(), values.end()}; }
inline std::string word(int value) { return bytes({value, value >> 8}); }
inline std::string long_word(std::int64_t value) { return word(int(value)) + word(int(value >> 16)); }
inline std::string zeros(std::size_t count) { return std::string(count, '\0'); }
inline std::string text(const std::string& letters) { return word(int(letters.size())) + letters; }
inline std::string sized(const std::string& content) { return long_word(std::ssize(content) + 4) + content; }
inline std::string chunk(int kind, const std::string& content) { return sized(word(kind) + content); }
inline std::string packed(const std::string& plain) {
    uLongf size = compressBound(plain.size());
    std::string out = zeros(size);
    compress(reinterpret_cast<Bytef*>(out.data()), &size, reinterpret_cast<const Bytef*>(plain.data()), plain.size());
    return out.substr(0, size);
}

struct Layer {
    bool visible = true;
    int kind = 0, depth = 0, blend = 0, opacity = 255;
};
inline std::string layer(const std::string& name, Layer how = {}) {
    return chunk(0x2004, word(how.visible) + word(how.kind) + word(how.depth) + zeros(4) + word(how.blend) +
                             bytes({how.opacity, 0, 0, 0}) + text(name) + long_word(0));
}
inline std::string any_cel(int layer, int x, int kind, const std::string& rest, int raised = 0) {
    return chunk(0x2005, word(layer) + word(x) + word(0) + bytes({255}) + word(kind) + word(raised) + zeros(5) + rest);
}
/// One row of pixels.
inline std::string cel(int layer, int x, int width, const std::string& pixels, int raised = 0) {
    return any_cel(layer, x, 2, word(width) + word(1) + packed(pixels), raised);
}
inline std::string tag(const std::string& name, int first, int last) {
    return chunk(0x2018, word(1) + zeros(8) + word(first) + word(last) + zeros(13) + text(name));
}
/// Each key is a frame, x, y, width and height.
inline std::string slice(const std::string& name, const std::vector<std::vector<int>>& keys) {
    std::string content = long_word(std::ssize(keys)) + zeros(8) + text(name);
    for (const auto& key : keys)
        for (const int number : key) content += long_word(number);
    return chunk(0x2022, content);
}

/// The frames last 100 ms, 101 ms and so on.
inline std::string file(int width, int height, const std::vector<Chunks>& frames, int depth = 32) {
    std::string all = zeros(4) + word(0xA5E0) + word(int(frames.size())) + word(width) + word(height) + word(depth) +
                      long_word(1) + zeros(110);
    int duration = 100;
    for (const Chunks& chunks : frames) {
        std::string frame = word(0xF1FA) + word(int(chunks.size())) + word(duration++) + zeros(6);
        for (const std::string& one : chunks) frame += one;
        all += sized(frame);
    }
    return all;
}

}  // namespace ase
}  // namespace vorex
