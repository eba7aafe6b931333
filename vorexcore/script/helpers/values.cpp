// Values that live in the engine.
#include "vorexcore/script/grids.h"
#include "vorexcore/script/helper.h"
#include "vorexcore/script/shapes.h"

namespace vorex::script {
namespace {

using enum ops::ParamKind;

Answer grid(HelperCall& call) {
    return make_grid(call.caller, to_i64(call["width"]), to_i64(call["height"]), call.optional("fill").value_or(0));
}

Answer shape(HelperCall& call) { return GameValue::make<vorex::Mutation>(TRY(shape_points(call["points"]))); }

constexpr ops::OpParam grid_takes[] = {
    {"width", Number, "In cells.", required},
    {"height", Number, "In cells.", required},
    {"fill", Value, "What each cell holds at first; else 0."},
};
constexpr ops::OpParam shape_takes[] = {{"points", Value, "A list of points, or another shape.", required}};

constexpr Helper rows[] = {
    {takes("Grid", grid_takes, "Cells that a tile map can be bound to: grid[y][x]."), grid, Gives::grid},
    {.signature = takes("Mutation", shape_takes, "A shape that polygons are drawn from, and that behaviors move."),
     .run = shape,
     .gives = Gives::shape,
     .reads = Expected::separate},
};

}  // namespace

std::span<const Helper> value_helpers() { return rows; }

}  // namespace vorex::script
