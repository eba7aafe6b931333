// Turns a game's shader into WGSL, which each player's client compiles for its graphics chip.
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "vorexerror/result.h"
#include "vorexgfx-protocol/commands.h"

namespace vorex {

struct ShaderExpr {
    enum Kind : std::uint8_t {
        number,    // `text` as it was written
        builtin,   // `text` is IMAGE, UV, SCREEN, SCREEN_SIZE, TIME or TICK
        name,      // `text` is a setting or a variable
        swizzle,   // the components `text` of the one part
        negation,  // of the one part
        chain,     // `text` has an operator for each gap between the parts; they are worked off from the left
        call,      // of the function `text`
    };

    Kind kind = number;
    std::string text;  // names in capitals
    std::vector<ShaderExpr> parts = {};
};

/// A SHADER block, without its name.
struct ShaderSource {
    /// A USE line.
    struct Setting {
        enum Kind : std::uint8_t { number, color, image };
        std::string name;  // in capitals
        Kind kind = number;
        std::vector<double> preset = {};  // its DEFAULT: nothing, a number, or the four parts of a colour
    };
    /// A line of WHEN DRAWING.
    struct Line {
        std::optional<std::string> variable;  // none: SET COLOR
        ShaderExpr value;
    };

    std::vector<Setting> settings;
    std::vector<Line> lines;
};

/// Checks names and the number of a function's values. Whether the sizes of values fit is left to the client.
Result<GfxCommand::CreateShader> compile_shader(std::string name, const ShaderSource& source);

/// Paints a sprite unchanged. Every program has it from its start.
const GfxCommand::CreateShader& passthrough_shader();

}  // namespace vorex
