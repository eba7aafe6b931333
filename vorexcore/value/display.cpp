/*
 * Writes values as the text a player sees, and gives the number formats that JSON output uses too.
 * The display() functions answer simple cases directly and hand the rest to Display, which walks a
 * value and appends to a string owned by the caller. Lists and objects recurse through value(),
 * with a Nesting that cuts off containers met inside themselves. The length limit in list() ends
 * long output without an error, so a shown text may be incomplete.
 */
#include <algorithm>
#include <charconv>

#include "vorexcore/value/array.h"
#include "vorexcore/value/nesting.h"
#include "vorexcore/value/object.h"
#include "vorexcore/value/promise.h"
#include "vorexcore/value/shapes.h"
#include "vorexcore/value/views.h"
#include "vorexerror/ascii.h"

namespace vorex {

namespace {

void append_integer(std::string& out, std::int64_t value) {
    char digits[24];
    out.append(digits, std::to_chars(digits, std::end(digits), value).ptr);
}

void append_float(std::string& out, double value) {
    if (std::isnan(value)) {
        out += "NaN";
        return;
    }
    char digits[400];  // the smallest numbers have more than 320 zeros after the point
    // The size test must come first: casting a double beyond the range of the integer is
    // undefined. A negative zero also takes this way and loses its sign.
    if (std::abs(value) < 1e15 && value == static_cast<double>(static_cast<std::int64_t>(value))) {  // most are whole
        out.append(digits, std::to_chars(digits, std::end(digits), static_cast<std::int64_t>(value)).ptr);
        return;
    }
    // Fixed notation gives the shortest digits that read back as the same number, without an
    // exponent. Infinity is let in because the steps below look for an exponent, which it doesn't
    // have.
    if (std::abs(value) < 0x1p53 || std::isinf(value)) {
        out.append(digits, std::to_chars(digits, std::end(digits), value + 0.0, std::chars_format::fixed).ptr);
        return;
    }
    // Here to_chars would write out digits that the number doesn't have; it is whole, so zeros take their place.
    char* const end = std::to_chars(digits, std::end(digits), value, std::chars_format::scientific).ptr;
    // For 1.5e20 the digits are 1.5e+20. Reading starts two places after the e, since from_chars()
    // takes no plus sign, and gives 20. Then 1 and 5 are copied without the point, and the one
    // digit behind it leaves 20 - 1 = 19 zeros, for 21 digits in all.
    char* const e = std::find(digits, end, 'e');
    int zeros = 0;
    std::from_chars(e + 2, end, zeros);
    char* const point = std::find(digits, e, '.');
    out.append(digits, point);
    if (point != e) out.append(point + 1, e), zeros -= static_cast<int>(e - point) - 1;
    out.append(zeros, '0');
}

// Keeps a reference to the string, which must outlive it. Text already in the string stays and
// counts towards the limit in list().
class Display {
public:
    explicit Display(std::string& out) : out(out) {}

    void value(const GameValue& value) {
        switch (value.kind()) {
            case Kind::STRING: out += value.text(); break;
            case Kind::INTEGER: append_integer(out, value.as_integer()); break;
            case Kind::FLOAT: append_float(out, value.as_float()); break;
            case Kind::RANGE: {
                const Range& range = value.as<Range>();
                out += '(';
                list(range.start, ",", [&](double part) { out += number_text(part); });
                out += ")-(";
                list(range.end, ",", [&](double part) { out += number_text(part); });
                out += ')';
                break;
            }
            case Kind::COORDINATE:
                out += '(';
                list(value.as<Coordinate>().parts, ", ", [&](double part) { append_float(out, part); });
                out += ')';
                break;
            case Kind::MUTATION:
                out += "Mutation[";
                list(value.as<Mutation>().points, ", ",
                     [&](const Point& point) { out += '(' + number_text(point.x) + ',' + number_text(point.y) + ')'; });
                out += ']';
                break;
            case Kind::ARRAY: array(value.as<Array>()); break;
            case Kind::OBJECT: object(value.as<Object>()); break;
            case Kind::PROMISE: {
                // The state serves as an index, so these words must stay in the order of the
                // states' numbers.
                constexpr std::string_view states[] = {"pending", "resolved", "failed"};
                const Promise& promise = value.as<Promise>();
                out += "<promise #" + std::to_string(promise.number) + ' ';
                out.append(states[static_cast<std::size_t>(promise.state())]) += '>';
                break;
            }
            // An unset value shows as nothing, so in a list it leaves just the separators around
            // it.
            case Kind::UNSET: break;
        }
    }

private:
    template <class Items, class Write>
    void list(const Items& items, std::string_view between, Write write) {
        bool first = true;
        for (const auto& item : items) {
            // This ends the items but not the containers: callers still add their closing
            // brackets, so the text may end a little above the limit.
            if (out.size() > MAX_TEXT_BYTES) return;  // shared lists inside lists can show far more than they hold
            if (!std::exchange(first, false)) out += between;
            write(item);
        }
    }
    template <class Items>
    void bracketed(const Items& items) {
        out += '[';
        list(items, ", ", [&](const GameValue& item) { value(item); });
        out += ']';
    }

