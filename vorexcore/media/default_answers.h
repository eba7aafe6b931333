// What a program hears when no screen or sound engine answers it.
#pragma once
#include "vorexaudio-protocol/commands.h"
#include "vorexaudio-protocol/events.h"
#include "vorexgfx-protocol/commands.h"
#include "vorexgfx-protocol/events.h"

namespace vorex {

/// The answer to a request that nobody waits for: everything went well, images have plausible sizes. A line input gives
/// an empty line.
GfxEvent default_answer(const GfxCommand& request);
/// Sounds are loaded and tunes are over; a song has no length, and hasn't got anywhere.
AudioEvent default_answer(const AudioCommand& request);

}  // namespace vorex
