#include <cmath>

#include "vorexcore/value/shapes.h"
#include "vorexcore/value/value.h"

namespace vorex {

namespace {

/// Integers wrap around, which only unsigned numbers may do.
std::uint64_t bits(const GameValue& value) { return static_cast<std::uint64_t>(value.as_integer()); }
GameValue wrapped(std::uint64_t result) { return static_cast<std::int64_t>(result); }

bool both_integers(const GameValue& left, const GameValue& right) { return left.is_integer() && right.is_integer(); }

GameValue join(std::string_view left, std::string_view right) {
    if (left.size() + right.size() > MAX_TEXT_BYTES) return GameValue::unset();
    GameValue joined = GameValue::make<Text>(std::string());  // written where it stays: moving a short text copies it
    std::string& text = joined.as<Text>().text;
    text.reserve(left.size() + right.size());
    text.append(left).append(right);
    return joined;
}

GameValue repeat(const std::string& text, const GameValue& times) {
    const auto count = static_cast<std::uint64_t>(std::max<std::int64_t>(to_i64(times), 0));
    if (text.empty() || count == 0) return "";
    if (count > MAX_TEXT_BYTES / text.size()) return GameValue::unset();
    std::string result;
    result.reserve(text.size() * count);
    for (std::uint64_t i = 0; i < count; ++i) result += text;
    return result;
}

template <class Change>
GameValue each_part(const GameValue& of, Change change) {
    Components place = of.as<Coordinate>().parts;
    for (double& part : place) part = change(part);
    return coordinate(std::move(place));
}

}  // namespace

GameValue add_slowly(const GameValue& left, const GameValue& right) {
    if (both_integers(left, right)) return wrapped(bits(left) + bits(right));
    if (left.is_text()) return right.is_text() ? join(left.text(), right.text()) : join(left.text(), display(right));
    if (left.kind() == right.kind() && left.kind() == Kind::MUTATION) {
        const auto &first = left.as<Mutation>(), &second = right.as<Mutation>();
        if (first.points.size() + second.points.size() > MAX_TEXT_BYTES / sizeof(Point)) return GameValue::unset();
        auto points = first.points;
        points.insert(points.end(), second.points.begin(), second.points.end());
        return GameValue::make<Mutation>(std::move(points), first.name, first.flag);
    }
    if (left.kind() == right.kind() && left.kind() == Kind::COORDINATE)
        return coordinate(left.as<Coordinate>().parts + right.as<Coordinate>().parts);
    if (right.is_text()) return join(display(left), right.text());
    return to_f64(left) + to_f64(right);
}

GameValue subtract_slowly(const GameValue& left, const GameValue& right) {
    if (both_integers(left, right)) return wrapped(bits(left) - bits(right));
    if (left.kind() == right.kind() && left.kind() == Kind::COORDINATE)
        return coordinate(left.as<Coordinate>().parts - right.as<Coordinate>().parts);
    return to_f64(left) - to_f64(right);
}

GameValue multiply_slowly(const GameValue& left, const GameValue& right) {
    if (both_integers(left, right)) return wrapped(bits(left) * bits(right));
    if (left.is_number() != right.is_number()) {
        const GameValue &other = left.is_number() ? right : left, &number = left.is_number() ? left : right;
        if (other.kind() == Kind::COORDINATE)
            return each_part(other, [by = number.number()](double part) { return part * by; });
        if (other.is_text()) return repeat(other.text(), number);
    }
    return to_f64(left) * to_f64(right);
}

GameValue divide(const GameValue& left, const GameValue& right) {
    const double by = to_f64(right);
    if (by == 0) return std::numeric_limits<double>::quiet_NaN();
    if (left.kind() == Kind::COORDINATE && right.is_number())
        return each_part(left, [by](double part) { return part / by; });
    return to_f64(left) / by;
}

GameValue remainder(const GameValue& left, const GameValue& right) {
    if (both_integers(left, right) && right.as_integer() != 0)
        return right.as_integer() == -1 ? 0 : left.as_integer() % right.as_integer();  // the processor traps on -2^63
    const double by = to_f64(right);
    return by == 0 ? std::numeric_limits<double>::quiet_NaN() : std::fmod(to_f64(left), by);
}

GameValue negate(const GameValue& value) {
    if (value.is_integer()) return wrapped(0 - bits(value));
    if (value.kind() == Kind::COORDINATE) return each_part(value, std::negate());
    return -to_f64(value);
}

bool append_in_place(GameValue& text, const GameValue& more, std::uint32_t holders) {
    if (!text.is_text() || !text.as<Text>().held_by(holders)) return false;
    Text& grown = text.as<Text>();
    const auto append = [&](std::string_view rest) {
        if (grown.text.size() + rest.size() > MAX_TEXT_BYTES) return false;
        grown.append(rest);
        return true;
    };
    return more.is_text() ? append(more.text()) : append(display(more));
}

}  // namespace vorex
