#pragma once
#include "cmake/precompiled/standard.h"
#include "vorexrecord/json.h"
