// The operations, a file for each family. A new one also gets its place in the order of operation.cpp.
#pragma once
#include "vorexcore/ops/operation.h"

namespace vorex::ops::table {

extern const std::span<const OpSpec> drawing, images, layers, sprites, shapes, events, media, music, instruments;

}  // namespace vorex::ops::table
