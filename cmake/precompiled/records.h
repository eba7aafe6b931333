#pragma once
#include "cmake/precompiled/standard.h"
#include "vorexaudio-protocol/audio.h"
#include "vorexcore/records/messages.h"
#include "vorexcore/records/world.h"
#include "vorexgfx-protocol/graphics.h"