    void array(const Array& array) {
        // The level is left when this function returns, so an array that stands twice side by side
        // is shown twice; one inside itself shows as [...].
        const Nesting::Level inside(nesting, array);
        if (!inside) {
            out += "[...]";
            return;
        }
        const Shape shape = array.shape();
        const auto elements = array.elements();
        // A view is shown flat whatever its shape.
        if (array.is_view() || shape.size() == 1) return bracketed(elements);
        // The product is compared because the rows are cut by position: with fewer elements than
        // the shape says, subspan() would reach past the end. A 2 by 2 array of 1 to 4 shows as
        // [[1, 2], [3, 4]].
        if (shape.size() == 2 && elements.size() == shape[0] * shape[1]) {
            out += '[';
            for (std::size_t row = 0; row < shape[0]; ++row) {
                if (row) out += ", ";
                bracketed(std::span(elements).subspan(row * shape[1], shape[1]));
            }
            out += ']';
            return;
        }
        // What remains has more dimensions, or elements that don't fit its shape. Sizes come
        // first, then the elements in one row: a shape of 2, 1, 1 begins with Array[2, 1, 1][ and
        // goes on with labelled elements.
        out += "Array[";
        list(shape, ", ", [&](std::size_t size) { out += std::to_string(size); });
        out += "][";
        list(elements, ", ", [&](const GameValue& element) { labelled(element); });
        out += ']';
    }

    void object(const Object& object) {
        const Nesting::Level inside(nesting, object);
        if (!inside) {
            out += "{...}";
            return;
        }
        out += '{';
        list(object.entries(), ", ", [&](const Object::Field& field) {
            out += field.first + ": ";
            value(field.second);
        });
        out += '}';
    }

    /// An element of an array with many dimensions says its kind: Integer(5), String("five").
    void labelled(const GameValue& element) {
        const auto name = kind_name(element);
        out += name[0];
        for (const char letter : name.substr(1)) out += small_letter(letter);
        out += element.is_text() ? "(\"" : "(";
        value(element);
        out += element.is_text() ? "\")" : ")";
    }

    std::string& out;
    Nesting nesting;
};

}  // namespace

std::string number_text(double value) {
    std::string out;
    // Finite whole numbers are written as integers, so a range shows 3.0 as 3. Infinity equals its
    // own truncated value, hence the second test before the conversion.
    std::trunc(value) == value&& std::isfinite(value) ? append_integer(out, to_integer(value))
                                                      : append_float(out, value);
    return out;
}

std::string display(double value) {
    std::string out;
    append_float(out, value);
    return out;
}

void display(std::string& out, const GameValue& value) {
    // Plain floats need no Display and no Nesting.
    if (value.is_float()) return append_float(out, value.as_float());
    Display(out).value(value);
}

std::string display(const GameValue& value) {
    // A text is returned as it is, without quotes and without the length limit of lists.
    if (value.is_text()) return value.text();
    std::string out;
    display(out, value);
    return out;
}

}  // namespace vorex
