// Sound between a program and its player.
#pragma once
#include "vorexaudio-protocol/commands.h"
#include "vorexaudio-protocol/events.h"
#include "vorexchannel/player_channel.h"

namespace vorex {

using AudioBackend = MediaBackend<AudioCommand, AudioEvent>;
using AudioChannel = PlayerChannel<AudioCommand, AudioEvent>;

/// Whether a client's event can be the answer to this command. Programs wait only for a song's length and position.
bool answers(const AudioCommand& request, const AudioEvent& event);

}  // namespace vorex
