// Everything that goes between the server and a client.
#pragma once
#include "vorexaudio-protocol/audio.h"
#include "vorexcore/records/inbound.h"
#include "vorexcore/records/outbound.h"
#include "vorexcore/records/purchases.h"
#include "vorexgfx-protocol/graphics.h"
#include "vorexrecord/json.h"
