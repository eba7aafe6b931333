// Grids that a game walks through: arrays of two dimensions, indexed by x, then y; 0 is open.
#pragma once
#include <cstdint>
#include <optional>
#include <vector>

#include "vorexcore/value/array.h"
#include "vorexcore/value/shapes.h"

namespace vorex {

struct Cell {
    std::int32_t x = 0, y = 0;
    bool operator==(const Cell&) const = default;
};

/// Such an array, read as whole numbers where it lies. It must outlive this.
class Grid {
public:
    /// Nothing if the value is no array of two dimensions.
    static std::optional<Grid> of(const GameValue& value);

    bool contains(Cell cell) const {
        return cell.x >= 0 && cell.y >= 0 && std::size_t(cell.x) < width && std::size_t(cell.y) < height;
    }
    std::size_t place(Cell cell) const { return std::size_t(cell.x) * height + std::size_t(cell.y); }
    std::int32_t operator[](Cell cell) const;
    bool open(Cell cell) const { return contains(cell) && (*this)[cell] == 0; }

    const Array& array;
    const std::size_t width, height;
};

/// Without its fraction, within 32 bits, and 0 for what is no number.
std::int32_t to_cell_number(double value);
/// The cell that a place is nearest to.
inline Cell cell_of(const Components& place) {
    return {to_cell_number(std::round(place.at(0))), to_cell_number(std::round(place.at(1)))};
}

/// The cheapest way from one cell to another, both included; a step costs 10, a diagonal one 14. Empty without one.
std::vector<Cell> find_path(const Grid& grid, Cell start, Cell end);

}  // namespace vorex
