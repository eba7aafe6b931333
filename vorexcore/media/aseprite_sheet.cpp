/*
 * Lays the chosen frames of an Aseprite file side by side in one picture, and gives their
 * durations and the place of its slices in each. aseprite_sheet parses the bytes, turns the choice
 * into stacks of layer indices and a range of frames, and checks the sizes before it builds
 * anything large. A Painter then draws one frame at its offset in the shared sheet, cel by cel,
 * and blends each pixel with what is already there, so the order of drawing matters. Frame ranges
 * include both ends and stay within the file.
 */
#include "vorexcore/media/aseprite_sheet.h"

#include <algorithm>
#include <cstring>

#include "vorexcore/exec/reports.h"
#include "vorexcore/media/aseprite_file.h"
#include "vorexcore/value/letters.h"

namespace vorex {
namespace {

using File = AsepriteFile;

// A slice has a box for every chosen frame, so few bytes could ask for very many. 1024 slices on
// 1024 frames are just allowed.
constexpr std::size_t most_boxes = 1 << 20;  // of all slices on all frames

// ---- what was chosen ----

template <class Named>
std::vector<std::string> names_of(const std::vector<Named>& all) {
    std::vector<std::string> names;
    for (const Named& one : all) names.push_back(one.name);
    return names;
}

// The first match wins where names are equal, so later layers or tags of that name can't be
// reached by it.
template <class Named>
std::optional<std::size_t> find_named(const std::vector<Named>& all, std::string_view name) {
    for (std::size_t i = 0; i < all.size(); ++i)
        if (same_letters(all[i].name, name)) return i;
    return {};
}

// Indices count from 0, and negative ones are refused. Both refusals list the names there are.
Result<std::size_t> find_layer(const File& file, const AsepriteChoice::Layer& wanted) {
    if (const auto* name = std::get_if<std::string>(&wanted)) {
        if (const auto found = find_named(file.layers, *name)) return *found;
        return failure(Report::ase_layer_name, {*name, names_of(file.layers)});
    }
    const std::int64_t index = std::get<std::int64_t>(wanted), count = std::ssize(file.layers);
    if (index >= 0 && index < count) return static_cast<std::size_t>(index);
    return failure(Report::ase_layer_index, {index, count, count - 1, names_of(file.layers)});
}

/// The layers that show, the lowest first: of the whole file, or a chosen one with all that it holds.
std::vector<std::size_t> shown_layers(const File& file, std::optional<std::size_t> chosen) {
    std::vector<std::size_t> shown;
    for (std::size_t i = 0; i < file.layers.size(); ++i) {
        const File::Layer& layer = file.layers[i];
        // `shown` grows in rising order and a group comes before its members, so a binary search
        // finds whether the group is shown. A hidden group thereby hides all within it.
        const bool inside = layer.group ? std::ranges::binary_search(shown, *layer.group) : !chosen;
        // The chosen layer shows even if hidden, its members just if they are visible. If group 0
        // holds a hidden 1 and a visible 2, choosing 0 gives 0 and 2.
        if (i == chosen || (inside && layer.visible)) shown.push_back(i);
    }
    return shown;
}

struct Frames {
    std::size_t first = 0, last = 0;
};

Result<Frames> find_frames(const File& file, const std::optional<std::string>& name) {
    // Needs at least one frame, or this would wrap round; aseprite_sheet checks that first.
    const std::size_t last = file.frames.size() - 1;
    if (!name) return Frames{0, last};
    if (const auto found = find_named(file.tags, *name)) {
        const File::Tag& tag = file.tags[*found];
        // Keeps first <= last and both within the file, which the loops over frames rely on. In a
        // file of 5 frames a tag from 3 to 9 becomes 3 to 4, and one from 6 to 2 becomes 2 to 2.
        return Frames{std::min({tag.first, tag.last, last}), std::min(tag.last, last)};
    }
    return failure(Report::ase_tag_missing,
                   {*name, file.tags.empty() ? "this file has no animation tags"
                                             : "available tags: " + ReportValue(names_of(file.tags)).text});
}

// ---- slices ----

AsepriteSheet::Boxes boxes_of(std::vector<File::Slice::Key> keys, const File& file, Frames frames) {
    AsepriteSheet::Boxes boxes(frames.last - frames.first + 1);
    // The boxes stay unset for a slice without keys, and for an empty frame, by whose size one
    // can't divide.
    if (keys.empty() || !file.width || !file.height) return boxes;
    // The search below needs sorted keys. As the sort is stable, the later of two keys for one
    // frame is the one that counts.
    std::ranges::stable_sort(keys, {}, &File::Slice::Key::frame);
    const auto across = [&](double x) { return std::clamp(x / file.width, 0.0, 1.0); };
    const auto down = [&](double y) { return std::clamp(y / file.height, 0.0, 1.0); };
    for (std::size_t frame = frames.first; frame <= frames.last; ++frame) {
        // Finds the first key that starts after this frame; the one before it is in force. With
        // keys at 2 and 5, frame 4 uses the key of 2, and so does frame 0, which has none before
        // it.
        const auto later = std::ranges::upper_bound(keys, frame, {}, &File::Slice::Key::frame);
        const auto& key = later == keys.begin() ? *later : later[-1];
        // The sum is made in doubles: as 32-bit numbers, -10 and a width of 4 would wrap round to
        // a huge value and end at 1 instead of 0.
        boxes[frame - frames.first] = {across(key.x), down(key.y), across(double(key.x) + key.width),
                                       down(double(key.y) + key.height)};
    }
    return boxes;
}

// ---- pixels ----

/// Draws cels onto one frame's place in the sheet.
class Painter {
public:
    Painter(const File& file, Image& sheet, std::size_t left) : file(file), sheet(sheet), left(left) {}

