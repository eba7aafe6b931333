/*
 * Turns the bytes of an Aseprite file into an AsepriteFile, and unpacks one grid of cells on
 * demand. read_aseprite gives a Bytes cursor to a Reader, which takes the header, then the frames,
 * then their chunks, cutting a smaller cursor for each part. Chunks fill one shared File in the
 * order they come, so a layer has to come before its cels, and a linked cel after the one it
 * copies. Grids stay views into the input, which must outlive the result. Running short stops
 * nothing at once: it clears `whole`, which is checked after the header, each frame and each
 * chunk.
 */
#include "vorexcore/media/aseprite_file.h"

#include <zlib.h>

#include <algorithm>

#include "vorexcore/media/image.h"
#include "vorexcore/value/letters.h"

namespace vorex {
namespace {

using File = AsepriteFile;

/// Numbers, least significant byte first. Past the end they are 0, and `whole` tells.
class Bytes {
public:
    explicit Bytes(std::string_view bytes) : left(bytes) {}

    // Too large a count yields what is left. The cursor moves by the size taken, not by `count`,
    // since remove_prefix must not go past the end.
    std::string_view take(std::size_t count) {
        if (count > left.size()) whole = false;
        const std::string_view taken = left.substr(0, count);
        left.remove_prefix(taken.size());
        return taken;
    }
    std::string_view rest() { return take(left.size()); }
    std::uint8_t byte() { return static_cast<std::uint8_t>(number(1)); }
    std::uint16_t word() { return static_cast<std::uint16_t>(number(2)); }
    std::uint32_t long_word() { return number(4); }
    std::string text() { return valid_utf8(take(word())); }
    /// A part that begins with its own size, which counts itself.
    Bytes sized() {
        // A size of 16 means 12 more bytes. One below 4 can't be true: it marks this cursor as cut
        // short, and the max keeps the subtraction from wrapping round to a huge count.
        const std::uint32_t size = long_word();
        if (size < 4) whole = false;
        return Bytes(take(std::max(size, 4u) - 4));
    }

    bool whole = true;

private:
    std::uint32_t number(std::size_t size) {
        std::uint32_t value = 0, shift = 0;
        // The bytes E0 A5 give 0xE0 | 0xA5 << 8 = 0xA5E0. The cast to an unsigned byte comes
        // first, as a negative char would otherwise fill the higher bits with ones.
        for (const char part : take(size)) value |= std::uint32_t(static_cast<std::uint8_t>(part)) << 8 * shift++;
        return value;
    }

    std::string_view left;
};

Failure cut_short() { return {"the file ends too early"}; }

class Reader {
public:
    Result<File> read(Bytes in) {
        Bytes header(in.take(128));
        header.take(4);
        // Comes before the check of the length, so empty input is reported as the wrong kind of
        // file.
        if (header.word() != 0xA5E0) return Failure{"it is not an Aseprite file"};
        if (!in.whole) return cut_short();
        const std::size_t frames = header.word();
        file.width = header.word();
        file.height = header.word();
        const unsigned depth = header.word();
        if (depth != 8 && depth != 16 && depth != 32) return Failure{"unknown color depth " + std::to_string(depth)};
        file.pixel_bytes = depth / 8;
        layers_have_opacity = header.long_word() & 1;
        header.take(10);
        file.transparent_entry = header.byte();

        // Ends because frame() either adds one frame or fails. A count of 0 gives a file without
        // frames, which aseprite_sheet refuses.
        while (file.frames.size() < frames) {
            const Bytes one = in.sized();
            if (!in.whole) return cut_short();
            TRY(frame(one));
        }
        // A member isn't moved by a plain return, so it is said outright. The Reader is of no use
        // afterwards.
        return std::move(file);
    }

private:
    Result<> frame(Bytes in) {
        if (in.word() != 0xF1FA) return Failure{"frame " + std::to_string(file.frames.size()) + " is damaged"};
        const std::uint32_t few_chunks = in.word();
        // The frame joins the list before its chunks are read, because cel() stores into the last
        // frame.
        file.frames.push_back({.duration_ms = in.word()});
        in.take(2);
        const std::uint32_t many_chunks = in.long_word();
        // The wide count holds unless it is 0: with 0 and 5, five chunks are read.
        for (std::uint32_t left = many_chunks ? many_chunks : few_chunks; left > 0 && in.whole; --left) {
            Bytes chunk = in.sized();
            // Kinds not listed are passed over. `in` already stands behind the chunk, whatever its
            // reader leaves unread.
            switch (chunk.word()) {
                case 0x0004: old_palette(chunk, 255); break;
                case 0x0011: old_palette(chunk, 63); break;
                case 0x2004: layer(chunk); break;
                case 0x2005: TRY(cel(chunk)); break;
                case 0x2018: tags(chunk); break;
                case 0x2019: palette(chunk); break;
                case 0x2022: slice(chunk); break;
                case 0x2023: tileset(chunk); break;
            }
            // The readers may have stored zeros from past the end, so a short chunk fails the
            // whole file.
            if (!chunk.whole) return cut_short();
        }
        return in.whole ? Result<>() : cut_short();
    }

