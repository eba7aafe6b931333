#include <cmath>

#include "vorexcore/builtins/families.h"
#include "vorexcore/exec/context.h"
#include "vorexcore/exec/random.h"
#include "vorexcore/exec/reports.h"
#include "vorexcore/value/array.h"
#include "vorexcore/value/shapes.h"

namespace vorex {

namespace {

template <double (*function)(double)>
GameValue of(const BuiltinCall& call) {
    return function(call.number(0));
}
template <double (*function)(double, double)>
GameValue of(const BuiltinCall& call) {
    return function(call.number(0), call.number(1));
}
template <double (*function)(double)>
GameValue whole(const BuiltinCall& call) {
    return call[0].is_integer() ? call[0] : to_integer(function(call.number(0)));
}

// What lies this far beyond the numbers that have a root, a sine or a cosine was carried there by rounding, as a
// product of two equal directions is now and then.
constexpr double rounding = 1e-9;

double sine_or_cosine(double number) {
    return std::abs(number) <= 1 + rounding ? std::clamp(number, -1.0, 1.0) : number;
}
double arc_sine(double number) { return std::asin(sine_or_cosine(number)); }
double arc_cosine(double number) { return std::acos(sine_or_cosine(number)); }

GameValue absolute(const BuiltinCall& call) {
    if (!call[0].is_integer()) return std::abs(call.number(0));
    return call.integer(0) < 0 ? negate(call[0]) : call[0];
}

GameValue sign(const BuiltinCall& call) {
    const double number = call.number(0);
    return (number > 0) - (number < 0);
}

GameValue fixed(const BuiltinCall& call) {
    const double shift = std::pow(10, std::clamp<std::int64_t>(call.integer(1), 0, 15));
    const double number = call.number(0), moved = number * shift;
    return std::isinf(moved) && std::isfinite(number) ? number : std::round(moved) / shift;
}

GameValue square_root(const BuiltinCall& call) {
    const double number = call.number(0);
    if (number < 0 && number >= -rounding) return 0.0;
    if (number < 0)
        return call.refuse("cannot take the square root of a negative number (" + display(number) + ')',
                           "SQR requires a non-negative argument. Use ABS(n) first if you want the magnitude.", 0.0);
    return std::sqrt(number);
}

GameValue modulo(const BuiltinCall& call) {
    if (call.number(1) != 0) return remainder(call[0], call[1]);
    call.context.report(Report::division_by_zero);
    return 0;
}

GameValue magnitude(const BuiltinCall& call) {
    if (call[0].kind() == Kind::RANGE)
        return call.refuse("a range has no length", "DISTANCE(a, b) is how far apart two points are.");
    return std::abs(call.number(0));
}

GameValue clamp(const BuiltinCall& call) {
    const double least = call.number(1), most = call.number(2);
    if (!(least <= most))
        return call.refuse("the minimum (" + display(least) + ") is above the maximum (" + display(most) + ')',
                           "Write the smaller limit first: CLAMP(value, min, max).", 0.0);
    return std::clamp(call.number(0), least, most);
}

GameValue lerp(const BuiltinCall& call) {
    const double by = call.number(2);
    const auto *from = call[0].get_if<Coordinate>(), *to = call[1].get_if<Coordinate>();
    if (!from || !to) return call.number(0) + by * (call.number(1) - call.number(0));
    Components way = to->parts - from->parts;
    for (double& part : way) part *= by;
    return coordinate(from->parts + way);
}

GameValue highest_index(const BuiltinCall& call) {
    const auto* array = call[0].get_if<Array>();
    const Shape shape = array ? array->shape() : Shape();
    return shape.empty() ? -1 : static_cast<std::int64_t>(shape[0]) - 1;
}

template <GameValue (Array::*end)()>
GameValue take(const BuiltinCall& call) {
    auto* list = call[0].get_if<Array>();
    if (!list) return 0;
    if (const std::size_t dimensions = list->rank(); dimensions > 1)
        return call.refuse("array is " + std::to_string(dimensions) + "-dimensional; " +
                               std::string(call.builtin.name) + " only works on 1-dimensional arrays (lists)",
                           "PUSH/POP/QUEUE/DEQUEUE treat a 1D array as a stack or queue. Multi-dimensional arrays have "
                           "a fixed shape — resize them with REDIM instead.");
    GameValue taken = (list->*end)();
    return taken.is_set() ? taken : 0;
}

constexpr Builtin rows[] = {
    {"ABS", "n", absolute, "A number without its sign.", "Math"},
    {"SGN", "n", sign, "The sign of a number: -1, 0 or 1.", "Math"},
    {"INT", "n", whole<std::floor>, "The whole number at or below a number.", "Math"},
    {"FIX", "n", whole<std::trunc>, "A number without its fraction.", "Math"},
    {"FLOOR", "n", whole<std::floor>, "The whole number at or below a number.", "Math"},
    {"CEIL", "n", whole<std::ceil>, "The whole number at or above a number.", "Math"},
    {"ROUND", "n", whole<std::round>, "The nearest whole number, halves away from zero.", "Math"},
    {"FIXED", "value, places", fixed, "A number rounded to so many decimals, halves away from zero.", "Math"},
    {"SQR", "n", square_root, "The square root of a number.", "Math"},
    {"SIN", "n", of<std::sin>, "The sine of an angle in radians.", "Math"},
    {"COS", "n", of<std::cos>, "The cosine of an angle in radians.", "Math"},
    {"TAN", "n", of<std::tan>, "The tangent of an angle in radians.", "Math"},
    {"ATN", "n", of<std::atan>, "The angle, in radians, whose tangent this is.", "Math"},
    {"ATN2", "y, x", of<std::atan2>, "The angle, in radians, at which the point (x, y) lies.", "Math"},
    {"ASIN", "n", of<arc_sine>, "The angle, in radians, whose sine this is.", "Math"},
    {"ACOS", "n", of<arc_cosine>, "The angle, in radians, whose cosine this is.", "Math"},
    {"EXP", "n", of<std::exp>, "e raised to a power.", "Math"},
    {"LOG", "n", of<std::log>, "The natural logarithm of a number.", "Math"},
    {"LOG10", "n", of<std::log10>, "The logarithm of a number to base 10.", "Math"},
    {"POW", "base, exp", of<std::pow>, "A number raised to a power.", "Math"},
    {"MIN", "a, b", [](const BuiltinCall& call) -> GameValue { return call[call.number(0) < call.number(1) ? 0 : 1]; },
     "The smaller of two values, as it was given; the second when they are equal.", "Math"},
    {"MAX", "a, b", [](const BuiltinCall& call) -> GameValue { return call[call.number(0) > call.number(1) ? 0 : 1]; },
     "The larger of two values, as it was given; the second when they are equal.", "Math"},
    {"MOD", "a, b", modulo, "What is left when one number is divided by another, with the sign of the first.", "Math",
     Builtin::NOT_IN_BASIC2},
    {"MAG", "value", magnitude, "How long a coordinate is, or a number without its sign.", "Math"},
    {"CLAMP", "value, min, max", clamp, "A number kept between `min` and `max`.", "Math"},
    {"LERP", "a, b, t", lerp,
     "The value that lies `t` of the way from one to another; two coordinates give a coordinate.", "Math"},
    {"RANDOMIZE", "", [](const BuiltinCall&) -> GameValue { return 0; },
     "Always 0; the RANDOMIZE statement is what seeds the random numbers.", "Math",
     Builtin::NOT_IN_SCRIPTS | Builtin::NOT_IN_BASIC2},
    {"RND", "", [](const BuiltinCall& call) -> GameValue { return call.context.program.random->next(); },
     "A random number from 0 up to, but not including, 1.", "Math", Builtin::NOT_IN_SCRIPTS | Builtin::NOT_IN_BASIC2},
    {"LBOUND", "arr", [](const BuiltinCall&) -> GameValue { return 0; },
     "The lowest index of an array, which is always 0.", "Math"},
    {"UBOUND", "arr", highest_index, "The highest index of the first dimension of an array, or -1 for anything else.",
     "Math"},
    {"POP", "arr", take<&Array::pop>, "The last element of a list, which it takes off the list; 0 when there is none.",
     "Functions", Builtin::NOT_IN_BASIC2},
    {"DEQUEUE", "arr", take<&Array::shift>,
     "The first element of a list, which it takes off the list; 0 when there is none.", "Functions",
     Builtin::NOT_IN_BASIC2},
};

}  // namespace

const std::span<const Builtin> math_builtins = rows;

}  // namespace vorex
