// The rows of each family, which stand at the end of its file.
#pragma once
#include "vorexcore/builtins/builtin.h"

namespace vorex {

extern const std::span<const Builtin> ai_builtins, bit_builtins, core_builtins, file_builtins, math_builtins,
    text_builtins;

}  // namespace vorex
