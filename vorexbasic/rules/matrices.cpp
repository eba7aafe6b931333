/*
 * Computes products, sums and differences of matrices held as arrays. Each operand is first read
 * into a flat list of entries with a form that says what it was, and the pair of forms picks the
 * calculation or the refusal. Entries carry an integer and a real result side by side, and one
 * flag per matrix decides at the end which becomes the value. Results are built from new arrays or
 * coordinates, so the operands stay as they were.
 */
#include "vorexbasic/rules/matrices.h"

#include <fmt/format.h>

#include <algorithm>

#include "vorexbasic/rules/arrays.h"
#include "vorexbasic/value/cells.h"
#include "vorexbasic/value/stopping.h"

namespace vorex::basic2 {
namespace {

/// Is computed both ways, since only the whole matrix knows which one counts.
struct Entry {
    // Unsigned, so that sums and products wrap around instead of overflowing, as integers do
    // elsewhere.
    std::uint64_t whole = 0;
    double real = 0;

    Entry operator+(Entry other) const { return {whole + other.whole, real + other.real}; }
    Entry operator-(Entry other) const { return {whole - other.whole, real - other.real}; }
    Entry operator*(Entry other) const { return {whole * other.whole, real * other.real}; }
};

struct Matrix {
    std::size_t rows = 0, columns = 0;
    std::vector<Entry> entries;  // row after row
    bool all_integers = true;

    /// False if one of them is no number.
    bool add_row(std::span<const Value> numbers) {
        for (const Value& number : numbers) {
            if (!number.is_number()) return false;
            // One real among the numbers turns the whole matrix real, and nothing sets the flag
            // back to true.
            all_integers &= number.is(Kind::integer);
            entries.push_back({static_cast<std::uint64_t>(number.integer()), number.number()});
        }
        ++rows;
        columns = numbers.size();
        return true;
    }
    /// For one row.
    Matrix as_column() const { return {columns, 1, entries, all_integers}; }

