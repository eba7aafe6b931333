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
                          [](const Mutation::Point& point) {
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

/// Calls `part` with the label and the value of each part until it returns false.
template <class Part>
void each_part(const GameValue& value, Part part) {
    if (const auto* array = value.get_if<Array>()) {
        const Shape shape = array->shape();
        std::vector<std::size_t> index(shape.size());
        for (const GameValue& element : array->elements()) {
            if (!part('(' + joined(index, [](std::size_t at) { return std::to_string(at); }) + ')', element)) return;
            for (std::size_t at = shape.size(); at-- > 0 && ++index[at] == shape[at];) index[at] = 0;
        }
    } else if (const auto* mutation = value.get_if<Mutation>()) {
        for (std::size_t i = 0; i < mutation->points.size(); ++i)
            if (!part('(' + std::to_string(i) + ')', coordinate(mutation->points[i].x, mutation->points[i].y))) return;
    } else if (const auto* coordinate = value.get_if<Coordinate>(); coordinate && coordinate->place.size() > 1) {
        for (std::size_t i = 0; i < coordinate->place.size(); ++i)
            if (!part(i < 4 ? std::string(1, "XYZW"[i]) : '[' + std::to_string(i) + ']', coordinate->place[i])) return;
    } else if (const auto* object = value.get_if<Object>()) {
        auto fields = object->entries();
        std::ranges::sort(fields, {}, &Object::Field::first);
        for (const auto& [name, field] : fields)
            if (!part('.' + name, field)) return;
    }
}

}  // namespace

std::string value_display_text(const GameValue& value) { return ArrayText().text(value); }

std::vector<VariableView> value_children(const GameValue& value, int depth, int& budget) {
    std::vector<VariableView> views;
    if (depth == 0) return views;
    each_part(value, [&](std::string label, const GameValue& part) {
        if (budget == 0) return false;
        --budget;
        VariableView view{std::move(label), value_display_text(part), kind_name(part), {}, {}};
        view.children = value_children(part, depth - 1, budget);
        views.push_back(std::move(view));
        return true;
    });
    return views;
}

VariableView debug_variable_view(std::string name, const GameValue& value, std::string scope) {
    int budget = 200;
    return {std::move(name), value_display_text(value), kind_name(value), std::move(scope),
            value_children(value, 3, budget)};
}

}  // namespace vorex
