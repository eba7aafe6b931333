// Between the language's values and the runtime's.
#pragma once
#include <optional>
#include <span>
#include <string>

#include "vorexbasic/value/heap.h"
#include "vorexcore/value/shapes.h"
#include "vorexerror/result.h"

namespace vorex::basic2 {

/// What one conversion makes at most, in either direction.
inline constexpr std::size_t most_converted = 1 << 24;

/// What the receiver wants, where that changes how a value is read.
enum class Wanted {
    anything,
    yes_no,  // any value, by its truth
    shape,   // an array is a list of points
    list,    // a range is its numbers, and rows of rows stay a list of lists
};

/// A copy. A failure says what the value must be: "a number that is not endless".
Result<GameValue> basic2_to_game_value(const Value& value, Wanted wanted = Wanted::anything);
/// A copy. An object becomes a map whose keys are in small letters and without `$`. Fails only for what is too large.
Value game_value_to_basic2(Heap& heap, const GameValue& value);

std::optional<Components> basic2_coordinate_parts(const Value& value);
/// Of integers if all parts are whole.
Value basic2_coordinate_from_parts(const Components& parts);
/// Only for a coordinate of exactly two numbers.
std::optional<Point> basic2_coordinate_xy(const Value& value);

/// The display texts, with a space between them.
std::string joined_with_spaces(std::span<const Value> values);

}  // namespace vorex::basic2
