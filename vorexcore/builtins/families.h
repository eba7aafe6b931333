// The rows of each family, which stand at the end of its file.
#pragma once
#include "vorexcore/builtins/builtin.h"

namespace vorex {

extern const std::span<const Builtin> ai_builtins, bit_builtins, collision_builtins, core_builtins, file_builtins,
    input_builtins, map_builtins, math_builtins, resource_builtins, sprite_builtins, text_builtins, sound_builtins,
    song_builtins, instrument_builtins;

}  // namespace vorex
