// Graphics between a program and its player, and what the host program's players see of it.
#pragma once
#include "vorexchannel/player_channel.h"
#include "vorexgfx-protocol/commands.h"
#include "vorexgfx-protocol/events.h"

namespace vorex {

using GraphicsBackend = MediaBackend<GfxCommand, GfxEvent>;
using GfxChannel = PlayerChannel<GfxCommand, GfxEvent>;

/// Whether a client's event is the answer to this command and no other: by its kind, and by the name in both.
bool answers(const GfxCommand& request, const GfxEvent& event);

/// What players are told when the host program sends a command: what concerns sprites, and of a batch only that.
std::optional<GfxCommand> broadcastable_command(const GfxCommand& command);

}  // namespace vorex
