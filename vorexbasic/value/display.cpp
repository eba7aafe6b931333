// How values look: as a text, and as the named parts that a debugger shows.
#include <algorithm>
#include <charconv>
#include <cmath>

#include "vorexbasic/value/cells.h"
#include "vorexbasic/value/containers.h"
#include "vorexbasic/value/stopping.h"

namespace vorex::basic2 {
namespace {

// Bounds the recursion of `write` through `write_container`, so that deep nesting can't exhaust
// the stack.
constexpr std::size_t deepest_display = 100;

// The longest number, -9223372036854775808, takes exactly these 20 characters, so the conversion
// can't run out of room. Nothing needs a terminating zero.
void append_integer(std::string& out, std::int64_t number) {
    char digits[20];
    out.append(digits, std::to_chars(digits, std::end(digits), number).ptr);
}

// The shortest digits that read back the same: 1.0, 0.0001, 1e16, 2.5e-7.
void append_real(std::string& out, double number) {
    // These must leave early: they have no digits or exponent for the code below to rearrange.
    if (!std::isfinite(number)) {
        out += std::isnan(number) ? "NaN" : number < 0 ? "-inf" : "inf";
        return;
    }
    // Zero is named apart because it lies below 1e-4 and would otherwise get an exponent.
    const bool plain = number == 0 || (std::abs(number) >= 1e-4 && std::abs(number) < 1e16);
    char digits[32];
    const auto format = plain ? std::chars_format::fixed : std::chars_format::scientific;
    const std::string_view text(digits, std::to_chars(digits, std::end(digits), number, format).ptr);
    if (plain) {
        // A whole number comes without a point: 5 becomes "5.0", so that it can't be mistaken for
        // an integer.
        out.append(text).append(text.find('.') == text.npos ? ".0" : "");
    } else {
        // `to_chars` writes a sign and at least two digits after the "e". A minus is kept and a
        // plus dropped, then leading zeros are skipped: "2.5e-07" becomes "2.5e-7", and "1e+16"
        // becomes "1e16". The exponent is never 0 here, so a digit always remains.
        const std::size_t sign = text.find('e') + 1;
        out.append(text.substr(0, text[sign] == '-' ? sign + 1 : sign));
        out.append(text.substr(text.find_first_not_of('0', sign + 1)));
    }
}

// Appends one value to a text that the caller owns, calling `write` again for whatever lies inside
// the value. `open` is the path of containers from the outermost to the current one. It serves a
// single top-level value, so an exception halfway needn't restore it.
class Display {
public:
    explicit Display(std::string& out) : out(out) {}

    void write(const Value& value) {
        switch (value.kind) {
            case Kind::null:
            case Kind::absent: return put("NULL");
            case Kind::integer: return append_integer(out, value.integer());
            case Kind::real: return append_real(out, value.real());
            case Kind::text: return put(text_of(value));
            // The bare ends turn into integer or real values, so ranges look like their numbers
            // do: "1 ... 5" or "1.0 ... 5.0".
            case Kind::range: return write_ends(value.first.integer, " ... ", value.second.integer);
            case Kind::real_range: return write_ends(value.first.real, " ... ", value.second.real);
            case Kind::vector: return write_ends(parts_of(value)[0], " -> ", parts_of(value)[1]);
            case Kind::pair:
            case Kind::real_pair:
            case Kind::coordinate: return write_list("(", coordinate_components(value), ")");
            case Kind::array:
            case Kind::map:
            case Kind::object: return write_container(value);
            case Kind::future: return put("<future>");
            case Kind::iterator: return put("<iterator>");
            case Kind::error: return put("<error " + error_of(value).code + ">");
            default: return put("<function>");
        }
    }

private:
    // Both checks come before the append, so a stop or a text that is too long ends the work
    // early, even inside a huge container. The size is that of the whole text, including what the
    // caller had in it before.
    void put(std::string_view text) {
        halt_if_stopped();
        check_text_size(out.size() + text.size());
        out += text;
    }

