#include "vorexcore/script/intake.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <utility>

#include "vorexcore/script/session.h"
#include "vorexcore/value/array.h"
#include "vorexcore/value/letters.h"
#include "vorexcore/value/room.h"
#include "vorexcore/value/shapes.h"
#include "vorexerror/ascii.h"
#include "vorexrecord/utf8.h"

namespace vorex::script {
namespace {

using ops::ParamKind;

constexpr std::string_view function_class = "script function";
constexpr std::size_t bytes_an_element = sizeof(GameValue);
constexpr std::size_t most_at_first = 4 << 20;  // elements that room is set aside for before they are there

Expected element_of(const Expected& list) {
    if (list.kind == ParamKind::Vector || list.kind == ParamKind::PointsOrMutation) return {ParamKind::Coordinate};
    return {.parameter = list.parameter};
}

}  // namespace

Expected Expected::field(std::string_view key) const {
    if (parameter)
        for (const ops::OpParam& field : ops::fields_of(*parameter))
            if (same_letters(field.name, key)) return {field.kind, plain, &field};
    return {};
}

// ---- single values ----

GameValue Intake::number(double value) {
    if (std::isfinite(value)) return value;
    const std::string_view name = std::isnan(value) ? "NaN" : value < 0 ? "-inf" : "inf";
    return refuse(Refusal::value, fmt::format("Vorex numbers must be finite, and this one is {}", name));
}

GameValue Intake::whole_or_float(double value) {
    if (value >= -0x1p63 && value < 0x1p63) {
        const auto whole = static_cast<std::int64_t>(value);
        if (static_cast<double>(whole) == value) return whole;
    }
    return number(value);
}

GameValue Intake::text(std::string_view bytes, Expected expected) {
    // A list may hold one long text a million times, and each would be copied.
    if (!count(bytes.size() > MAX_TEXT_BYTES ? MAX_ARRAY_ELEMENTS + 1 : bytes.size() / bytes_an_element))
        return GameValue::unset();
    return expected.form == Expected::bytes || record::is_utf8(bytes) ? GameValue(bytes) : valid_utf8(bytes);
}

GameValue Intake::function(const std::string& name, Expected expected) {
    if (expected.form != Expected::per_sprite) return name;
    return make_object({{"NAME", name}}, std::string(function_class));
}

std::optional<std::string> step_function(const GameValue& value) {
    const auto* marker = value.get_if<Object>();
    if (!marker || marker->class_name != function_class) return {};
    return display(marker->get("NAME"));
}

GameValue Intake::range(const GameValue& start, const GameValue& end) {
    if (start.is_number() && end.is_number())
        return GameValue::make<Range>(Components{start.number()}, Components{end.number()});
    const auto *from = start.get_if<Coordinate>(), *to = end.get_if<Coordinate>();
    if (from && to && from->parts.size() == to->parts.size() && from->parts.size() > 0)
        return GameValue::make<Range>(from->parts, to->parts);
    return refuse(Refusal::type, "a range is two numbers, or two coordinates of the same size");
}

// ---- refusals ----

GameValue Intake::refuse(Refusal::Kind kind, std::string text) {
    if (!has_failed) refusal = {kind, std::move(text)};
    return give_up();
}

GameValue Intake::refuse_kind(std::string_view name_of_type) {
    return refuse(Refusal::type, fmt::format("a {} cannot be passed to Vorex", name_of_type));
}

GameValue Intake::give_up() {
    has_failed = true;
    return GameValue::unset();
}

bool Intake::count(std::size_t elements) {
    if (elements > MAX_ARRAY_ELEMENTS - counted)
        refuse(Refusal::value, "a value for Vorex is too large");
    else
        counted += elements;
    return !has_failed;
}

void Intake::enter() {
    if (++depth > deepest_value) refuse(Refusal::value, "a value for Vorex is nested too deeply, or holds itself");
    // An array or an object takes the room of many numbers.
    constexpr std::size_t own_size = 8;
    if (depth > 1) count(own_size);
}

// ---- lists ----

Intake::List::List(Intake& intake, Expected expected, std::size_t length)
    : element(element_of(expected)), intake(intake), expected(expected), length(length) {
    intake.enter();
    intake.last_list = nullptr;
    if (intake.count(length)) elements = with_room_for(std::min(length, most_at_first));
}

void Intake::List::add(GameValue value) {
    const void* const last_list = std::exchange(intake.last_list, nullptr);
    if (!value.is_set()) intake.refuse(Refusal::type, "a list for Vorex has no gaps");
    const Array* const list = last_list ? value.get_if<Array>() : nullptr;
    if (list && list == last_list) {
        has_lists = true;
        if (intake.last_is_even && join(*list)) return;
    }
    if (rows) part();
    elements.push_back(std::move(value));
}

/// Takes over what a list holds, if it is the first element or of the same shape as all before.
bool Intake::List::join(const Array& list) {
    if (!elements.empty() || expected.form == Expected::separate) return false;
    Shape shape = list.shape();
    if (rows == 0) {
        joined = with_room_for(std::min(length * list.size(), most_at_first));
        row_shape = std::move(shape);
    } else if (shape != row_shape) {
        return false;
    }
    std::ranges::move(list.elements(), std::back_inserter(joined));
    ++rows;
    return true;
}

/// Makes lists again of those that were joined.
void Intake::List::part() {
    const std::size_t size = joined.size() / rows;
    for (auto first = std::make_move_iterator(joined.begin()); rows > 0; --rows, first += size)
        elements.push_back(make_array({first, first + size}, row_shape, row_shape.size() > 1));
    joined = {};
}

GameValue Intake::List::as_point_or_vector() const {
    const bool wants_point = expected.kind == ParamKind::Coordinate || expected.kind == ParamKind::NumberOrCoordinate;
    if (wants_point && elements.size() >= 2 && std::ranges::all_of(elements, &GameValue::is_number)) {
        Components place(elements.size());
        std::ranges::transform(elements, place.begin(), &GameValue::number);
        return coordinate(std::move(place));
    }
    if (expected.kind == ParamKind::Vector && elements.size() == 2) {
        const auto *from = elements[0].get_if<Coordinate>(), *to = elements[1].get_if<Coordinate>();
        if (from && to && from->parts.size() == to->parts.size()) return GameValue::make<Range>(from->parts, to->parts);
    }
    return GameValue::unset();
}

GameValue Intake::List::whole() {
    if (rows == 0) return make_list(std::move(elements));
    row_shape.insert(row_shape.begin(), rows);
    return make_array(std::move(joined), std::move(row_shape), true);
}

GameValue Intake::List::finish() {
    if (intake.has_failed) return GameValue::unset();
    if (intake.dialect.lists_for_points)
        if (GameValue point = as_point_or_vector(); point.is_set()) return point;
    intake.last_is_even = rows > 0 || (!has_lists && !elements.empty());
    GameValue made = whole();
    intake.last_list = made.get_if<Array>();
    return made;
}

// ---- records ----

Intake::Record::Record(Intake& intake) : intake(intake) { intake.enter(); }

void Intake::Record::add(std::string_view key, GameValue value) {
    constexpr std::size_t field_size = 4;
    intake.last_list = nullptr;
    if (intake.count(field_size + key.size() / bytes_an_element) && value.is_set())
        record.as<Object>().set(record::is_utf8(key) ? key : valid_utf8(key), std::move(value));
}

GameValue Intake::Record::finish() { return intake.has_failed ? GameValue::unset() : record; }

}  // namespace vorex::script
