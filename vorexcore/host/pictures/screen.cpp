// The screen itself: its size, frames and colours, and clearing it.
#include <fmt/format.h>

#include <algorithm>
#include <cstdio>

#include "vorexcore/exec/scenes.h"
#include "vorexcore/host/families.h"
#include "vorexcore/host/pictures/console.h"
#include "vorexcore/host/pictures/graphics.h"
#include "vorexcore/media/input_state.h"
#include "vorexcore/value/letters.h"

namespace vorex {
namespace {

using N = Name;

// ---- windows ----

struct Mode {
    std::int32_t number;
    std::uint32_t width, height;
};
constexpr Mode modes[] = {{0, 640, 400}, {1, 320, 200},  {2, 640, 200},  {7, 320, 200},  {8, 640, 200},
                          {9, 640, 350}, {10, 640, 350}, {11, 640, 480}, {12, 640, 480}, {13, 320, 200}};

/// The screen begins with the font that every layer has at first.
void window_opened(Call& call) {
    const TextSettings usual;
    select_font(call.context, call.statement.name, usual.font, usual.font_size);
}

void screen(Call& call) {
    GraphicsBus& bus = *call.program.graphics;
    GraphicsBus::Window window{.native = call.flag(N::native), .letterbox = call.flag(N::letterbox, true)};
    // SCREEN 13 is a mode; only with a second number is the first one a width.
    const Name mode_name = call.given(N::mode) ? N::mode : N::width;
    if (!window.native && call.given(mode_name) && !call.given(N::height)) {
        const std::int32_t number = call.signed32(mode_name);
        const auto* mode = std::ranges::find(modes, number, &Mode::number);
        if (mode == std::end(modes)) return void(call.refuse(Report::screen_mode_unknown, {number}));
        window.width = mode->width, window.height = mode->height;
    } else if (!window.native) {
        window.width = call.unsigned32(N::width, 800), window.height = call.unsigned32(N::height, 600);
        window.scale_x = call.float32(N::scale_x, 1), window.scale_y = call.float32(N::scale_y, 1);
    }
    const auto is_word = [&](Name name) {
        const GameValue given = call.value(name).value_or(0);
        return given.is_text() && !parse_number_text(given.text());
    };
    if (is_word(N::scale_x) || is_word(N::scale_y))
        return void(call.refuse("Scales are numbers, both of them, and the title is a text",
                                "`SCREEN 320, 200, 2, 2, \"Cave\"` has all."));
    if (call.given(N::title)) bus.set_window_title(call.text(N::title));
    if (!succeeded(call, bus.create_window(window))) return;
    call.context.drawing.screen_width = window.native ? bus.width() : window.width;
    call.context.drawing.screen_height = window.native ? bus.height() : window.height;
    window_opened(call);
}

void screen_text(Call& call) {
    const GraphicsBus::Window window{.width = call.unsigned32(N::columns, 80),
                                     .height = call.unsigned32(N::rows, 25),
                                     .scale_x = call.float32(N::scale_x, 1),
                                     .scale_y = call.float32(N::scale_y, 1),
                                     .letterbox = call.flag(N::letterbox, true)};
    if (succeeded(call, call.program.graphics->create_text_window(window, call.flag(N::modern)))) window_opened(call);
}

// ---- frames ----

void begin_frame(Call& call) { succeeded(call, call.program.graphics->begin_frame()); }
void end_frame(Call& call) { succeeded(call, call.program.graphics->end_frame()); }

// ---- colours ----

void set_palette(Call& call) {
    const bool indices = call.flag(N::on);
    call.program.graphics->palette_mode = indices;
    send_graphics(call, GfxCommand::SetColorMode{!indices});
}

/// One number is a whole colour, opaque unless it says otherwise; three or four are its parts.
std::optional<Color> color_of(const std::vector<GameValue>& parts) {
    if (parts.size() == 1) {
        const Color whole = to_unsigned32(parts[0]);
        return whole <= 0xFFFFFF ? whole | opaque_black : whole;
    }
    if (parts.size() != 3 && parts.size() != 4) return {};
    const auto part = [&](std::size_t place) { return place < parts.size() ? to_unsigned32(parts[place]) & 255 : 255; };
    return part(3) << 24 | part(0) << 16 | part(1) << 8 | part(2);
}

void palette(Call& call) {
    constexpr std::int32_t last = 65'535;  // the palette grows up to the index, here and at the player's
    const std::int32_t index = call.signed32(N::index);
    if (index < 0) return void(call.refuse(Report::palette_index_negative, {index}));
    if (index > last) return void(call.refuse(fmt::format("Index must be {} or less, got {}", last, index)));
    std::vector<GameValue> parts = call.list(N::color);  // BASIC writes a list, scripts name each part
    for (const Name name : {N::r, N::g, N::b, N::a})
        if (auto part = call.value(name)) parts.push_back(std::move(*part));
    const auto color = color_of(parts);
    if (!color) return void(call.refuse(Report::palette_component_count, {parts.size()}));
    GraphicsBus& bus = *call.program.graphics;
    call.program.scenes->note(call.context, {Scenes::Thing::COLOR, std::uint64_t(index)}, [&] {
        return [&bus, index, before = bus.palette.at(index)](ExecContext&) {
            if (bus.palette.at(index) == before) return;
            bus.palette.set(index, before);
            (void)bus.send(palette_command(index, before));
        };
    });
    bus.palette.set(index, *color);
    send_graphics(call, palette_command(index, *color));
}

// ---- CLS ----

/// False after a report.
bool read_transition(Call& call, GfxCommand::Cls& cls) {
    std::string name;
    if (const auto effect = call.word(N::effect)) {
        const auto& effects = record::values_of<GfxTransitionEffect>;
        const auto found = std::ranges::find(effects, *effect, &record::Case::name);
        if (found != effects.end()) cls.effect = static_cast<GfxTransitionEffect>(found - effects.begin());
        name = upper_case(*effect);
    } else if (call.given(N::effect_shader)) {
        cls.custom_shader = name = call.text(N::effect_shader);
        if (!require_shader(name, call.statement.name, call.context)) return false;
    } else {
        return true;
    }
    // A game that asks at once must find it running, before the player's screen has said so.
    if (has_player(call.program)) call.program.input->apply(GfxEvent::TransitionStarted{*cls.layer, name});
    call.program.graphics->drop_layer_shader(*cls.layer);
    return true;
}

void cls(Call& call) {
    ExecContext& context = call.context;
    GfxCommand::Cls cls{.layer = context.drawing.current_layer};
    if (context.drawing.memory_buffer) {
        if (read_color(call, N::color, cls.color)) draw(call, std::move(cls));
        return;
    }
    if (call.given(N::to_image)) {
        cls.target_image = upper_case(call.text(N::to_image));
        if (!require_image(*cls.target_image, call.statement.name, context)) return;
    } else if (refuse_on_server(context, call.statement.name, Report::render_on_server)) {
        return;
    }
    if (!call.program.graphics->has_window()) {  // a terminal is cleared
        std::fputs("\x1b[2J\x1b[H", stdout);
        std::fflush(stdout);
        return;
    }
    if (!read_color(call, N::color, cls.color)) return;
    context.drawing.text.change(context.drawing.current_layer).reset();
    if (!read_transition(call, cls)) return;
    if (call.given(N::speed)) cls.speed = static_cast<std::uint32_t>(call.signed32(N::speed));
    if (call.given(N::size)) {
        const std::int32_t size = call.signed32(N::size);
        if (size < 1) return void(call.refuse(Report::cls_size, {size}));
        cls.block_size = static_cast<std::uint32_t>(size);
    }
    draw(call, std::move(cls));
}

constexpr Statement rows[] = {
    {.name = "SCREEN", .operation = "screen", .run = screen, .unbuffered = "SCREEN"},
    {.name = "SCREEN TEXT", .operation = "screen_text", .run = screen_text, .unbuffered = "SCREEN TEXT"},
    {.name = "BEGIN FRAME",
     .operation = "begin_frame",
     .run = begin_frame,
     .role = Role::screen,
     .unbuffered = "BEGIN FRAME"},
    {.name = "END FRAME", .operation = "end_frame", .run = end_frame, .role = Role::screen, .unbuffered = "END FRAME"},
    {.name = "SET PALETTE", .operation = "set_palette", .run = set_palette, .unbuffered = "SET PALETTE"},
    {.name = "PALETTE", .operation = "palette", .run = palette, .unbuffered = "PALETTE", .eager = true},
    {.name = "CLS", .operation = "cls", .run = cls, .unbuffered = nullptr},
};

}  // namespace

const std::span<const Statement> screen_statements = rows;

}  // namespace vorex
