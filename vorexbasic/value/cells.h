// The small cells that hold no containers: coordinates of any size, vectors, errors and iterators.
#pragma once
#include <span>
#include <vector>

#include "vorexbasic/value/value.h"

namespace vorex::basic2 {

/// The numbers of a coordinate, all of one kind, or the two ends of a vector.
struct PartsCell : Cell {
    std::vector<Value> parts;
};
inline std::span<const Value> parts_of(const Value& value) { return value.cell<PartsCell>().parts; }

/// Integers only if all parts are. Fails for a part that is no number.
Value new_coordinate(std::span<const Value> parts);
std::size_t coordinate_size(const Value& coordinate);
/// 0 past the end.
Value coordinate_component(const Value& coordinate, std::size_t place);
std::vector<Value> coordinate_components(const Value& coordinate);

Value new_vector(const Value& start, const Value& stop);

struct ErrorCell : Cell {
    VorexError error;
};

/// Counts from one number towards another, and never past it.
struct IteratorCell : Cell {
    std::int64_t next, last;
    std::uint64_t stride;
    bool used_up = false;

    std::int64_t take();
};
Value new_iterator(std::int64_t first, std::int64_t last, std::uint64_t stride);

}  // namespace vorex::basic2
