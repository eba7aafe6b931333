#include "vorexcore/host/pictures/graphics.h"

#include "vorexcore/exec/memory_buffer.h"

namespace vorex {
namespace {

/// What a memory buffer takes; nothing for everything else.
std::optional<GfxBufferOp> buffered(const GfxCommand& command) {
    using Op = GfxBufferOp;
    const auto& value = command.value;
    if (auto* dot = value.get_if<GfxCommand::Pset>()) return Op{Op::Pset{dot->x, dot->y, dot->color}};
    if (auto* line = value.get_if<GfxCommand::Line>())
        return Op{Op::Line{line->x1, line->y1, line->x2, line->y2, line->color, line->is_box, line->fill}};
    if (auto* circle = value.get_if<GfxCommand::Circle>())
        return Op{Op::Circle{circle->x, circle->y, circle->radius, circle->color, circle->fill}};
    if (auto* polygon = value.get_if<GfxCommand::Polygon>())
        return Op{Op::Polygon{polygon->vertices, polygon->color, polygon->fill}};
    if (auto* cls = value.get_if<GfxCommand::Cls>()) return Op{Op::Cls{cls->color}};
    return {};
}

}  // namespace

bool send_graphics(Call& call, GfxCommand command) {
    return succeeded(call, call.program.graphics->send(std::move(command)));
}

std::optional<GfxEvent> request_graphics(Call& call, GfxCommand command) {
    auto answer = call.program.graphics->request(std::move(command));
    if (!succeeded(call, answer)) return {};
    return *std::move(answer);
}

bool read_color(Call& call, Name name, std::optional<std::int32_t>& color) {
    if (!call.given(name)) return true;
    const auto given = call.color(name);
    if (given) color = static_cast<std::int32_t>(*given);
    return given.has_value();
}

bool draw(Call& call, GfxCommand command) {
    ExecContext& context = call.context;
    if (context.drawing.memory_buffer)
        if (auto recorded = buffered(command)) {
            const auto* polygon = command.value.get_if<GfxCommand::Polygon>();
            if (polygon && polygon->texture) {
                context.report(Report::memorybuffer_textured_polygon);
                return false;
            }
            context.drawing.memory_buffer->commands.push_back(*std::move(recorded));
            return true;
        }
    const auto step = [&](const char* name, const Result<>& result) {
        if (!result) context.report_resource(name, result.error());
        return bool(result);
    };
    GraphicsBus& bus = *call.program.graphics;
    const bool own_frame = !bus.in_frame();
    if (own_frame && !step("Auto-frame begin", bus.begin_frame())) return false;
    const bool drawn = step("Draw", bus.send(std::move(command)));
    return (!own_frame || step("Auto-frame end", bus.end_frame())) && drawn;
}

}  // namespace vorex
