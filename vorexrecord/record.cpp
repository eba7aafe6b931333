#include "vorexrecord/record.h"

#include <cstring>

namespace vorex::record {

std::int64_t load(const Type& type, const void* from) {
    std::uint64_t value = 0;
    std::memcpy(&value, from, type.size);
    const auto unused = 64 - 8 * type.size;
    return type.is_signed ? std::int64_t(value << unused) >> unused : std::int64_t(value);
}

bool is_blank(const Type& type, const void* from) {
    switch (type.kind) {
        case Kind::boolean:
        case Kind::choice:
        case Kind::integer: return load(type, from) == 0;
        case Kind::real:
            return type.size == 4 ? *static_cast<const float*>(from) == 0 : *static_cast<const double*>(from) == 0;
        case Kind::text: return static_cast<const std::string*>(from)->empty();
        case Kind::record:
        case Kind::variant: return false;
        default: return type.elements(from).count == 0;
    }
}

}  // namespace vorex::record