    void write_ends(const Value& start, std::string_view between, const Value& end) {
        write(start);
        put(between);
        write(end);
    }

    void write_list(std::string_view opening, std::span<const Value> items, std::string_view closing) {
        put(opening);
        for (const Value& item : items) {
            if (&item != items.data()) put(", ");
            write(item);
        }
        put(closing);
    }

    void write_fields(const Value& value) {
        put("{");
        // Empty for the first field and ", " from then on, because `exchange` returns the old
        // separator while it stores the new one.
        std::string_view between;
        for (const auto& [name, field] : value_to_view(value)) {
            put(std::exchange(between, ", "));
            put(name);
            put(": ");
            write(field);
        }
        put("}");
    }

    void write_container(const Value& value) {
        // The name comes before the check below, so an object of type P that is cut short still
        // shows as "P {...}".
        if (value.is(Kind::object)) put(object_of(value).type->name + " ");
        // Only containers on the current path count, not those already finished: an array that
        // holds the same inner array twice shows it in full both times, while one that holds
        // itself shows "[[...]]".
        if (open.size() == deepest_display || std::ranges::count(open, value.first.cell))
            return put(value.is(Kind::array) ? "[...]" : "{...}");
        open.push_back(value.first.cell);
        if (value.is(Kind::array)) {
            write_list("[", array_of(value).values(), "]");
        } else {
            write_fields(value);
        }
        open.pop_back();
    }

    std::string& out;
    std::vector<const Cell*> open;
};

}  // namespace

// A fresh `Display` starts with an empty path, whatever the text already holds.
void append_display(std::string& text, const Value& value) { Display(text).write(value); }

std::string value_to_text(const Value& value) {
    std::string text;
    append_display(text, value);
    return text;
}

// The children are copies that hold their cells, so they stay valid if the value changes
// afterwards. Kinds without a case here, such as numbers and texts, give an empty list.
std::vector<std::pair<std::string, Value>> value_to_view(const Value& value) {
    std::vector<std::pair<std::string, Value>> children;
    // The number of children so far serves as the place of the next item, which is right only
    // because the list is empty when this runs.
    const auto add_items = [&](auto name_of) {
        for (const Value& item : value.cell<Container>().values())
            children.emplace_back(name_of(children.size()), item);
    };
    switch (value.kind) {
        case Kind::pair:
        case Kind::real_pair:
        case Kind::coordinate:
            // There are four letters, so a coordinate of five components gives only x, y, z and w.
            for (std::size_t place = 0; place < std::min<std::size_t>(coordinate_size(value), 4); ++place)
                children.emplace_back(std::string(1, "xyzw"[place]), coordinate_component(value, place));
            break;
        case Kind::vector: children = {{"start", parts_of(value)[0]}, {"stop", parts_of(value)[1]}}; break;
        case Kind::array: add_items([](std::size_t place) { return "(" + std::to_string(place) + ")"; }); break;
        case Kind::object: add_items([&](std::size_t place) { return object_of(value).type->fields[place]; }); break;
        case Kind::future: add_items([](std::size_t) { return "result"; }); break;
        case Kind::closure: add_items([](std::size_t place) { return "captured " + std::to_string(place); }); break;
        case Kind::bound_method: add_items([](std::size_t) { return "self"; }); break;
        case Kind::map:
            for (const auto* entry : map_of(value).sorted()) children.emplace_back(text_of(entry->key), entry->value);
            break;
        case Kind::error: {
            const VorexError& error = error_of(value);
            children = {{"code", new_text(error.code)}, {"file", new_text(error.file)}, {"line", error.line}};
            // These follow the three fixed parts in a list, not a map, so a parameter that is
            // itself called "code" appears beside the error's code and doesn't replace it.
            for (const ErrorValue& param : error.params) children.emplace_back(param.name, new_text(param.text));
            break;
        }
        default: break;
    }
    return children;
}

}  // namespace vorex::basic2