    /// A cel may lie above or below its layer; of two at one height the one raised to it is on top.
    Result<> paint(const File::Frame& frame, const std::vector<std::size_t>& layers) {
        std::vector<std::pair<std::size_t, File::Cel>> cels;
        for (const auto& entry : frame.cels)
            if (std::ranges::binary_search(layers, entry.first)) cels.push_back(entry);
        // Layer 1 raised by 1 and layer 2 not raised both stand at 2; the first sorts later and is
        // drawn on top. Layer 3 lowered by 1 also stands at 2, but goes below them.
        std::ranges::stable_sort(cels, {}, [](const auto& entry) {
            return std::pair(std::int64_t(entry.first) + entry.second.raised, entry.second.raised);
        });
        for (const auto& [layer, cel] : cels)
            TRY(cel.tiles ? paint_tiles(file.layers[layer], cel) : paint_pixels(file.layers[layer], cel));
        return {};
    }

private:
    Result<> paint_pixels(const File::Layer& layer, const File::Cel& cel) {
        const auto pixels = TRY(unpack(cel.grid, file.pixel_bytes));
        cover(layer, cel, cel.grid.width, cel.grid.height,
              [&](std::size_t x, std::size_t y) { return &pixels[(y * cel.grid.width + x) * file.pixel_bytes]; });
        return {};
    }

    Result<> paint_tiles(const File::Layer& layer, const File::Cel& cel) {
        const auto found = file.tilesets.find(layer.tileset);
        if (found == file.tilesets.end())
            return Failure{"the tiles of layer \"" + layer.name + "\" are not in the file"};
        const File::Grid& set = found->second.pixels;
        const std::size_t width = set.width, height = found->second.tile_height;
        const auto pixels = TRY(unpack(set, file.pixel_bytes));
        // Tile numbers take 4 bytes each, as the reader refuses other sizes.
        const auto tiles = TRY(unpack(cel.grid, 4));
        cover(layer, cel, cel.grid.width * width, cel.grid.height * height, [&](std::size_t x, std::size_t y) {
            std::uint32_t tile = 0;
            // The tile is looked up before x and y are narrowed to a place within it. With tiles
            // of 16 by 16, x = 37 and y = 5 fall in column 2, row 0, at pixel 5, 5. Tiles without
            // width or height give no pixels to ask for, so nothing is divided by 0.
            std::memcpy(&tile, &tiles[(y / height * cel.grid.width + x / width) * 4], 4);
            // Goes from the drawn pixel back to its source: flipped across 16, pixel 5 reads from
            // 10. The swap has to follow the flips, or they would act on the wrong axis.
            x = tile & cel.tiles->flip_x ? width - 1 - x % width : x % width;
            y = tile & cel.tiles->flip_y ? height - 1 - y % height : y % height;
            if (tile & cel.tiles->flip_diagonal) std::swap(x, y);
            const std::size_t row = (tile & cel.tiles->number) * height + y;
            // A swap in a tile that isn't square can leave the tile, and a tile's number can lie
            // beyond the set. Both count as transparent.
            return x < width && y < height && row < set.height ? &pixels[(row * width + x) * file.pixel_bytes]
                                                               : nullptr;
        });
        return {};
    }

