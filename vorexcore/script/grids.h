// A script's grid: an array of the engine, width by height, which tile maps may be bound to. The helper `Grid` makes
// one; the language's object holds that value, and hands it back as it is.
#pragma once
#include <cstddef>
#include <cstdint>
#include <string_view>

#include "vorexcore/script/answer.h"

namespace vorex::script {

class Caller;

/// A large one is made with the language's engine lent, and is unset after a stop.
Answer make_grid(Caller& caller, std::int64_t width, std::int64_t height, const GameValue& fill);

struct GridSize {
    std::size_t width = 0, height = 0;
};
GridSize grid_size(const GameValue& grid);

// Both count from 0, and refuse what lies outside.
Answer grid_cell(const GameValue& grid, std::int64_t x, std::int64_t y);
Answer set_grid_cell(const GameValue& grid, std::int64_t x, std::int64_t y, GameValue value);

/// For languages with one kind of number: the "row" or "column" that the game wrote, counting from `first`, as an
/// INTEGER that counts from 0. Give NaN for what is no number.
Answer grid_place(std::string_view what, double written, std::size_t size, int first);

}  // namespace vorex::script
