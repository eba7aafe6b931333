#include "vorexcore/value/value.h"

#include <algorithm>
#include <charconv>

#include "vorexcore/value/array.h"
#include "vorexcore/value/letters.h"
#include "vorexcore/value/object.h"
#include "vorexcore/value/promise.h"
#include "vorexcore/value/shapes.h"

namespace vorex {

GameValue::GameValue(std::string text) : GameValue(Kind::STRING, new Text(std::move(text))) {}
GameValue::GameValue(std::string_view text) : GameValue(std::string(text)) {}

std::size_t Text::characters() const {
    std::size_t count = counted.load(std::memory_order_relaxed);
    if (count == not_counted) counted.store(count = count_characters(text), std::memory_order_relaxed);
    return count;
}

void Text::append(std::string_view more) {
    const std::size_t count = counted.load(std::memory_order_relaxed);
    if (count != not_counted) counted.store(count + count_characters(more), std::memory_order_relaxed);
    text += more;  // last, since it may be added to itself
}

std::string_view kind_name(Kind kind) {
    constexpr std::string_view names[] = {"UNSET", "INTEGER",  "FLOAT",      "STRING", "RANGE",
                                          "ARRAY", "MUTATION", "COORDINATE", "OBJECT", "PROMISE"};
    return names[static_cast<std::size_t>(kind)];
}

namespace {

/// What a container, a list of points or a place counts as.
std::size_t size_of(const GameValue& value) {
    switch (value.kind()) {
        case Kind::ARRAY: return value.as<Array>().size();
        case Kind::OBJECT: return value.as<Object>().size();
        case Kind::MUTATION: return value.as<Mutation>().points.size();
        case Kind::COORDINATE: return value.as<Coordinate>().parts.size();
        default: return 0;
    }
}

/// A leading + is welcome, but "+-1" is no number.
bool drop_plus(std::string_view& text) {
    if (!text.starts_with('+')) return true;
    text.remove_prefix(1);
    return !text.starts_with('-');
}

}  // namespace

std::int64_t to_integer(double value) {
    if (std::isnan(value)) return 0;
    if (value >= 0x1p63) return std::numeric_limits<std::int64_t>::max();
    if (value <= -0x1p63) return std::numeric_limits<std::int64_t>::min();
    return static_cast<std::int64_t>(value);
}

std::int64_t to_i64_slowly(const GameValue& value) {
    switch (value.kind()) {
        case Kind::STRING: return parse_integer(value.text()).value_or(0);
        case Kind::INTEGER: return value.as_integer();
        case Kind::FLOAT: return to_integer(value.as_float());
        default: return static_cast<std::int64_t>(size_of(value));
    }
}

double nearest_finite(double number) {
    constexpr double most = std::numeric_limits<double>::max();
    return std::isnan(number) ? 0 : std::clamp(number, -most, most);
}

double to_f64_slowly(const GameValue& value) {
    switch (value.kind()) {
        case Kind::STRING: return nearest_finite(parse_float(value.text()).value_or(0));
        case Kind::INTEGER: return static_cast<double>(value.as_integer());
        case Kind::COORDINATE: return length(value.as<Coordinate>().parts);
        default: return static_cast<double>(size_of(value));
    }
}

bool truthy_slowly(const GameValue& value) {
    switch (value.kind()) {
        case Kind::STRING: return !value.text().empty();
        case Kind::RANGE:
        case Kind::PROMISE: return true;
        default: return size_of(value) != 0;
    }
}

std::optional<std::int64_t> parse_integer(std::string_view text) {
    std::int64_t number = 0;
    if (!drop_plus(text)) return {};
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
    if (error != std::errc() || end != text.data() + text.size()) return {};
    return number;
}

std::optional<double> parse_float(std::string_view text) {
    double number = 0;
    if (!drop_plus(text)) return {};
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
    if (end != text.data() + text.size() || error == std::errc::invalid_argument) return {};
    if (text.ends_with(')')) return {};  // the C library's nan(...)
    if (error == std::errc()) return number;

    // Out of range, on one side or the other: the place of the first digit that isn't 0 tells which.
    const bool negative = text.starts_with('-');
    const auto mantissa = text.substr(negative, text.find_first_of("eE") - negative);
    long long exponent = 0;
    if (const auto e = text.find_first_of("eE"); e != text.npos) {
        auto digits = text.substr(e + 1);
        drop_plus(digits);
        if (std::from_chars(digits.data(), digits.data() + digits.size(), exponent).ec != std::errc())
            exponent = digits.starts_with('-') ? -1'000'000'000'000 : 1'000'000'000'000;
    }
    const auto first = static_cast<long long>(mantissa.find_first_not_of("0."));
    const auto point = static_cast<long long>(std::min(mantissa.find('.'), mantissa.size()));
    const double magnitude = point - first + exponent > 0 ? std::numeric_limits<double>::infinity() : 0.0;
    return negative ? -magnitude : magnitude;
}

std::optional<GameValue> parse_number_text(std::string_view text) {
    if (const auto integer = parse_integer(text)) return *integer;
    if (const auto number = parse_float(text); number && std::isfinite(*number)) return *number;
    return {};
}

namespace {

/// Nothing if the value is finite.
std::optional<double> non_finite_part(const GameValue& value) {
    const auto among = [](const Components& place) -> std::optional<double> {
        const auto found = std::ranges::find_if_not(place, [](double part) { return std::isfinite(part); });
        return found == place.end() ? std::nullopt : std::optional(*found);
    };
    switch (value.kind()) {
        case Kind::FLOAT: return std::isfinite(value.as_float()) ? std::nullopt : std::optional(value.as_float());
        case Kind::COORDINATE: return among(value.as<Coordinate>().parts);
        case Kind::RANGE: {
            const auto start = among(value.as<Range>().start);
            return start ? start : among(value.as<Range>().end);
        }
        default: return {};
    }
}

}  // namespace

bool has_non_finite(const GameValue& value) { return non_finite_part(value).has_value(); }

std::string_view non_finite_name(const GameValue& value) {
    const double part = non_finite_part(value).value_or(0);
    return std::isnan(part) ? "not a number (NaN)" : part > 0 ? "infinite" : "negative infinity";
}

// ---- the smaller payloads ----

namespace {

template <class Operation>
Components combine(const Components& left, const Components& right, Operation operation) {
    Components result(std::max(left.size(), right.size()));
    for (std::size_t axis = 0; axis < result.size(); ++axis) result[axis] = operation(left.at(axis), right.at(axis));
    return result;
}

}  // namespace

Components operator+(const Components& left, const Components& right) { return combine(left, right, std::plus()); }
Components operator-(const Components& left, const Components& right) { return combine(left, right, std::minus()); }

double length(const Components& place) {
    double squares = 0;
    for (const double part : place) squares += part * part;
    return std::sqrt(squares);
}

Range::Range(Components from, Components to) : start(std::move(from)), end(std::move(to)) {
    if (start.size() != end.size()) throw std::logic_error("the ends of a range differ in their dimensions");
}

Promise::State Promise::state() const {
    std::lock_guard hold(lock);
    return reached;
}

GameValue Promise::result() const {
    std::lock_guard hold(lock);
    return outcome;
}

void Promise::settle(State to, GameValue with) {
    std::lock_guard hold(lock);
    if (reached != State::pending) return;
    reached = to;
    outcome.swap(with);
}

}  // namespace vorex
