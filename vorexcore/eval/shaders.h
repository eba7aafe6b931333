// Shaders of the other languages, which are written as in Vorex BASIC.
#pragma once
#include <string>
#include <string_view>

#include "vorexerror/result.h"

namespace vorex {

class ExecContext;

/// Defines a shader from the body of a SHADER block: its USE lines, then WHEN DRAWING ... END WHEN. Faults in it are
/// reported under SHADER. `function` is what the game called, as "vorex.shader"; a failure is that function's to raise.
Result<> define_shader(ExecContext& context, std::string name, std::string_view source, std::string_view function);

}  // namespace vorex
