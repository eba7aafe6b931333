// Images by name: loading, making, drawing into and freeing them. Their pixels live on the players' screens; the
// program knows their sizes and frames.
#include "vorexcore/host/pictures/images.h"

#include <limits>

#include "vorexcore/builtins/resources.h"
#include "vorexcore/exec/files.h"
#include "vorexcore/host/families.h"
#include "vorexcore/host/pictures/graphics.h"
#include "vorexcore/media/aseprite_sheet.h"
#include "vorexcore/value/array.h"
#include "vorexcore/value/shapes.h"
#include "vorexcore/world/sprite_world.h"

namespace vorex {
namespace {

using C = GfxCommand;
using N = Name;

constexpr std::uint32_t largest = std::numeric_limits<std::int32_t>::max();

/// AS SPRITESHEET(width, height), if it is written. False after a report.
bool read_frame_size(Call& call, std::optional<ImageSize>& frame) {
    const auto sides = call.list(N::spritesheet);
    return sides.empty() || (frame = expect_size(call, sides.front(), sides.back()));
}

/// An image whose pixels no file holds, in place of any other of that name.
void note_image(Call& call, const std::string& name, ImageSize size, std::uint32_t frames = 1,
                std::optional<ImageSize> whole = {}) {
    call.program.graphics->note_image(name, frames, {});
    if (frames == 1 && !whole) whole = size;
    call.program.world->set_image(
        name, {.width = size.width, .height = size.height, .frames = frames, .whole = whole.value_or(ImageSize())},
        call.program.slot);
}

// ---- LOADIMG ----

Result<std::string> read_file(Call& call, std::string_view path) {
    return channel_blocking([&] { return call.program.loader->read(path); });
}

bool wants_slices(Call& call) { return call.is_written(N::slices) || call.flag(N::slices); }

GameValue as_ranges(const AsepriteSheet::Boxes& boxes) {
    std::vector<GameValue> ranges;
    for (const auto& box : boxes) {
        const auto [x1, y1, x2, y2] = box.value_or(std::array<double, 4>{0, 0, 1, 1});
        ranges.push_back(GameValue::make<Range>(Components{x1, y1}, Components{x2, y2}));
    }
    return make_list(std::move(ranges));
}

bool load_aseprite(Call& call, const std::string& path, ImageSource source) {
    AsepriteChoice choice{.with_picture = !on_game_server(call.program)};
    if (call.given(N::tag)) choice.tag = call.text(N::tag);
    for (const GameValue& layer : call.list(N::layers))
        choice.layers.push_back(layer.is_number() ? AsepriteChoice::Layer(to_i64(layer)) : display(layer));

    const auto bytes = read_file(call, path);
    if (!bytes) return call.refuse(Report::ase_unreadable, {path, bytes.error()});
    auto sheet = aseprite_sheet(*bytes, choice);
    if (!sheet) return call.refuse(Report::ase_invalid, {path, sheet.error()});
    if (wants_slices(call)) {
        if (sheet->slices.empty()) return call.refuse(Report::ase_without_slices, {path});
        call.store(N::slices, as_ranges(sheet->slices.front().second));
    }
    source.bytes = sheet->png;
    source.whole = sheet->whole;
    source.frame = source.frame.value_or(sheet->frame);
    source.details = {.durations_ms = std::move(sheet->durations_ms), .slices = std::move(sheet->slices)};
    return load_image(call.context, call.statement.name, std::move(source));
}

/// The file goes to the screen as it is; only its header is read here. Players on a server have the file themselves.
bool load_picture(Call& call, const std::string& path, ImageSource source) {
    if (call.given(N::tag)) return call.refuse(Report::image_tag_needs_aseprite, {path});
    if (wants_slices(call)) return call.refuse(Report::image_slices_need_aseprite, {path});
    constexpr std::size_t header = 64;
    const auto bytes = on_game_server(call.program)
                           ? channel_blocking([&] { return call.program.loader->read_start(path, header); })
                           : read_file(call, path);
    if (!bytes) return call.refuse(Report::file_unreadable, {path, bytes.error()}, 1);
    source.file = path;
    source.bytes = *bytes;
    source.whole = png_size(*bytes);
    if (!source.whole && !source.frame) return call.refuse(Report::image_not_png, {path});
    return load_image(call.context, call.statement.name, std::move(source));
}

void load(Call& call) {
    const std::string path = call.text(N::filename);
    ImageSource source{.name = call.text(N::name)};
    if (read_frame_size(call, source.frame))
        (is_aseprite_name(path) ? load_aseprite : load_picture)(call, path, std::move(source));
}

// ---- making them ----

void new_image(Call& call) {
    const GameValue width = *call.value(N::width), height = *call.value(N::height);
    if (to_float32(width) < 1 || to_float32(height) < 1) {
        call.refuse(Report::image_size_not_positive, {to_signed32(width), to_signed32(height)});
        return;
    }
    const auto size = expect_size(call, width, height);
    const auto color = size ? call.color(N::color) : std::nullopt;
    if (!color) return;
    const std::string name = call.text(N::name);
    std::optional<ImageSize> frame;
    if (!read_frame_size(call, frame)) return;
    note_in_scene(call.context, name);
    if (!send_graphics(call, C::CreateTexture{name, size->width, size->height, static_cast<std::int32_t>(*color)}))
        return;
    note_image(call, name, frame.value_or(*size), 1, size);
    if (!frame) return;
    if (const auto cut = call.program.graphics->send(C::SetTextureFrameSize{name, frame->width, frame->height}); !cut)
        call.context.report_resource("NEWIMAGE SPRITESHEET", cut.error());
}

bool image_from_pixels(Call& call, const std::string& name, ImageSize size, std::span<const GameValue> pixels,
                       const std::string& label) {
    const std::uint64_t count = std::uint64_t(size.width) * size.height;
    if (count == 0) return call.refuse(Report::asimage_size);
    if (pixels.size() != count)
        return call.refuse(Report::asimage_count, {label, pixels.size(), size.width, size.height, count});
    C::AsImage image{name, size.width, size.height};
    for (const GameValue& pixel : pixels)
        if (const auto index = image.indices.emplace_back(static_cast<std::int32_t>(to_i64(pixel))); index < -1)
            return call.refuse(Report::asimage_color, {index});
    if (!send_graphics(call, std::move(image))) return false;
    note_image(call, name, size);
    return true;
}

/// A block may hold more values than the image needs.
bool image_from_data(Call& call, const std::string& name, ImageSize size, const std::string& block) {
    const std::string label = "DATA block '" + block + "'";
    const auto values = call.program.files->data(block);
    if (!values) return call.refuse(Report::asimage_data_missing, {block, label + " not found"});
    const std::uint64_t count = std::uint64_t(size.width) * size.height;
    if (values->size() < count) return call.refuse(Report::asimage_data_short, {block, "Read past end of DATA"});
    return image_from_pixels(call, name, size, std::span(*values).first(count), label);
}

/// Classic BASIC names a DATA block; scripts hand over the pixels.
void as_image(Call& call) {
    const auto size = expect_size(call, *call.value(N::width), *call.value(N::height));
    if (!size) return;
    if (call.is_written(N::pixels))
        image_from_data(call, call.text(N::name), *size, call.text(N::pixels));
    else
        image_from_pixels(call, call.text(N::name), *size, call.list(N::pixels), "the pixel list");
}

void get_image(Call& call) {
    const auto region = call.range(N::region);
    if (!region) return;
    const auto [x1, y1, x2, y2] = *region;
    const std::string name = call.text(N::name);
    if (!send_graphics(call, C::GetImage{x1, y1, x2, y2, name, call.context.drawing.current_layer})) return;
    call.program.graphics->remember_image(name);
    note_image(call, name, {pixels_between(x1, x2), pixels_between(y1, y2)});
}

void text_to_image(Call& call) {
    const std::string text = call.text(N::text), name = call.text(N::name);
    const auto font_size =
        expect_number(call.value(N::size).value_or(32), "font size", largest, call.statement.name, call.context);
    if (!font_size) return;
    const auto font = call.value(N::font);
    const TextSettings& settings = call.context.drawing.text.of(call.context.drawing.current_layer);
    GraphicsBus& bus = *call.program.graphics;
    const auto size = bus.text_to_image({text, name, *font_size, font ? display(*font) : settings.font,
                                         static_cast<std::int32_t>(settings.foreground)});
    if (!succeeded(call, size)) return;
    bus.remember_image(name);
    note_image(call, name, {size->first, size->second});
}

void to_sprite_sheet(Call& call) {
    const std::string name = call.text(N::name);
    std::vector<std::string> sources;
    for (const GameValue& source : call.list(N::images))
        if (!require_image(sources.emplace_back(display(source)), call.statement.name, call.context)) return;
    if (sources.size() < 2) {
        call.refuse(Report::sheet_needs_two);
        return;
    }
    const auto frame = call.program.world->image_size(sources.front());
    if (!frame) {
        call.refuse(Report::sheet_source_missing, {sources.front()});
        return;
    }
    GraphicsBus& bus = *call.program.graphics;
    note_in_scene(call.context, name);
    if (!succeeded(call, bus.to_sprite_sheet(name, sources))) return;
    bus.remember_image(name);
    note_image(call, name, {frame->first, frame->second}, static_cast<std::uint32_t>(sources.size()));
}

// ---- drawing into them, and their end ----

void set_image(Call& call) {
    const auto name = call.image(N::name);
    if (!name) return;
    ExecContext& context = call.context;
    if (name->empty()) {
        context.drawing.current_layer = context.drawing.saved_layer;
        send_graphics(call, C::SetRenderTarget{});
        return;
    }
    const auto is_layer = [&](std::uint8_t number) { return number < 100 || call.program.graphics->has_layer(number); };
    const auto target = call.program.graphics->image_target(*name);
    if (!target) {
        call.refuse(Report::image_targets_used_up, {*name});
        return;
    }
    if (is_layer(context.drawing.current_layer)) context.drawing.saved_layer = context.drawing.current_layer;
    context.drawing.current_layer = *target;
    send_graphics(call, C::SetRenderTarget{*name, *target});
}

void free_image(Call& call) {
    const std::string name = call.text(N::name);
    remove_own_sprites(call.context, call.program.world->sprites_with_image(name));
    forget_image(call.context, name);
    send_graphics(call, C::FreeTexture{name});
}

constexpr Statement rows[] = {
    {.name = "LOADPNG", .operation = "loadimg", .run = load, .unbuffered = "LOADIMG"},
    {.name = "NEWIMAGE", .operation = "newimage", .run = new_image, .unbuffered = "NEWIMAGE"},
    {.name = "ASIMAGE", .operation = "asimage", .run = as_image, .eager = true},
    {.name = "GETIMAGE", .operation = "getimage", .run = get_image, .unbuffered = "GETIMAGE"},
    {.name = "TEXTTOIMAGE", .operation = "texttoimage", .run = text_to_image, .unbuffered = "TEXTTOIMAGE"},
    {"TOSPRITESHEET", "tospritesheet", to_sprite_sheet},
    {.name = "SETIMAGE", .operation = "set_image", .run = set_image, .unbuffered = "SETIMAGE"},
    {"FREE IMAGE", "free_image", free_image},
};

}  // namespace

std::optional<ImageSize> expect_size(Call& call, const GameValue& width, const GameValue& height) {
    const auto across = expect_number(width, "width", largest, call.statement.name, call.context);
    const auto down = across ? expect_number(height, "height", largest, call.statement.name, call.context) : across;
    if (!down) return {};
    return ImageSize{*across, *down};
}

void remove_own_sprites(const ExecContext& context, std::span<const SpriteId> sprites) {
    const Program& program = context.program;
    for (const SpriteId sprite : sprites)
        if (const auto gone = program.world->disable_sprite(program.slot, sprite, context.errand))
            (void)program.graphics->send({*gone});  // a lost screen shows at the command that follows
}

const std::span<const Statement> image_statements = rows;

}  // namespace vorex
