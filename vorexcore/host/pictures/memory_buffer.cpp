#include "vorexcore/host/pictures/memory_buffer.h"

#include "vorexcore/exec/memory_buffer.h"
#include "vorexcore/exec/reports.h"
#include "vorexcore/host/arguments.h"
#include "vorexcore/media/graphics_bus.h"
#include "vorexcore/value/letters.h"
#include "vorexcore/world/images.h"
#include "vorexcore/world/sprite_world.h"

namespace vorex {
namespace {

bool refuse(ExecContext& context, Report report, ReportValues values = {}) {
    context.report(report, values);
    return false;
}

bool start_blank(ExecContext& context, const BufferArguments& given, MemoryBuffer& buffer) {
    constexpr std::int64_t largest = 8192;
    const std::int64_t width = given.width ? to_signed32(*given.width) : std::int64_t(context.drawing.screen_width);
    const std::int64_t height = given.height ? to_signed32(*given.height) : std::int64_t(context.drawing.screen_height);
    if (width <= 0 || height <= 0) return refuse(context, Report::memorybuffer_size_not_positive, {width, height});
    if (width > largest || height > largest)
        return refuse(context, Report::memorybuffer_too_large, {width, height, largest});
    buffer.width = static_cast<std::uint32_t>(width), buffer.height = static_cast<std::uint32_t>(height);
    return true;
}

bool start_from_image(ExecContext& context, const BufferArguments& given, MemoryBuffer& buffer) {
    if (on_game_server(context.program)) return refuse(context, Report::memorybuffer_from_on_server);
    if (given.width || given.height) return refuse(context, Report::memorybuffer_from_with_size);
    const std::string source = upper_case(display(*given.from));
    if (source.empty()) return refuse(context, Report::memorybuffer_from_empty);
    auto image = context.program.graphics->read_image_data(source);
    if (!image) return refuse(context, Report::memorybuffer_from_unreadable, {source, image.error()});
    buffer.width = image->width, buffer.height = image->height;
    buffer.from = source;
    buffer.source = {std::move(image->pixels), image->width, image->height};
    return true;
}

}  // namespace

bool begin_memory_buffer(ExecContext& context, const BufferArguments& given) {
    MemoryBuffer buffer{.name = upper_case(display(given.name))};
    if (buffer.name.empty()) return refuse(context, Report::memorybuffer_name_empty);
    if (!(given.from ? start_from_image : start_blank)(context, given, buffer)) return false;
    if (context.drawing.memory_buffer) return refuse(context, Report::memorybuffer_nested);
    context.drawing.memory_buffer = std::make_unique<MemoryBuffer>(std::move(buffer));
    context.control.flow |= ExecContext::RECORDING;
    return true;
}

void end_memory_buffer(ExecContext& context) {
    const auto buffer = std::move(context.drawing.memory_buffer);
    context.control.flow &= ~std::uint32_t(ExecContext::RECORDING);
    if (!buffer || context.stopped()) return;
    GraphicsBus& bus = *context.program.graphics;
    const auto made = bus.rasterize_memory_buffer(
        {buffer->name, buffer->width, buffer->height, std::move(buffer->commands), std::move(buffer->from)});
    if (!made) return context.report_resource("MEMORYBUFFER", made.error());
    context.program.world->set_image(
        buffer->name,
        {.width = buffer->width, .height = buffer->height, .frames = 1, .whole = {buffer->width, buffer->height}},
        context.program.slot);
    bus.remember_image(buffer->name);
}

}  // namespace vorex
