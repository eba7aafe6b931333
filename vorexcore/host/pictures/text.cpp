// Text on the screen: its place, colours, window and fonts; and the pointer's picture.
#include "vorexcore/exec/loader.h"
#include "vorexcore/host/families.h"
#include "vorexcore/host/pictures/console.h"
#include "vorexcore/host/pictures/graphics.h"

namespace vorex {
namespace {

using N = Name;

TextSettings& settings(Call& call) { return call.context.drawing.text.change(call.context.drawing.current_layer); }

void color(Call& call) {
    std::optional<std::int32_t> foreground, background;
    if (!read_color(call, N::fg, foreground) || !read_color(call, N::bg, background)) return;
    TextSettings& text = settings(call);
    text.foreground = static_cast<std::uint32_t>(*foreground);
    text.background = background == -1 ? std::nullopt : background;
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
    } else if (call.flag(N::reset)) {  // ORIGIN with nothing behind it
        text.origin_x = text.origin_y = 0;
    }
    if (!call.flag(N::relative)) return text.locate(row, column, text.cell_width, text.line_height);
    text.move_cursor(row.value_or(0), column.value_or(0));
}

void window(Call& call) {
    if (!call.given(N::region)) return settings(call).set_viewport({});
    if (const auto region = call.range(N::region))
        settings(call).set_viewport({{region->x1, region->y1, region->x2, region->y2}});
}

/// The server's side keeps the font's measures, and sends nothing: a client loads its own fonts.
void load_font(Call& call) {
    const std::string path = call.text(N::filename), name = call.text(N::name);
    const auto bytes = channel_blocking([&] { return call.program.loader->read(path); });
    if (!bytes) return void(call.refuse(Report::file_unreadable, {path, bytes.error()}));
    auto font = read_font(*bytes);
    if (!font) return void(call.refuse(Report::font_format, {path, font.error()}));
    call.program.graphics->fonts.add(name, *std::move(font));
    if (!on_game_server(call.program)) succeeded(call, call.program.graphics->load_font(name, *bytes));
}

constexpr std::string_view plain_font = "IBM BIOS";

void use_font(Call& call, const std::string& name, std::uint32_t size) {
    if (select_font(call.context, call.statement.name, name, static_cast<float>(size)))
        request_graphics(call, GfxCommand::SetFont{name, size});
}

void set_font(Call& call) {
    const std::string current = settings(call).font;
    const std::string name = call.text(N::name, current.empty() ? plain_font : current);
    use_font(call, name, call.unsigned32(N::size));
}

void reset_font(Call& call) { use_font(call, std::string(plain_font), 8); }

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
    {"LOADFONT", "loadfont", load_font},
    {"SETFONT", "setfont", set_font, Role::screen},
    {"FONT", "font_reset", reset_font, Role::screen},
    {"SET CURSOR", "set_cursor", set_cursor},
};

}  // namespace

const std::span<const Statement> text_statements = rows;

}  // namespace vorex
