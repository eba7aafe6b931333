#include "vorexcore/value/views.h"

#include <charconv>

#include "vorexcore/value/array.h"
#include "vorexcore/value/nesting.h"
#include "vorexcore/value/object.h"
#include "vorexcore/value/shapes.h"

namespace vorex {

namespace {

template <class Items, class Write>
std::string joined(const Items& items, Write write) {
    std::string out;
    for (const auto& item : items) {
        if (&item != &*std::begin(items)) out += ", ";
        out += write(item);
    }
    return out;
}

/// Always with a fraction or an exponent, so that it can't be taken for an INTEGER.
std::string exact_text(double value) {
    const double magnitude = std::abs(value);
    if (!std::isfinite(value) || value == 0 || (magnitude >= 1e-4 && magnitude < 1e16)) {
        std::string text = value == 0 && std::signbit(value) ? "-0" : display(value);
        return std::isfinite(value) && text.find('.') == text.npos ? text + ".0" : text;
    }
    char digits[32];
    const auto end = std::to_chars(digits, std::end(digits), value, std::chars_format::scientific).ptr;
    std::string text(digits, end);  // 1.5e-07, 1e+16
    const auto exponent = text.find('e');
    const int number = std::atoi(text.c_str() + exponent + 1);
    return text.substr(0, exponent + 1) + std::to_string(number);
}

std::string exact_list(const Components& place) { return '[' + joined(place, exact_text) + ']'; }

/// Unlike display(), keeps the sign of a negative zero.
std::string plain_text(double value) { return value == 0 && std::signbit(value) ? "-0" : display(value); }

class ArrayText {
public:
    std::string text(const GameValue& value) {
        if (value.is_text()) return '"' + value.text() + '"';
        if (const auto* range = value.get_if<Range>())
            return '(' + exact_list(range->start) + ") - (" + exact_list(range->end) + ')';
        if (const auto* mutation = value.get_if<Mutation>())
            return "Mutation[" +
                   joined(mutation->points,
                          [](const Point& point) {
                              return '(' + plain_text(point.x) + ", " + plain_text(point.y) + ')';
                          }) +
                   ']';
        if (const auto* array = value.get_if<Array>()) return whole(*array);
        return display(value);
    }

private:
    static constexpr std::size_t MOST = 100;          // elements of one array
    static constexpr std::size_t MOST_IN_ALL = 2000;  // of arrays inside arrays, too

    std::string whole(const Array& array) {
        const Nesting::Level inside(nesting, array);
        if (!inside) return "[...]";
        const Shape shape = array.shape();
        const auto elements = array.elements();
        if (elements.empty() || shape.empty()) return "[]";
        std::size_t shown = 0;
        const std::string text = level(shape, elements, shown);
        if (shown >= elements.size()) return text;
        return text + " … (" + std::to_string(elements.size()) + " elements, shape [" +
               joined(shape, [](std::size_t size) { return std::to_string(size); }) + "])";
    }

    std::string level(std::span<const std::size_t> shape, std::span<const GameValue> elements, std::size_t& shown) {
        std::string out = "[";
        const std::size_t each = elements.size() / std::max<std::size_t>(shape[0], 1);
        for (std::size_t i = 0; i < shape[0]; ++i) {
            if (i) out += ", ";
            if (shown >= MOST || in_all >= MOST_IN_ALL) {
                out += "…";
                break;
            }
            if (shape.size() > 1) {
                out += level(shape.subspan(1), elements.subspan(i * each, each), shown);
            } else {
                ++shown, ++in_all;
                out += text(elements[i]);
            }
        }
        return out + ']';
    }

    Nesting nesting;
    std::size_t in_all = 0;
};

}  // namespace

std::string value_display_text(const GameValue& value) { return ArrayText().text(value); }

}  // namespace vorex
