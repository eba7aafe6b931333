// PRINT and INPUT, which every language has in its own form.
#pragma once
#include <cstdint>
#include <optional>
#include <string>

#include "vorexcore/exec/context.h"
#include "vorexgfx-protocol/commands.h"

namespace vorex {

struct PrintStyle {
    bool newline = true;
    bool words = false;                      // a word that doesn't fit the line goes to the next
    std::optional<std::uint32_t> rate = {};  // characters appear one by one, that many milliseconds apart
};

/// PRINT: refused on the server side of a multiplayer game.
void print_text(ExecContext& context, std::string text, const PrintStyle& style);

/// INPUT: the line that the player has typed; nothing if the program was stopped meanwhile.
std::optional<std::string> input_line(ExecContext& context, std::optional<std::string> prompt = {},
                                      std::optional<std::string> cursor = {});

/// The command that shows a text where the current layer's cursor is. Moves the cursor over the text.
GfxCommand::Print print_on_layer(ExecContext& context, std::string text, const PrintStyle& style);

}  // namespace vorex