    /// Asks `pixel_at` for each pixel of the cel that lies within the frame; null is transparent.
    void cover(const File::Layer& layer, const File::Cel& cel, std::int64_t width, std::int64_t height, auto pixel_at) {
        const float opacity = layer.opacity * cel.opacity / (255.0f * 255.0f);
        // Clipping to the frame keeps a cel from spilling into its neighbour on the sheet. A cel
        // at -3 with a width of 10 covers x = 0 to 6 and is asked for its pixels 3 to 9.
        const auto right = std::min<std::int64_t>(cel.x + width, file.width);
        const auto bottom = std::min<std::int64_t>(cel.y + height, file.height);
        for (std::int64_t y = std::max<std::int64_t>(cel.y, 0); y < bottom; ++y)
            for (std::int64_t x = std::max<std::int64_t>(cel.x, 0); x < right; ++x) {
                const std::uint8_t* from = pixel_at(x - cel.x, y - cel.y);
                if (!from) continue;
                std::uint8_t* to = &sheet.pixels[(y * sheet.width + left + x) * 4];
                std::ranges::copy(blend(layer.blend, {to[0], to[1], to[2], to[3]}, color(from, layer), opacity), to);
            }
    }

    Rgba color(const std::uint8_t* pixel, const File::Layer& layer) const {
        if (file.pixel_bytes == 4) return {pixel[0], pixel[1], pixel[2], pixel[3]};
        if (file.pixel_bytes == 2) return {pixel[0], pixel[0], pixel[0], pixel[1]};
        // On a background layer the transparent entry is drawn in its palette colour.
        return *pixel == file.transparent_entry && !layer.background ? Rgba{} : file.palette[*pixel];
    }

    const File& file;
    Image& sheet;
    const std::size_t left;
};

/// Each of the `stacks` is a list of layers; they are drawn in turn.
Result<std::string> picture_of(const File& file, Frames frames, const std::vector<std::vector<std::size_t>>& stacks,
                               ImageSize size) {
    Image sheet = TRY(blank_image(size.width, size.height));
    for (std::size_t frame = frames.first; frame <= frames.last; ++frame) {
        // Frame numbers are the file's, places in the sheet count from the first chosen frame.
        Painter painter(file, sheet, (frame - frames.first) * file.width);
        for (const auto& layers : stacks)
            if (const auto painted = painter.paint(file.frames[frame], layers); !painted)
                return failure(Report::ase_frame_copy, {frame, painted.error()});
    }
    auto png = encode_png(sheet);
    if (!png) return failure(Report::ase_png, {png.error()});
    return png;
}

}  // namespace

bool is_aseprite_name(std::string_view file) {
    const std::string name = lower_case(file);
    return name.ends_with(".ase") || name.ends_with(".aseprite");
}

Result<AsepriteSheet> aseprite_sheet(std::string_view bytes, const AsepriteChoice& choice) {
    const auto read = read_aseprite(bytes);
    if (!read) return failure(Report::ase_not_parsed, {read.error()});
    const File& file = *read;
    if (file.frames.empty()) return failure(Report::ase_without_frames);

    std::vector<std::vector<std::size_t>> stacks;
    // Each chosen layer is a stack of its own, so the choice's order beats the file's, and a layer
    // named twice is drawn twice.
    for (const auto& wanted : choice.layers) stacks.push_back(shown_layers(file, TRY(find_layer(file, wanted))));
    if (stacks.empty()) stacks.push_back(shown_layers(file, {}));
    const Frames frames = TRY(find_frames(file, choice.tag));
    const auto count = static_cast<std::uint32_t>(frames.last - frames.first + 1);

    // Both factors come from 16-bit fields, so the product is at most 65535 * 65535, which still
    // fits in 32 bits.
    AsepriteSheet sheet{.frame = {file.width, file.height}, .whole = {count * file.width, file.height}};
    TRY(check_image_size(sheet.whole.width, sheet.whole.height));
    if (file.slices.size() * count > most_boxes) return Failure{"it has too many slices for so many frames"};
    for (std::size_t frame = frames.first; frame <= frames.last; ++frame)
        sheet.durations_ms.push_back(file.frames[frame].duration_ms);
    for (const File::Slice& slice : file.slices)
        sheet.slices.emplace_back(slice.name, boxes_of(slice.keys, file, frames));
    // Without a picture `png` stays empty, while sizes, durations and slices are the same.
    if (choice.with_picture) sheet.png = TRY(picture_of(file, frames, stacks, sheet.whole));
    return sheet;
}

}  // namespace vorex
