// What the binary reader and writer share.
#pragma once
#include "vorexrecord/table.h"

namespace vorex::record {

/// The lower three bits of a field's key: how far its value reaches.
enum Wire { varint_wire, eight_bytes, length_wire, group_start, group_end, four_bytes };

inline Wire wire_of(const Type& type) {
    switch (type.kind) {
        case Kind::boolean:
        case Kind::choice:
        case Kind::integer: return varint_wire;
        case Kind::real: return type.size == 4 ? four_bytes : eight_bytes;
        default: return length_wire;
    }
}

}  // namespace vorex::record
