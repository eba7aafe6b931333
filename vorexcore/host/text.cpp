// Text on the screen: its place, colours and window, and the cursor.
#include "vorexcore/host/families.h"
#include "vorexcore/host/graphics.h"

namespace vorex {
namespace {

using N = Name;

TextSettings& settings(Call& call) { return call.context.text.change(call.context.current_layer); }

void color(Call& call) {
    const auto foreground = call.color(N::fg);
    const auto background = call.color(N::bg);
    if (!foreground || (call.given(N::bg) && !background)) return;
    TextSettings& text = settings(call);
    text.foreground = static_cast<std::uint32_t>(*foreground);
    text.background.reset();
    if (background && static_cast<std::uint32_t>(*background) != 0xFFFFFFFF)
        text.background = static_cast<std::uint32_t>(*background);
}

void locate(Call& call) {
    std::optional<std::int32_t> row, column;
    if (call.given(N::row)) row = call.signed32(N::row);
    if (call.given(N::col)) column = call.signed32(N::col);
    TextSettings& text = settings(call);
    if (const auto origin = call.value(N::origin)) {
        const auto place = expect_coordinate(*origin, "LOCATE ORIGIN", call.context);
        if (!place) return;
        text.origin_x = to_pixel(place->x);
        text.origin_y = to_pixel(place->y);
    }
    if (!call.flag(N::relative)) return text.locate(row, column, text.cell_width, text.line_height);
    text.move_cursor(row.value_or(0), column.value_or(0));
}

void window(Call& call) {
    if (!call.given(N::region)) return settings(call).set_viewport({});
    if (const auto region = call.range(N::region))
        settings(call).set_viewport({{region->x1, region->y1, region->x2, region->y2}});
}

void set_cursor(Call& call) {
    GfxCommand::SetCursor cursor;
    if (call.given(N::image)) {
        const auto image = call.image(N::image);
        if (!image) return;
        cursor.texture = *image;
    }
    if (const auto hotspot = call.list(N::hotspot); hotspot.size() > 1) {
        cursor.hotspot_x = to_signed32(hotspot[0]);
        cursor.hotspot_y = to_signed32(hotspot[1]);
    }
    send_graphics(call, {cursor});
}

constexpr Statement rows[] = {
    {"COLOR", "color", color, Role::screen},
    {"LOCATE", "locate", locate, Role::screen},
    {"WINDOW", "window", window},
    {"SET CURSOR", "set_cursor", set_cursor},
};

}  // namespace

const std::span<const Statement> text_statements = rows;

}  // namespace vorex
