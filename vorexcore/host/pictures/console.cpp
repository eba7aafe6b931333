#include "vorexcore/host/pictures/console.h"

#include <algorithm>
#include <set>

#include "vorexcore/exec/threads.h"
#include "vorexcore/host/pictures/graphics.h"
#include "vorexcore/media/input_state.h"
#include "vorexcore/value/letters.h"
#include "vorexerror/log.h"

namespace vorex {
namespace {

std::optional<std::int32_t> color_number(std::optional<std::uint32_t> color) {
    return color ? std::optional(static_cast<std::int32_t>(*color)) : std::nullopt;
}

/// How the text of a layer looks, in any command that shows some.
template <class Command>
void style(Command& command, const TextSettings& text) {
    command.font_name = text.font;
    command.font_size = text.font_size;
    command.fg_color = static_cast<std::int32_t>(text.foreground);
    command.bg_color = color_number(text.background);
}

/// Each character of a text once.
std::string different_characters(std::string_view text) {
    std::set<std::string_view> seen;
    std::string all;
    for (std::size_t begin = 0, end; begin < text.size(); begin = end) {
        for (end = begin + 1; end < text.size() && continues(text[end]);) ++end;
        if (seen.insert(text.substr(begin, end - begin)).second) all += text.substr(begin, end - begin);
    }
    return all;
}

/// After SCREEN NATIVE only the player's client knows it.
std::uint32_t screen_width(const Program& program) {
    const std::uint32_t asked = program.graphics->width();
    return asked ? asked : program.input->screen().width;
}

/// The command that shows a text where the current layer's cursor is. Moves the cursor over the text.
GfxCommand::Print print_on_layer(ExecContext& context, std::string text, const PrintStyle& how) {
    TextSettings& settings = context.drawing.text.change(context.drawing.current_layer);
    GfxCommand::Print print;
    style(print, settings);
    print.char_width = settings.cell_width;
    print.line_height = settings.line_height;
    if (const auto& window = settings.viewport) {
        print.window_x1 = window->x1, print.window_y1 = window->y1;
        print.window_x2 = window->x2, print.window_y2 = window->y2;
    }
    const auto at = settings.cursor();
    print.x = static_cast<std::int32_t>(at.x), print.y = static_cast<std::int32_t>(at.y);
    print.layer = context.drawing.current_layer;
    print.no_newline = !how.newline;
    print.word_wrap = how.words;
    print.rate = how.rate;
    TextSettings::Printing printing{.cell_width = settings.cell_width,
                                    .line_height = settings.line_height,
                                    .screen_width = screen_width(context.program),
                                    .wrap = how.words,
                                    .newline = how.newline};
    const auto font = context.program.graphics->fonts.find(settings.font);
    if (font) printing.width_of = [&](char32_t character) { return font->advance(character, settings.font_size); };
    settings.advance(text, printing);
    // A game that asks at once must find it typing, before the player's screen has said so.
    if (how.rate && !text.empty() && has_player(context.program)) context.program.input->set_typing(true);
    print.text = std::move(text);
    return print;
}

}  // namespace

/// A machine without the font's file still runs the game, since the measures are known.
static bool send_built_in_font(ExecContext& context, std::string_view statement, const std::string& name) {
    const auto file = built_in_font_file(name);
    if (!file) return warn("[GraphicsBus] Warning: font '{}' is not sent: {}", name, file.error()), true;
    const auto loaded = context.program.graphics->load_font(name, *file);
    if (!loaded) context.report_resource(statement, loaded.error());
    return bool(loaded);
}

bool select_font(ExecContext& context, std::string_view statement, const std::string& name, float size) {
    FontStore& fonts = context.program.graphics->fonts;
    const bool is_new = !fonts.find(name);
    const auto font = fonts.use(name);
    if (!font) {
        const auto names = fonts.names();
        context.report(statement, Report::font_missing, {name, names}, names.empty() ? 1 : 0);
        return false;
    }
    if (is_new && !on_game_server(context.program) && !send_built_in_font(context, statement, name)) return false;
    TextSettings& text = context.drawing.text.change(context.drawing.current_layer);
    const Font::Cell cell = font->cell(size);
    text.font = name, text.font_size = size;
    text.cell_width = cell.width, text.line_height = cell.height;
    return true;
}

void print_lines(ExecContext& context, std::string_view text, const PrintStyle& how) {
    PrintStyle whole_line = how;
    whole_line.newline = true;
    for (std::size_t end; (end = text.find('\n')) != text.npos && !context.stopped(); text.remove_prefix(end + 1))
        print_text(context, std::string(text.substr(0, end)), whole_line);
    if ((how.newline || !text.empty()) && !context.stopped()) print_text(context, std::string(text), how);
}

void draw_text(ExecContext& context, std::string text, const PrintStyle& how) {
    if (context.stopped()) return;
    const auto sent = context.program.graphics->send(print_on_layer(context, std::move(text), how));
    if (!sent) context.report_resource("GPRINT", sent.error());
}

void print_text(ExecContext& context, std::string text, const PrintStyle& how) {
    if (context.stopped()) return;
    if (refuse_on_server(context, "PRINT", Report::render_on_server)) return;
    GraphicsBus& bus = *context.program.graphics;
    GfxCommand::Print print;
    if (bus.has_window()) {
        const TextSettings& settings = context.drawing.text.of(context.drawing.current_layer);
        if (!text.empty()) {
            const double size = std::clamp<double>(settings.font_size, 0, UINT32_MAX);
            // Should this fail, so does the printing, which reports it.
            (void)bus.request(
                GfxCommand::EnsureGlyphs{different_characters(text), settings.font, static_cast<std::uint32_t>(size)});
        }
        print = print_on_layer(context, std::move(text), how);
    } else {
        style(print, context.drawing.text.of(context.drawing.current_layer));
        print.no_newline = !how.newline;
        print.text = std::move(text);
    }
    if (const auto sent = bus.send(std::move(print)); !sent) context.report("PRINT", sent.error());
}

std::optional<std::string> input_line(ExecContext& context, std::optional<std::string> prompt,
                                      std::optional<std::string> cursor) {
    context.reset_budget();  // the player's time isn't the program's
    GraphicsBus& bus = *context.program.graphics;
    const bool on_layer = bus.has_window();
    const TextSettings& settings = context.drawing.text.of(context.drawing.current_layer);
    GfxCommand::StartLineInput request;
    style(request, settings);
    request.char_width = settings.cell_width;
    request.line_height = settings.line_height;
    if (on_layer) {
        const auto at = settings.cursor();
        request.x = static_cast<std::int32_t>(at.x), request.y = static_cast<std::int32_t>(at.y);
        request.layer = context.drawing.current_layer;
    }
    request.prompt = prompt;
    request.cursor_char = std::move(cursor);
    end_turn(context);
    auto answer = bus.request(std::move(request), context.stopping);
    context.look_anew();
    if (!answer) {
        if (!context.stopped()) context.report("INPUT", answer.error(), "The input system encountered an error");
        return {};
    }
    const auto* line = answer->value.get_if<GfxEvent::LineInputComplete>();
    if (!line) return {};
    if (on_layer) print_on_layer(context, prompt.value_or("") + line->text, {});  // as the player's screen has done
    return line->text;
}

}  // namespace vorex
