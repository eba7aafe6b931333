#pragma once

namespace vorex {

struct Point {
    double x = 0, y = 0;
    bool operator==(const Point&) const = default;
};

}  // namespace vorex
