// Dots, lines, circles and polygons, drawn once on the current layer.
#include "vorexcore/host/families.h"
#include "vorexcore/host/pictures/graphics.h"
#include "vorexcore/host/sprites/outline.h"
#include "vorexcore/value/letters.h"

namespace vorex {
namespace {

using N = Name;
using C = GfxCommand;

constexpr std::int32_t white = 15;

bool in_palette_mode(const Call& call) { return call.program.graphics->palette_mode; }

void pset(Call& call) {
    const auto at = call.pixel(N::at);
    std::optional<std::int32_t> color;
    if (!at || !read_color(call, N::color, color)) return;
    const std::int32_t usual = in_palette_mode(call) ? white : -1;  // -1: all bits set
    draw(call, C::Pset{at->x, at->y, color.value_or(usual), call.context.drawing.current_layer});
}

void preset(Call& call) {
    const std::int32_t transparent = in_palette_mode(call) ? -1 : 0;
    if (const auto at = call.pixel(N::at))
        draw(call, C::Pset{at->x, at->y, transparent, call.context.drawing.current_layer});
}

void line(Call& call) {
    const auto span = call.range(N::span);
    std::optional<std::int32_t> color;
    if (!span || !read_color(call, N::color, color)) return;
    const bool filled = call.flag(N::fill);
    C::Line line{span->x1, span->y1, span->x2, span->y2, color.value_or(white), filled || call.flag(N::box)};
    if (filled) line.fill = line.color;
    line.layer = call.context.drawing.current_layer;
    draw(call, line);
}

void circle(Call& call) {
    constexpr std::int32_t largest = 65'536;
    const auto center = call.pixel(N::center);
    if (!center) return;
    const std::int32_t radius = call.signed32(N::radius);
    if (radius < 0 || radius > largest) return void(call.refuse(Report::circle_radius, {radius, largest}));
    std::optional<std::int32_t> color, fill;
    if (read_color(call, N::color, color) && read_color(call, N::fill, fill))
        draw(call,
             C::Circle{center->x, center->y, radius, color.value_or(white), fill, call.context.drawing.current_layer});
}

void polygon(Call& call) {
    auto vertices = read_outline(call);
    std::optional<std::int32_t> color, fill;
    if (!vertices || !read_color(call, N::color, color) || !read_color(call, N::fill, fill)) return;
    C::Polygon polygon{std::move(*vertices), color.value_or(white), fill, {}, call.context.drawing.current_layer};
    if (call.given(N::texture)) {
        polygon.texture = upper_case(call.text(N::texture));
        if (!require_image(*polygon.texture, call.statement.name, call.context)) return;
    }
    draw(call, std::move(polygon));
}

constexpr Statement rows[] = {
    {.name = "PSET", .operation = "pset", .run = pset, .unbuffered = nullptr},
    {.name = "PRESET", .operation = "preset", .run = preset, .unbuffered = nullptr},
    {.name = "LINE", .operation = "line", .run = line, .unbuffered = nullptr},
    {.name = "CIRCLE", .operation = "circle", .run = circle, .unbuffered = nullptr},
    {.name = "POLYGON", .operation = "polygon", .run = polygon, .unbuffered = nullptr},
};

}  // namespace

const std::span<const Statement> drawing_statements = rows;

}  // namespace vorex