    void layer(Bytes& in) {
        constexpr unsigned visible = 1, background = 8, only_for_reference = 64, of_tiles = 2;
        const unsigned flags = in.word(), kind = in.word();
        // Cutting the list to this layer's depth leaves its ancestors, the nearest one last. For
        // depths 0, 1, 1, 0 the groups are none, 0, 0, none. A depth that jumps ahead is cut to
        // the list's length, which makes the layer before it the group.
        groups.resize(std::min<std::size_t>(groups.size(), in.word()));
        in.take(4);
        File::Layer made{.visible = (flags & visible) && !(flags & only_for_reference),
                         .background = (flags & background) != 0,
                         .blend = static_cast<Blend>(in.word()),
                         .opacity = in.byte()};
        if (!layers_have_opacity) made.opacity = 255;
        in.take(3);
        made.name = in.text();
        if (kind == of_tiles) made.tileset = in.long_word();
        if (!groups.empty()) made.group = groups.back();
        groups.push_back(file.layers.size());
        file.layers.push_back(std::move(made));
    }

    Result<> cel(Bytes& in) {
        enum Kind { plain, linked, compressed, tiles };
        const std::size_t layer = in.word();
        File::Cel made;
        made.x = static_cast<std::int16_t>(in.word());
        made.y = static_cast<std::int16_t>(in.word());
        made.opacity = in.byte();
        const unsigned kind = in.word();
        made.raised = static_cast<std::int16_t>(in.word());
        in.take(5);
        if (layer >= file.layers.size()) return Failure{"a cel belongs to no layer"};
        if (kind > tiles) return Failure{"unknown kind of cel " + std::to_string(kind)};
        // A linked cel shares the pixels and tile masks of the same layer in a frame read so far,
        // but keeps its own place, opacity and height.
        if (kind == linked) {
            const std::size_t frame = in.word();
            if (frame >= file.frames.size() || !file.frames[frame].cels.contains(layer))
                return Failure{"a cel is linked to one that isn't there"};
            const File::Cel& first = file.frames[frame].cels[layer];
            made.grid = first.grid;
            made.tiles = first.tiles;
        } else {
            made.grid = {.width = in.word(), .height = in.word(), .compressed = kind != plain};
            if (kind == tiles) {
                if (in.word() != 32) return Failure{"tile numbers must have 32 bits"};
                // Values in braces are evaluated from left to right, so the masks are read in the
                // file's order. Other braced reads here count on that too.
                made.tiles = {in.long_word(), in.long_word(), in.long_word(), in.long_word()};
                in.take(10);
            }
            made.grid.bytes = in.rest();
        }
        // A second cel of the same layer in a frame replaces the first.
        file.frames.back().cels[layer] = made;
        return {};
    }

    void tags(Bytes& in) {
        std::size_t left = in.word();
        for (in.take(8); left > 0 && in.whole; --left) {
            File::Tag& tag = file.tags.emplace_back();
            tag.first = in.word();
            tag.last = in.word();
            in.take(13);
            tag.name = in.text();
        }
    }

