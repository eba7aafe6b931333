#include "vorexcore/builtins/resources.h"

#include <fmt/format.h>

#include "vorexcore/builtins/families.h"
#include "vorexcore/exec/reports.h"
#include "vorexcore/exec/scenes.h"
#include "vorexcore/media/graphics_bus.h"
#include "vorexcore/value/letters.h"
#include "vorexcore/world/sprite_world.h"
#include "vorexcrypto/encoding.h"

namespace vorex {
namespace {

/// An animation lists all frames of its image, and a file's header can claim any size.
constexpr std::uint64_t most_frames = 1 << 20;

std::optional<std::uint64_t> frame_count(const ImageSource& source) {
    if (!source.frame) return 1;
    if (!source.whole || !source.frame->width || !source.frame->height) return {};
    return std::uint64_t(source.whole->width / source.frame->width) * (source.whole->height / source.frame->height);
}

/// Without the "data:image/png;base64," of an address.
std::string_view payload_of(std::string_view text) {
    text = trim(text);
    const std::size_t comma = text.starts_with("data:") ? text.find(',') : text.npos;
    return comma == text.npos ? text : trim(text.substr(comma + 1));
}

GameValue base64_to_img(const BuiltinCall& call) {
    const auto refuse = [&](Report report, ReportValues values = {}) {
        call.context.report(call.builtin.name, report, values);
        return GameValue(0);
    };
    if (call.count() != 2 && call.count() != 4) return refuse(Report::base64_image_arguments, {call.count()});
    ImageSource source{.name = upper_case(call.text(1))};
    if (call.count() == 4) {
        const std::int64_t width = call.integer(2), height = call.integer(3);
        constexpr std::int64_t most = std::numeric_limits<std::int32_t>::max();
        if (width <= 0 || height <= 0) return refuse(Report::sheet_size_not_positive, {width, height});
        if (std::max(width, height) > most)
            return refuse(Report::number_out_of_range, {"frame size", std::max(width, height), most});
        source.frame = {static_cast<std::uint32_t>(width), static_cast<std::uint32_t>(height)};
    }
    const Shown text = call.text(0);
    std::string payload(payload_of(text));
    std::erase_if(payload, [](char one) { return one == '\n' || one == '\r'; });  // Linux's base64 writes lines
    if (payload.empty()) return refuse(Report::base64_payload_empty);
    const auto bytes = from_base64(payload);
    if (bytes) source.whole = png_size(source.bytes = *bytes);
    if (!source.whole) return refuse(Report::base64_not_png, {source.name});
    return load_image(call.context, call.builtin.name, std::move(source));
}

constexpr Builtin rows[] = {
    {"BASE64TOIMG", "base64, name, frame_width?, frame_height?", base64_to_img,
     "Yes once an image (or, with a frame size, a spritesheet) is made from PNG data written in base64.", "Resources",
     Builtin::YES_NO},
};

}  // namespace

bool load_image(ExecContext& context, std::string_view statement, ImageSource source) {
    Program& program = context.program;
    GraphicsBus& bus = *program.graphics;
    const auto frames = frame_count(source);
    if (frames > most_frames) {
        context.report(statement, Report::sheet_too_many_frames, {source.name, *frames, most_frames});
        return false;
    }
    const ImageSize size = source.frame ? *source.frame : *source.whole;
    note_in_scene(context, source.name);
    if (!program.net || !program.server_side) {
        const auto loaded = source.frame ? bus.load_sprite_sheet(source.name, source.bytes, size.width, size.height)
                                         : bus.load_texture(source.name, source.bytes);
        if (!loaded) {
            context.report_resource(statement, loaded.error());
            return false;
        }
        bus.remember_image(source.name);
        source.details.whole = source.whole.value_or(ImageSize());
    }
    bus.note_image(source.name, static_cast<std::uint32_t>(frames.value_or(1)), std::move(source.file));
    ImageInfo& info = source.details;
    info.width = size.width;
    info.height = size.height;
    info.frames = static_cast<std::uint32_t>(frames.value_or(0));
    program.world->set_image(std::move(source.name), std::move(info), program.slot);
    return true;
}

void forget_image(ExecContext& context, const std::string& name) {
    const Program& program = context.program;
    // The next image to get the drawing number starts with its own cursor and colours.
    if (const auto target = program.graphics->forget_image(name)) context.drawing.text.change(*target) = {};
    program.world->forget_image(name, program.slot);
}

void note_in_scene(ExecContext& context, const std::string& name) {
    const Program& program = context.program;
    program.scenes->note(context, {Scenes::Thing::IMAGE, 0, upper_case(name)}, [&]() -> Scenes::Undo {
        GraphicsBus& bus = *program.graphics;
        const auto before = bus.knows_image(name) ? program.world->image(name) : std::nullopt;
        if (!before)
            return [&bus, name](ExecContext& ended) {
                (void)bus.send(GfxCommand::FreeTexture{name});
                forget_image(ended, name);
            };
        const auto copy = [&bus, size = before->whole](const std::string& from, const std::string& to) {
            return size.width && bus.rasterize_memory_buffer({to, size.width, size.height, {}, from});
        };
        std::shared_ptr<const std::string> kept;  // the name under which the screen keeps its picture
        if (std::string other = fmt::format("{} before scene {}", name, context.scene); copy(name, other))
            kept.reset(new std::string(std::move(other)), [&bus](const std::string* other) {
                (void)bus.send(GfxCommand::FreeTexture{*other});
                delete other;
            });
        return [=, &bus, frames = bus.image_frames(name), file = bus.image_file(name)](ExecContext& ended) mutable {
            bus.note_image(name, frames, file.value_or(""));
            ended.program.world->set_image(name, *before, ended.program.slot);
            if (!kept || !copy(*kept, name)) return;
            kept.reset();  // comes first, since the bus then no longer takes the frames' size for known
            (void)bus.send(GfxCommand::SetTextureFrameSize{name, before->width, before->height});
        };
    });
}

const std::span<const Builtin> resource_builtins = rows;

}  // namespace vorex
