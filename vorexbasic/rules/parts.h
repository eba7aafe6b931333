// Reading and changing a part of a value, by index or by name.
//
// Arrays, maps and objects change in place, and a write then gives `absent`. Coordinates and vectors never change:
// a write gives the changed copy, which has to be stored where the old one came from.
#pragma once
#include <optional>
#include <span>

#include "vorexbasic/value/heap.h"

namespace vorex::basic2 {

Value index_read(Heap& heap, const Value& from, const Value& index);
/// Each index reads what the one before it gave; none gives the value itself.
Value index_read_chain(Heap& heap, const Value& from, std::span<const Value> indexes);
Value index_write_chain(Heap& heap, const Value& target, std::span<const Value> indexes, Value item);

/// What follows a dot: its number among the program's member names, and its text.
struct MemberName {
    std::uint32_t number;
    const Value& text;
};

/// What a type's table of fields or methods has for a name, or a negative number.
inline std::int32_t look_up_member(const std::vector<std::int32_t>& table, std::uint32_t name) {
    return name < table.size() ? table[name] : -1;
}

/// `program` may have given the value's type a method since the value was made.
std::optional<std::uint32_t> method_of_value(const Basic2Program& program, const Value& value, std::uint32_t name);
/// What a map holds under a name counts unless it is NULL.
bool has_member(const Basic2Program& program, const Value& from, MemberName name);
/// A method is read as a function that is bound to the object.
Value member_read(Heap& heap, const Basic2Program& program, const Value& from, MemberName name);
Value member_write(Heap& heap, const Value& target, MemberName name, Value item);

/// Sets the fields of a new object from the map that its constructor was given, if any.
void override_fields(ObjectCell& object, const Value& values);

}  // namespace vorex::basic2