    void palette(Bytes& in) {
        has_new_palette = true;
        in.take(4);
        const std::size_t first = in.long_word(), last = in.long_word();
        in.take(8);
        // `last` may be any 32-bit number; the palette's size ends the loop. A name is read just
        // to reach the next entry.
        for (std::size_t entry = first; entry <= last && entry < file.palette.size(); ++entry) {
            const bool named = in.word() & 1;
            file.palette[entry] = {in.byte(), in.byte(), in.byte(), in.byte()};
            if (named) in.text();
        }
    }

    /// Files may carry one beside the new kind, for old programs.
    void old_palette(Bytes& in, unsigned brightest) {
        // The new kind wins in either order: it writes over entries set earlier, and old chunks
        // after it are ignored, in later frames too.
        if (has_new_palette) return;
        // Stretches the range to 0 to 255: with 63 as the brightest, 63 becomes 255 and 32 becomes
        // 129.
        const auto part = [&] { return static_cast<std::uint8_t>(in.byte() * 255 / brightest); };
        std::size_t entry = 0;
        for (std::size_t runs = in.word(); runs > 0 && in.whole; --runs) {
            entry += in.byte();
            // A run skips some entries, then sets `count` of them, where 0 stands for 256.
            // Skipping 2 and setting 3 from the start fills entries 2 to 4.
            const std::size_t count = in.byte(), end = entry + (count ? count : 256);
            for (; entry < end && entry < file.palette.size(); ++entry)
                file.palette[entry] = {part(), part(), part(), 255};
        }
    }

    void slice(Bytes& in) {
        constexpr unsigned has_center = 1, has_pivot = 2;
        std::uint32_t left = in.long_word();
        const std::uint32_t flags = in.long_word();
        in.take(4);
        File::Slice& made = file.slices.emplace_back(in.text());
        const auto place = [&] { return static_cast<std::int32_t>(in.long_word()); };
        for (; left > 0 && in.whole; --left) {
            made.keys.push_back({in.long_word(), place(), place(), in.long_word(), in.long_word()});
            // Center and pivot aren't kept, but their 16 and 8 bytes must be passed to reach the
            // next key.
            in.take((flags & has_center ? 16 : 0) + (flags & has_pivot ? 8 : 0));
        }
    }

    void tileset(Bytes& in) {
        constexpr unsigned in_other_file = 1, in_this_file = 2;
        const std::uint32_t id = in.long_word(), flags = in.long_word();
        const std::uint64_t count = in.long_word();
        const std::uint32_t width = in.word(), height = in.word();
        in.take(16);
        in.text();
        if (flags & in_other_file) in.take(8);
        // Tiles lie in one column, so 10 tiles of height 16 make a grid of 160 rows. A tileset
        // kept in another file alone gets no entry, and painting a layer that needs it fails.
        if (flags & in_this_file) file.tilesets[id] = {height, {width, count * height, in.take(in.long_word())}};
    }

    File file;
    std::vector<std::size_t> groups;  // the last layer at each depth
    bool layers_have_opacity = false, has_new_palette = false;
};

}  // namespace

Result<AsepriteFile> read_aseprite(std::string_view bytes) { return Reader().read(Bytes(bytes)); }

Result<std::vector<std::uint8_t>> unpack(const AsepriteFile::Grid& grid, std::size_t cell_bytes) {
    // Width and height come from the file, so they are checked before memory is set aside for
    // them.
    TRY(check_image_size(grid.width, grid.height));
    std::vector<std::uint8_t> cells(grid.width * grid.height * cell_bytes);
    if (cells.empty()) return cells;
    const auto* packed = reinterpret_cast<const Bytef*>(grid.bytes.data());
    // uncompress takes the room there is in `size` and leaves the count it wrote. Packed data must
    // fill the cells exactly; plain data may be longer, and the surplus is ignored.
    uLongf size = cells.size();
    if (!grid.compressed && grid.bytes.size() >= size)
        std::copy_n(packed, size, cells.begin());
    else if (!grid.compressed || uncompress(cells.data(), &size, packed, grid.bytes.size()) != Z_OK ||
             size != cells.size())
        return Failure{"its pixels are damaged"};
    return cells;
}

}  // namespace vorex
