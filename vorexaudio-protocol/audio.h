// Everything that the audio channel carries, and the banks of a game.
#pragma once
#include "vorexaudio-protocol/commands.h"
#include "vorexaudio-protocol/events.h"
#include "vorexaudio-protocol/instruments.h"
#include "vorexaudio-protocol/songs.h"
#include "vorexrecord/json.h"
