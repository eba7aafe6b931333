// What a program hears when no screen answers it.
#pragma once
#include "vorexgfx-protocol/commands.h"
#include "vorexgfx-protocol/events.h"

namespace vorex {

/// The answer to a request that nobody waits for: everything went well, images have plausible sizes. A line input gives
/// an empty line.
GfxEvent default_answer(const GfxCommand& request);

}  // namespace vorex