    std::vector<Value> values() const {
        std::vector<Value> all;
        all.reserve(entries.size());
        for (const Entry& entry : entries) all.push_back(all_integers ? Value(entry.whole) : Value(entry.real));
        return all;
    }
};

// The order counts: addition and subtraction refuse whatever comes before list.
enum class Form { none, number, point, list, empty_list, rows };

/// A point is a coordinate or a vector, and has no matrix yet.
struct MatrixOperand {
    Form form = Form::none;
    Matrix matrix;
};

// Many rows can be the same array, so a matrix can be far larger than the memory that it takes.
void check_size(std::size_t rows, std::size_t columns) {
    // The count goes into the message as rows and columns, since the product alone wouldn't show
    // which operand is to blame.
    if (rows * columns > most_new_items) fail("array-too-long", {{"count", fmt::format("{} x {}", rows, columns)}});
}

MatrixOperand matrix_operand(const Value& value) {
    Matrix matrix;
    if (value.is_coordinate() || value.is(Kind::vector)) return {Form::point};
    // A lone number becomes a matrix of 1 by 1. If the value is no number, nothing has been added
    // and the matrix is still empty for the steps below.
    if (matrix.add_row({&value, 1})) return {Form::number, std::move(matrix)};
    if (!value.is(Kind::array)) return {};

    const std::span<const Value> items = array_of(value).values();
    // One array among the items is enough to make this a matrix, and then each item has to be a
    // row. Without any, it is a list.
    if (std::ranges::count(items, Kind::array, &Value::kind) == 0) {
        if (!matrix.add_row(items)) return {};
        // An empty list has a form of its own, which no product accepts, while two empty lists can
        // still be added.
        return {items.empty() ? Form::empty_list : Form::list, std::move(matrix)};
    }
    for (const Value& row : items) {
        halt_if_stopped();
        // An item that is no array gets size 0 and fails together with empty rows. The first row
        // sets the width that the others must have.
        const std::size_t size = row.is(Kind::array) ? array_of(row).size : 0;
        if (size == 0 || (matrix.rows && size != matrix.columns)) fail("matrix-shape");
        // Comes before the row is copied, and takes the number of rows from the whole array, so
        // that an oversized matrix fails at its first row.
        check_size(items.size(), size);
        if (!matrix.add_row(array_of(row).values())) fail("matrix-shape");
    }
    return {Form::rows, std::move(matrix)};
}

Value to_value(Heap& heap, const Matrix& matrix, Form form) {
    std::vector<Value> values = matrix.values();
    // A matrix of one row or one column becomes a flat list here, so the caller's form decides
    // about the nesting.
    if (form != Form::rows) return heap.new_array(values);
    Value rows = heap.new_array(matrix.rows);
    for (std::size_t row = 0; row < matrix.rows; ++row)
        array_of(rows).push(heap.new_array(std::span(values).subspan(row * matrix.columns, matrix.columns)));
    return rows;
}

Matrix matrix_product(const Matrix& left, const Matrix& right) {
    if (left.columns != right.rows) fail("matrix-size-mismatch", {{"left", left.columns}, {"right", right.rows}});
    check_size(left.rows, right.columns);
    Matrix product{left.rows, right.columns, std::vector<Entry>(left.rows * right.columns),
                   left.all_integers && right.all_integers};
    for (std::size_t row = 0; row < left.rows; ++row) {
        for (std::size_t inner = 0; inner < left.columns; ++inner) {
            halt_if_stopped();
            // Walks the right matrix row by row and adds into the result, whose entries start at
            // zero. For rows (1, 2) and (3, 4) times the column (5, 6), the first entry grows from
            // 5 to 17 and the second from 15 to 39.
            const Entry factor = left.entries[row * left.columns + inner];
            for (std::size_t column = 0; column < right.columns; ++column) {
                Entry& sum = product.entries[row * right.columns + column];
                sum = sum + factor * right.entries[inner * right.columns + column];
            }
        }
    }
    return product;
}

Value scaled(Heap& heap, MatrixOperand& operand, const Matrix& number) {
    // The order of the factors doesn't matter for a single number, so both call orders share this
    // function. The entries are changed in the operand, which is a copy of the values.
    for (Entry& entry : operand.matrix.entries) entry = entry * number.entries[0];
    operand.matrix.all_integers &= number.all_integers;
    return to_value(heap, operand.matrix, operand.form);
}

/// A matrix that is one larger than the point moves it, too: the point gets a last part of 1.
Value transformed(const Matrix& matrix, const Value& point, bool point_first) {
    if (point.is(Kind::vector)) {
        // A vector's two parts are points of their own, so a matrix that moves points moves both
        // of them.
        const Value start = transformed(matrix, parts_of(point)[0], point_first);
        return new_vector(start, transformed(matrix, parts_of(point)[1], point_first));
    }
    std::vector<Value> parts = coordinate_components(point);
    const std::size_t size = parts.size();
    // The side of the matrix that faces the point is compared: its rows if the point stands on the
    // left, its columns otherwise.
    const bool homogeneous = (point_first ? matrix.rows : matrix.columns) == size + 1;
    if (homogeneous) parts.push_back(1);
    Matrix row;
    row.add_row(parts);

    Matrix result = point_first ? matrix_product(row, matrix) : matrix_product(matrix, row.as_column());
    // A matrix of 3 by 3 can turn (1, 2, 1) into (11, 22, 1); the last part is then dropped,
    // leaving (11, 22). A result of another size keeps its parts.
    if (homogeneous && result.entries.size() == size + 1) {
        const double weight = result.entries.back().real;
        result.entries.pop_back();
        // A weight of 1 needs no division, which lets integers stay integers. A weight of 0 can't
        // be divided by, so the parts are kept as they are.
        if (weight != 1 && weight != 0) {
            for (Entry& entry : result.entries) entry.real /= weight;
            result.all_integers = false;
        }
    }
    // A coordinate has at least two parts, so a matrix that leaves fewer is refused.
    if (result.entries.size() < 2) fail("matrix-size-mismatch", {{"left", matrix.columns}, {"right", size}});
    return new_coordinate(result.values());
}

[[noreturn]] void refuse_operands(Basic2BinaryOp op, const Value& left, const Value& right) {
    fail("matrix-operands",
         {{"op", operator_text(op)}, {"left", value_kind_phrase(left)}, {"right", value_kind_phrase(right)}});
}

std::string matrix_shape_text(const MatrixOperand& operand) {
    const std::string columns = std::to_string(operand.matrix.columns);
    return operand.form == Form::rows ? fmt::format("{} by {}", operand.matrix.rows, columns) : columns;
}

}  // namespace

Value matrix_multiply(Heap& heap, const Value& left, const Value& right) {
    using enum Form;
    MatrixOperand one = matrix_operand(left), other = matrix_operand(right);
    const auto are = [&](Form first, Form second) { return one.form == first && other.form == second; };
    const auto product = [&](const Matrix& second, Form form) {
        return to_value(heap, matrix_product(one.matrix, second), form);
    };
    // Two lists, and a point with a number, match none of these pairs and end in the refusal.
    if (are(number, list) || are(number, rows)) return scaled(heap, other, one.matrix);
    if (are(list, number) || are(rows, number)) return scaled(heap, one, other.matrix);
    if (are(point, rows)) return transformed(other.matrix, left, true);
    if (are(rows, point)) return transformed(one.matrix, right, false);
    // A list on the left counts as one row, and the result takes its form: a flat list. On the
    // right, below, it counts as a column.
    if (are(list, rows) || are(rows, rows)) return product(other.matrix, one.form);
    if (are(rows, list)) return product(other.matrix.as_column(), list);
    refuse_operands(Basic2BinaryOp::MatrixMultiply, left, right);
}

Value matrix_add_subtract(Heap& heap, Basic2BinaryOp op, const Value& left, const Value& right) {
    MatrixOperand one = matrix_operand(left);
    const MatrixOperand other = matrix_operand(right);
    // Two numbers or two points are refused here although their forms agree.
    if (one.form != other.form || one.form < Form::list) refuse_operands(op, left, right);
    Matrix& result = one.matrix;
    if (result.rows != other.matrix.rows || result.columns != other.matrix.columns)
        fail("matrix-shapes-differ", {{"left", matrix_shape_text(one)}, {"right", matrix_shape_text(other)}});

    // Writes over the left operand's entries, which were copied when it was read.
    std::ranges::transform(
        result.entries, other.matrix.entries, result.entries.begin(),
        [&](Entry first, Entry second) { return op == Basic2BinaryOp::MatrixAdd ? first + second : first - second; });
    result.all_integers &= other.matrix.all_integers;
    return to_value(heap, result, one.form);
}

}  // namespace vorex::basic2
