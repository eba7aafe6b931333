/*
 * Decides when two values are equal, names their kinds for programs and messages, and raises the
 * errors for values that an operation can't use. Equality first brings related kinds together,
 * such as integers with reals and ranges with ranges, and only then compares within one kind. The
 * refusals take their wording from the same table of names as the type queries.
 */
#include "vorexbasic/value/value.h"

#include <algorithm>

#include "vorexbasic/value/cells.h"
#include "vorexbasic/value/containers.h"

namespace vorex::basic2 {
namespace {

struct KindNames {
    std::string_view type, phrase;
};

KindNames names_of(Kind kind) {
    switch (kind) {
        case Kind::null:
        case Kind::absent: return {"NULL", "NULL"};
        case Kind::integer: return {"INTEGER", "an integer"};
        case Kind::real: return {"FLOAT", "a float"};
        case Kind::text: return {"STRING", "a string"};
        case Kind::range:
        case Kind::real_range: return {"RANGE", "a range"};
        case Kind::pair:
        case Kind::real_pair:
        case Kind::coordinate: return {"COORDINATE", "a coordinate"};
        case Kind::vector: return {"VECTOR", "a vector"};
        case Kind::array: return {"ARRAY", "an array"};
        case Kind::map: return {"MAP", "a map"};
        // The type is left empty because `value_type_name` answers with the name of the object's
        // own type.
        case Kind::object: return {"", "an object"};
        case Kind::future: return {"FUTURE", "a future"};
        case Kind::iterator: return {"ANY", "an iterator"};
        case Kind::error: return {"ERROR", "an error"};
        default: return {"FUNCTION", "a function"};
    }
}

bool is_range(const Value& value) { return value.is(Kind::range) || value.is(Kind::real_range); }

/// A range's ends, as a coordinate.
Value ends_of(const Value& range) {
    // A range and a coordinate of two numbers keep their numbers in the same two words, so only
    // the kind has to change.
    return {range.is(Kind::range) ? Kind::pair : Kind::real_pair, range.first, range.second};
}

// Components go through `values_equal`, so (1, 2) equals (1.0, 2.0). The longer coordinate decides
// how many places are compared.
bool coordinates_equal(const Value& left, const Value& right) {
    const std::size_t size = std::max(coordinate_size(left), coordinate_size(right));
    for (std::size_t place = 0; place < size; ++place)
        if (!values_equal(coordinate_component(left, place), coordinate_component(right, place))) return false;
    return true;
}

}  // namespace

// Coordinates and ranges are tested before the kinds are compared, because equal ones may differ
// in kind.
bool values_equal(const Value& left, const Value& right) {
    if (left.is_coordinate() && right.is_coordinate()) return coordinates_equal(left, right);
    if (is_range(left) && is_range(right)) return coordinates_equal(ends_of(left), ends_of(right));
    // Only an integer against a real is compared as doubles. Two integers reach the switch and are
    // compared exactly, also beyond 2^53. From here on both kinds are the same.
    if (left.kind != right.kind) return left.is_number() && right.is_number() && left.number() == right.number();
    switch (left.kind) {
        case Kind::null: return true;
        // An absent argument doesn't even equal another absent one, unlike NULL.
        case Kind::absent: return false;
        case Kind::integer:
        case Kind::function: return left.integer() == right.integer();
        case Kind::real: return left.real() == right.real();
        // Texts in the same cell are equal without a look at their bytes.
        case Kind::text: return left.shares_cell_with(right) || text_of(left) == text_of(right);
        case Kind::vector: return std::ranges::equal(parts_of(left), parts_of(right), coordinates_equal);
        // The code alone counts: two errors from different lines or with different parameters are
        // equal.
        case Kind::error: return error_of(left).code == error_of(right).code;
        // Two cells made by binding the same method to the same object are equal, though they
        // aren't the same cell. The object is the first item carried.
        case Kind::bound_method: {
            const auto &one = left.cell<FunctionCell>(), &other = right.cell<FunctionCell>();
            return one.function == other.function && one.items[0].shares_cell_with(other.items[0]);
        }
        // What is left, such as arrays, maps and closures, is equal only to itself: two empty
        // arrays made apart differ.
        default: return left.shares_cell_with(right);
    }
}

// For an object the answer is a view into its type's name, so it is valid only while that type
// exists.
std::string_view value_type_name(const Value& value) {
    return value.is(Kind::object) ? object_of(value).type->name : names_of(value.kind).type;
}

std::string_view value_kind_phrase(const Value& value) { return names_of(value.kind).phrase; }

void require_plain(const Value& value) {
    if (value.is(Kind::error)) throw error_of(value);
    if (value.is(Kind::future)) fail("future-not-resolved");
}

void refuse(const Value& value, std::string_view code, ErrorValues more) {
    // This goes first so that an error passed into an operation surfaces with its own code and
    // isn't hidden behind a complaint about its type.
    require_plain(value);
    more.emplace_back("type", value_kind_phrase(value));
    fail(code, std::move(more));
}

}  // namespace vorex::basic2
