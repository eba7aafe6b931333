#include "vorexcore/script/grids.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <cmath>

#include "vorexchannel/wait.h"
#include "vorexcore/script/caller.h"
#include "vorexcore/value/array.h"

namespace vorex::script {

Answer make_grid(Caller& caller, std::int64_t width, std::int64_t height, const GameValue& fill) {
    if (width < 1 || height < 1) return Refusal{Refusal::value, "a grid is at least 1 x 1"};
    const std::vector<std::size_t> shape{static_cast<std::size_t>(width), static_cast<std::size_t>(height)};
    const auto cells = element_count(shape);
    if (!cells) return Refusal{Refusal::value, fmt::format("a grid has at most {} cells", MAX_ARRAY_ELEMENTS)};
    if (!caller.has_room_for(*cells * sizeof(GameValue))) return Refusal{Refusal::value, "not enough memory"};

    // Scripts only ever get copies of a cell, so all cells may share one value, however large that is.
    constexpr std::size_t at_once = 1 << 16;
    if (*cells <= at_once) return make_array(std::vector<GameValue>(*cells, fill), shape);
    return channel_blocking([&] {
        std::vector<GameValue> made;
        made.reserve(*cells);
        while (made.size() < *cells && !caller.context.stopped())
            made.insert(made.end(), std::min(at_once, *cells - made.size()), fill);
        return make_array(std::move(made), shape);
    });
}

GridSize grid_size(const GameValue& grid) {
    const auto* cells = grid.get_if<Array>();
    if (!cells) return {};
    const auto shape = cells->shape();
    return shape.size() == 2 ? GridSize{shape[0], shape[1]} : GridSize{};
}

static Refusal outside(const GameValue& grid, std::int64_t x, std::int64_t y) {
    const auto [width, height] = grid_size(grid);
    return {Refusal::index, fmt::format("({}, {}) is outside the {} x {} grid", x, y, width, height)};
}

Answer grid_cell(const GameValue& grid, std::int64_t x, std::int64_t y) {
    if (const auto* cells = grid.get_if<Array>())
        if (GameValue value = cells->get(std::array{x, y}); value.is_set()) return value;
    return outside(grid, x, y);
}

Answer set_grid_cell(const GameValue& grid, std::int64_t x, std::int64_t y, GameValue value) {
    // A grid that held itself, at whatever depth, would never be freed.
    if (value.kind() == Kind::ARRAY || value.kind() == Kind::OBJECT) value = deep_copy(value);
    auto* cells = grid.get_if<Array>();
    if (cells && cells->set(std::array{x, y}, std::move(value))) return {};
    return outside(grid, x, y);
}

Answer grid_place(std::string_view what, double written, std::size_t size, int first) {
    if (!std::isfinite(written) || written != std::floor(written))
        return Refusal{Refusal::type, fmt::format("a grid's {} is a whole number", what)};
    const double place = written - first;
    if (place >= 0 && place < static_cast<double>(size)) return static_cast<std::int64_t>(place);
    return Refusal{Refusal::index, fmt::format("{} {} is outside the grid ({} to {})", what, display(written), first,
                                               static_cast<std::int64_t>(size) - 1 + first)};
}

}  // namespace vorex::script
