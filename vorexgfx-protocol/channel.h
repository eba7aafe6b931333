// Graphics between a program and its player, and what the host program's players see of it.
#pragma once
#include "vorexchannel/player_channel.h"
#include "vorexgfx-protocol/commands.h"
#include "vorexgfx-protocol/events.h"

namespace vorex {

using GraphicsBackend = MediaBackend<GfxCommand, GfxEvent>;
using GfxChannel = PlayerChannel<GfxCommand, GfxEvent>;

/// Whether a client's event can be the answer to this command. Programs wait only for a typed line.
bool answers(const GfxCommand& request, const GfxEvent& event);

/// What players are told when the host program sends a command: what concerns sprites, and of a batch only that.
std::optional<GfxCommand> broadcastable_command(const GfxCommand& command);

}  // namespace vorex
