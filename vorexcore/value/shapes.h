// Coordinates, ranges and mutations. Once a value holds one, it never changes.
#pragma once
#include <algorithm>
#include <array>
#include <initializer_list>
#include <span>
#include <vector>

#include "vorexcore/value/point.h"
#include "vorexcore/value/value.h"

namespace vorex {

/// The numbers of a place, x first. Up to four need no memory of their own.
class Components {
public:
    explicit Components(std::size_t count = 0) : count(count), more(count > few.size() ? count : 0) {}
    Components(std::initializer_list<double> from) : Components(std::span(from.begin(), from.size())) {}
    explicit Components(std::span<const double> from) : Components(from.size()) { std::ranges::copy(from, begin()); }

    std::size_t size() const { return count; }
    double* begin() { return more.empty() ? few.data() : more.data(); }
    double* end() { return begin() + count; }
    const double* begin() const { return more.empty() ? few.data() : more.data(); }
    const double* end() const { return begin() + count; }
    double& operator[](std::size_t axis) { return begin()[axis]; }
    double operator[](std::size_t axis) const { return begin()[axis]; }
    /// 0 for an axis that isn't there.
    double at(std::size_t axis) const { return axis < count ? begin()[axis] : 0; }
    bool operator==(const Components& other) const { return std::ranges::equal(*this, other); }

private:
    std::size_t count;
    std::array<double, 4> few{};
    std::vector<double> more;
};

/// As long as the longer one; what is missing in the other counts as 0.
Components operator+(const Components& left, const Components& right);
Components operator-(const Components& left, const Components& right);
/// The distance from the origin.
double length(const Components& place);

struct Coordinate : Counted {
    static constexpr Kind KIND = Kind::COORDINATE;
    explicit Coordinate(Components parts) : parts(std::move(parts)) {}
    const Components parts;
};

struct Range : Counted {
    static constexpr Kind KIND = Kind::RANGE;
    /// Both ends have as many components; makers of ranges check that before.
    Range(Components start, Components end);
    const Components start, end;
};

/// A list of points that a map or a sprite follows.
struct Mutation : Counted {
    static constexpr Kind KIND = Kind::MUTATION;
    explicit Mutation(std::vector<Point> points, std::optional<std::string> name = {}, std::uint8_t flag = 0)
        : points(std::move(points)), name(std::move(name)), flag(flag) {}
    const std::vector<Point> points;
    const std::optional<std::string> name;
    const std::uint8_t flag;
};

inline GameValue coordinate(double x, double y) { return GameValue::make<Coordinate>(Components{x, y}); }
inline GameValue coordinate(Components parts) { return GameValue::make<Coordinate>(std::move(parts)); }

}  // namespace vorex
