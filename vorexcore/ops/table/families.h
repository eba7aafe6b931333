// The operations, a file for each family. A new one also gets its place in the order of operation.cpp.
#pragma once
#include <algorithm>

#include "vorexcore/ops/operation.h"

namespace vorex::ops::table {

extern const std::span<const OpSpec> drawing, images, layers, sprites, shapes, events, media, music, instruments;

/// Null if no family has it.
inline const OpSpec* find(std::string_view name) {
    for (const auto family : {drawing, images, layers, sprites, shapes, events, media, music, instruments})
        if (const auto row = std::ranges::find(family, name, &OpSpec::name); row != family.end()) return &*row;
    return nullptr;
}

}  // namespace vorex::ops::table
