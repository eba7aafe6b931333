// What the functions that ask the sprite world share.
#pragma once
#include "vorexcore/builtins/builtin.h"
#include "vorexcore/exec/context.h"
#include "vorexcore/world/sprite_world.h"

namespace vorex {

inline SpriteWorld& world_of(const BuiltinCall& call) { return *call.context.program.world; }

/// The sprite that an argument names.
inline SpriteId sprite_of(const BuiltinCall& call, std::size_t index = 0) {
    return static_cast<SpriteId>(call.integer(index));
}

/// Games read "no sprite" as -1.
inline GameValue number_or_none(std::optional<SpriteId> sprite) { return sprite ? std::int64_t(*sprite) : -1; }

}  // namespace vorex
