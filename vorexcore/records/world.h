// What games save of their sprite world.
#pragma once
#include "vorexcore/records/boundaries.h"
#include "vorexcore/records/rigs.h"
#include "vorexrecord/json.h"
