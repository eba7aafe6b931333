// Everything that the graphics channel carries.
#pragma once
#include "vorexgfx-protocol/commands.h"
#include "vorexgfx-protocol/events.h"
#include "vorexgfx-protocol/signals.h"
#include "vorexrecord/json.h"
