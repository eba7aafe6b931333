// PRINT, GPRINT and INPUT, which every language has in its own form.
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "vorexcore/exec/context.h"

namespace vorex {

struct PrintStyle {
    bool newline = true;
    bool words = false;                      // a word that doesn't fit the line goes to the next
    std::optional<std::uint32_t> rate = {};  // characters appear one by one, that many milliseconds apart
};

/// PRINT: refused on the server side of a multiplayer game.
void print_text(ExecContext& context, std::string text, const PrintStyle& style);

/// Each line of the text is a PRINT of its own; only the last may leave the cursor behind it.
void print_lines(ExecContext& context, std::string_view text, const PrintStyle& style);

/// GPRINT: a program on the server may draw text for its own player.
void draw_text(ExecContext& context, std::string text, const PrintStyle& style);

/// INPUT: the line that the player has typed; nothing if the program was stopped meanwhile.
std::optional<std::string> input_line(ExecContext& context, std::optional<std::string> prompt = {},
                                      std::optional<std::string> cursor = {});

/// Gives the current layer a font that is loaded or built in. False after a report.
bool select_font(ExecContext& context, std::string_view statement, const std::string& name, float size);

}  // namespace vorex
