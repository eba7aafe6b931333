#include "vorexrecord/record.h"

#include <cstring>

namespace vorex::record {

// The sizes are spelled out because a copy of a size known only at run time costs a call.

std::int64_t load(const Type& type, const void* from) {
    const auto as = [from]<class T>(T value) { return std::memcpy(&value, from, sizeof value), std::int64_t(value); };
    switch (type.size) {
        case 1: return type.is_signed ? as(std::int8_t{}) : as(std::uint8_t{});
        case 2: return type.is_signed ? as(std::int16_t{}) : as(std::uint16_t{});
        case 4: return type.is_signed ? as(std::int32_t{}) : as(std::uint32_t{});
        default: return as(std::int64_t{});
    }
}

void store(const Type& type, void* to, std::uint64_t value) {
    switch (type.size) {
        case 1: std::memcpy(to, &value, 1); break;
        case 2: std::memcpy(to, &value, 2); break;
        case 4: std::memcpy(to, &value, 4); break;
        default: std::memcpy(to, &value, 8);
    }
}

double load_real(const Type& type, const void* from) {
    return type.size == 4 ? *static_cast<const float*>(from) : *static_cast<const double*>(from);
}

bool is_blank(const Type& type, const void* from) {
    switch (type.kind) {
        case Kind::boolean:
        case Kind::choice:
        case Kind::integer: return load(type, from) == 0;
        case Kind::real: return load_real(type, from) == 0;
        case Kind::text: return static_cast<const std::string*>(from)->empty();
        case Kind::record:
        case Kind::variant: return false;
        default: return type.elements(from).count == 0;
    }
}

}  // namespace vorex::record
