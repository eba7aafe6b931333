// The operations, a file for each family.
#pragma once
#include <vector>

#include "vorexcore/ops/operation.h"

namespace vorex::ops::table {

extern const std::span<const OpSpec> drawing, images, layers, sprites, shapes, events, media, music, instruments;

inline std::vector<const OpSpec*> all() {
    std::vector<const OpSpec*> rows;
    for (const auto family : {drawing, images, layers, sprites, shapes, events, media, music, instruments})
        for (const OpSpec& row : family) rows.push_back(&row);
    return rows;
}
/// Null if no family has it.
inline const OpSpec* find(std::string_view name) {
    for (const OpSpec* row : all())
        if (row->name == name) return row;
    return nullptr;
}

}  // namespace vorex::ops::table
