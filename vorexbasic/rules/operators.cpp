/*
 * Evaluates the binary and unary operators on values. The main function sorts out comparisons
 * first, then operands that aren't plain, and then picks by operator and kind among bits,
 * matrices, vectors, arrays, texts, coordinates and numbers; the order of these tests decides
 * mixed cases. An operator without a rule for its operands ends in a type mismatch. Growing in
 * place is an attempt that a caller makes beforehand: when it returns false, the ordinary path has
 * to do the work.
 */
#include "vorexbasic/rules/operators.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstdlib>

#include "vorexbasic/rules/arrays.h"
#include "vorexbasic/rules/matrices.h"
#include "vorexbasic/value/cells.h"
#include "vorexerror/trim.h"

namespace vorex::basic2 {
namespace {

using enum Basic2BinaryOp;

[[noreturn]] void mismatch(Basic2BinaryOp op, const Value& left, const Value& right) {
    fail("type-mismatch",
         {{"op", operator_text(op)}, {"left", value_kind_phrase(left)}, {"right", value_kind_phrase(right)}});
}

// ---- numbers ----

std::int64_t integer_power(std::uint64_t base, std::uint64_t exponent) {
    // Squares the base for each bit of the exponent and multiplies where the bit is set. For 3 to
    // the power 5, bits 101, it takes 3 and 81, which gives 243. Unsigned numbers make an overflow
    // wrap around.
    std::uint64_t power = 1;
    for (; exponent; exponent >>= 1, base *= base)
        if (exponent & 1) power *= base;
    return power;
}

Value calculate_reals(Basic2BinaryOp op, double left, double right) {
    if (right == 0 && (op == Divide || op == IntDivide || op == Modulo)) fail("division-by-zero");
    switch (op) {
        case Add: return left + right;
        case Subtract: return left - right;
        case Multiply: return left * right;
        case Divide: return left / right;
        // Cuts towards zero and gives an integer: -7.0 by 2.0 is -3.
        case IntDivide: return truncated(left / right);
        case Modulo: return std::fmod(left, right);
        case Power: return std::pow(left, right);
        // A range of two reals, or of a real and an integer, keeps both bounds as reals.
        default: return {Kind::real_range, {.real = left}, {.real = right}};
    }
}

// Integers wrap around.
Value calculate_integers(Basic2BinaryOp op, std::int64_t left, std::int64_t right) {
    const std::uint64_t one = left, other = right;
    // Plain division isn't tested here, since it goes on to the reals, which test it themselves.
    if (right == 0 && (op == IntDivide || op == Modulo)) fail("division-by-zero");
    switch (op) {
        case Add: return one + other;
        case Subtract: return one - other;
        case Multiply: return one * other;
        // INT64_MIN divided by -1 doesn't fit and can trap, so -1 is handled apart: negation wraps
        // around, and the remainder is 0 for any number.
        case IntDivide: return right == -1 ? Value(-one) : Value(left / right);
        case Modulo: return right == -1 ? 0 : left % right;
        case Range: return {Kind::range, {left}, {right}};
        case Power:
            // A negative exponent is huge as an unsigned number, so it goes to the reals: 2 to the
            // power -1 is 0.5.
            if (other <= UINT32_MAX) return integer_power(one, other);
            [[fallthrough]];
        // Division of two integers ends up here and gives a real: 7 by 2 is 3.5.
        default: return calculate_reals(op, left, right);
    }
}

Value calculate(Basic2BinaryOp op, const Value& left, const Value& right) {
    if (left.is(Kind::integer) && right.is(Kind::integer))
        return calculate_integers(op, left.integer(), right.integer());
    if (!left.is_number() || !right.is_number()) mismatch(op, left, right);
    return calculate_reals(op, left.number(), right.number());
}

std::int64_t shifted_left(std::int64_t bits, std::int64_t count) {
    // A shift by 64 or more is undefined in C++, so it is answered with 0. To the right, the count
    // stops at 63, which leaves 0 or, for negative bits, -1.
    if (count >= 0) return count < 64 ? static_cast<std::uint64_t>(bits) << count : 0;
    return bits >> (count > -64 ? -count : 63);
}

Value calculate_bits(Basic2BinaryOp op, const Value& left, const Value& right) {
    for (const Value* operand : {&left, &right})
        if (!operand->is(Kind::integer)) refuse(*operand, "bits-need-integer", {{"op", operator_text(op)}});
    switch (op) {
        case BitAnd: return left.integer() & right.integer();
        case BitOr: return left.integer() | right.integer();
        case BitXor: return left.integer() ^ right.integer();
        case ShiftLeft: return shifted_left(left.integer(), right.integer());
        // A right shift is a left shift by the negated count. The bound of -64 keeps INT64_MIN
        // from overflowing when negated, and -64 itself already shifts everything out.
        default: return shifted_left(left.integer(), -std::max<std::int64_t>(right.integer(), -64));
    }
}

// ---- coordinates ----

/// A coordinate's length; anything else as it is.
Value coordinate_magnitude(const Value& value) {
    if (!value.is_coordinate()) return value;
    double sum = 0;
    for (std::size_t place = 0; place < coordinate_size(value); ++place) {
        const double part = coordinate_component(value, place).number();
        sum += part * part;
    }
    return std::sqrt(sum);
}

Value coordinate_from(std::size_t size, auto part_at) {
    // Two parts are kept on the stack, which spares this size the vector.
    if (size == 2) {
        const Value pair[] = {part_at(0), part_at(1)};
        return new_coordinate(pair);
    }
    std::vector<Value> parts;
    for (std::size_t place = 0; place < size; ++place) parts.push_back(part_at(place));
    return new_coordinate(parts);
}

Value calculate_coordinates(Basic2BinaryOp op, const Value& left, const Value& right) {
    const bool divides = op == Divide || op == IntDivide;
    // A division by a coordinate compares lengths and gives a number: (6, 8) by (3, 4) is 10 by 5,
    // so 2.0.
    if (divides && right.is_coordinate()) return calculate(op, coordinate_magnitude(left), coordinate_magnitude(right));

    const bool sums = (op == Add || op == Subtract) && left.is_coordinate() && right.is_coordinate();
    // A number may stand on either side of a multiplication, but for a division it must be on the
    // right.
    const bool scales = ((op == Multiply || divides) && right.is_number()) || (op == Multiply && left.is_number());
    if (!sums && !scales) mismatch(op, left, right);

    // A number counts as size 0, so the coordinate sets the size of the result, and the number is
    // used again for each part.
    const auto size = [](const Value& operand) { return operand.is_number() ? 0 : coordinate_size(operand); };
    return coordinate_from(std::max(size(left), size(right)), [&](std::size_t place) {
        return calculate(op, left.is_number() ? left : coordinate_component(left, place),
                         right.is_number() ? right : coordinate_component(right, place));
    });
}

// ---- texts ----

/// A value's display text, which for a text isn't copied.
class Shown {
public:
    explicit Shown(const Value& value) {
        if (!value.is(Kind::text)) append_display(made, value);
        text = value.is(Kind::text) ? text_of(value) : made;
    }
    // Points into the value's own text or into the member below, so it is valid while both the
    // value and this object live. A copy of the object could point into the original.
    std::string_view text;

private:
    std::string made;
};

Value charged(Heap& heap, Value text) {
    // The charge is counted in units of one value, as for array items, so a text shorter than that
    // costs nothing.
    heap.charge(text_of(text).size() / sizeof(Value));
    return text;
}

Value repeated(std::string_view text, const Value& times) {
    // A real count loses its fraction: 2.9 repeats twice.
    const std::int64_t count = times.is(Kind::integer) ? times.integer() : truncated(times.real());
    if (count <= 0 || text.empty()) return new_text("");
    // The capped count still gives a size above the limit, as the text has at least one byte, but
    // keeps the multiplication from overflowing for a huge count.
    const std::size_t size = std::min<std::size_t>(count, longest_text + 1) * text.size();
    check_text_size(size);
    std::string all(text);
    // Doubles what is there until the size is reached: "ab" five times grows from 2 to 4, 8 and 10
    // bytes.
    all.reserve(size);
    while (all.size() < size) all.append(all, 0, size - all.size());
    return new_text(all);
}

// ---- comparisons ----

bool equal(const Value& left, const Value& right) {
    // An error can be told from NULL and from other errors; any other question raises it.
    for (const auto& [one, other] : {std::pair(&left, &right), std::pair(&right, &left)}) {
        if (one->is(Kind::error) && !other->is(Kind::null) && !other->is(Kind::error)) throw error_of(*one);
        if (one->is(Kind::text) && other->is_number()) {
            // A text equals a number if it spells one of the same value, so "10" equals 10. A text
            // that spells none is unequal, without an error.
            const auto number = text_as_number(text_of(*one));
            return number && values_equal(*number, *other);
        }
    }
    return values_equal(left, right);
}

bool in_order(Basic2BinaryOp op, const auto& left, const auto& right) {
    switch (op) {
        case Less: return left < right;
        case Greater: return left > right;
        case LessEqual: return left <= right;
        default: return left >= right;
    }
}

}  // namespace

std::int64_t truncated(double number) {
    if (std::isnan(number)) return 0;
    // Converting NaN or a number out of range is undefined in C++. The bound is 2^63, one above
    // INT64_MAX, and larger numbers stop at the nearest end.
    if (std::abs(number) >= 0x1p63) return number < 0 ? INT64_MIN : INT64_MAX;
    return static_cast<std::int64_t>(number);
}

std::optional<Value> text_as_number(std::string_view text) {
    text = trim(text);
    // The number reader takes no leading plus, so one is removed. In "+-5" it stays, which makes
    // the reader refuse the text.
    if (text.starts_with('+') && !text.starts_with("+-")) text.remove_prefix(1);
    const char *begin = text.data(), *end = begin + text.size();

    std::int64_t whole;
    // Has to use up the whole text. "1.5" stops at the point and an integer beyond 64 bits is out
    // of range; both are read again as reals.
    if (const auto read = std::from_chars(begin, end, whole); read.ptr == end && read.ec == std::errc()) return whole;
    double real = 0;
    const auto read = std::from_chars(begin, end, real);
    if (read.ptr != end || read.ec == std::errc::invalid_argument) return std::nullopt;
    // The reader leaves the number untouched when it is out of range. The second one tells the
    // cases apart: "1e999" becomes infinite and is refused below, "1e-999" becomes 0.
    if (read.ec == std::errc::result_out_of_range) real = std::strtod(std::string(text).c_str(), nullptr);
    // Also refuses "inf" and "nan", which the reader accepts as numbers.
    return std::isfinite(real) ? std::optional<Value>(real) : std::nullopt;
}

bool compare(Basic2BinaryOp op, const Value& left, const Value& right) {
    if (op == Equal || op == NotEqual) return equal(left, right) == (op == Equal);
    // Not compared as reals, which can't tell neighbouring integers above 2^53 apart.
    if (left.is(Kind::integer) && right.is(Kind::integer)) return in_order(op, left.integer(), right.integer());
    if (left.is_number() && right.is_number()) return in_order(op, left.number(), right.number());
    // Two texts are compared as texts even if both spell numbers, so "10" comes before "9".
    if (left.is(Kind::text) && right.is(Kind::text)) return in_order(op, text_of(left), text_of(right));

    require_plain(left);
    require_plain(right);
    // The second round has two numbers and ends at once. A text that spells no number goes on to
    // the mismatch.
    if (left.is(Kind::text) && right.is_number())
        if (const auto number = text_as_number(text_of(left))) return compare(op, *number, right);
    if (left.is_number() && right.is(Kind::text))
        if (const auto number = text_as_number(text_of(right))) return compare(op, left, *number);
    if (!left.is_coordinate() && !right.is_coordinate()) mismatch(op, left, right);
    // Coordinates are ordered by length, so (3, 4) is greater than 4. Neither side is a coordinate
    // in the next round, so it goes no deeper than that.
    return compare(op, coordinate_magnitude(left), coordinate_magnitude(right));
}

Value apply_binary_operator(Workplace& place, Basic2BinaryOp op, const Value& left, const Value& right) {
    // Relies on the comparisons being the last operators in the enumeration. They come before the
    // test for plain values, because NULL and errors can be compared for equality.
    if (op >= Equal) return compare(op, left, right);
    if (!left.is_plain() || !right.is_plain()) require_plain(left.is_plain() ? right : left);

    if (op >= BitAnd && op <= ShiftRight) return calculate_bits(op, left, right);
    if (op == MatrixMultiply) return matrix_multiply(place.heap, left, right);
    if (op == MatrixAdd || op == MatrixSubtract) return matrix_add_subtract(place.heap, op, left, right);
    if (op == Vector) {
        if (!left.is_coordinate() || !right.is_coordinate()) mismatch(op, left, right);
        return new_vector(left, right);
    }
    // Stands before the texts, so an array plus a text gains an item instead of becoming a text.
    if (left.is(Kind::array) && (op == Add || op == Subtract)) return array_arithmetic(place, op, left, right);
    if (left.is(Kind::text) || right.is(Kind::text)) {
        // One text is enough for a sum to join the display texts of both sides.
        if (op == Add) return charged(place.heap, joined_text(Shown(left).text, Shown(right).text));
        if (op == Multiply && right.is_number()) return charged(place.heap, repeated(text_of(left), right));
        if (op == Multiply && left.is_number()) return charged(place.heap, repeated(text_of(right), left));
    }
    if (left.is_coordinate() || right.is_coordinate()) return calculate_coordinates(op, left, right);
    return calculate(op, left, right);
}

bool grow_in_place(Heap& heap, Basic2BinaryOp op, Value& left, const Value& right, Value& replaced) {
    // The right side must not share the cell, or it would change while it is being read.
    if (!left.is_counted() || !right.is_plain() || right.shares_cell_with(left)) return false;
    // In a = a + b, both the operand and the variable about to be overwritten can hold the cell.
    // These two holders are expected; any further one would see the change, so the value is left
    // alone.
    const bool held_twice = &replaced != &left && replaced.shares_cell_with(left);
    if (left.first.cell->holders != (held_twice ? 2 : 1)) return false;

    if (left.is(Kind::array)) return grow_unshared_array(heap, op, array_of(left), right);
    if (!left.is(Kind::text) || op != Add) return false;
    const Shown more(right);
    // Fails before the variable is cleared, so a text that would get too long leaves it with its
    // old value.
    check_text_size(text_of(left).size() + more.text.size());
    if (held_twice) replaced.clear();  // the cell may move
    append_text(left, more.text);
    heap.charge(more.text.size() / sizeof(Value));
    return true;
}

Value apply_unary_operator(Basic2UnaryOp op, const Value& operand) {
    if (op == Basic2UnaryOp::Not) return !operand.is_true();
    // All bits of -1 are set, so the exclusive or flips each bit of the operand: 5 becomes -6.
    if (op == Basic2UnaryOp::BitNot) return calculate_bits(BitXor, operand, -1);
    // Negated as unsigned, so INT64_MIN wraps around to itself.
    if (operand.is(Kind::integer)) return -static_cast<std::uint64_t>(operand.integer());
    if (operand.is(Kind::real)) return -operand.real();
    if (!operand.is_coordinate()) refuse(operand, "cannot-negate");
    // Negates each part by its own kind, so integer parts stay integers.
    return coordinate_from(coordinate_size(operand), [&](std::size_t place) {
        return apply_unary_operator(op, coordinate_component(operand, place));
    });
}

}  // namespace vorex::basic2
