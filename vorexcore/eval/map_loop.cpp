// FOR MAPDATA: a round for each cell of a map that has something to tell.
#include "vorexcore/builtins/maps.h"
#include "vorexcore/eval/calls.h"
#include "vorexcore/eval/places.h"
#include "vorexcore/eval/statement_rules.h"
#include "vorexcore/host/arguments.h"
#include "vorexcore/value/shapes.h"

namespace vorex {
namespace {

/// args: the layer if `variant` says so, the region, and the variables for column, row, text and perhaps the tile.
void for_mapdata(const Stmt& s, ExecContext& c) {
    const GameValue number = s.variant ? GameValue(to_i64(s.args[0].eval(c))) : GameValue(c.drawing.current_layer);
    const GameValue region = s.args[s.variant].eval(c);
    const auto variables = std::span(s.args).subspan(s.variant + 1);
    const auto layer = expect_layer_number(number, "FOR MAPDATA", c);
    if (!layer) return;
    const Range* range = region.get_if<Range>();
    if (!range) return c.report(Report::mapdata_needs_range);
    const auto map = own_map(c, *layer);  // stays as it is, whatever the rounds do with the layer
    if (!map) return;

    const bool with_tiles = variables.size() > 3;
    for (const TileMap::Cell& cell : map->region(to_pixel(range->start.at(0)), to_pixel(range->start.at(1)),
                                                 to_pixel(range->end.at(0)), to_pixel(range->end.at(1)), with_tiles)) {
        if (c.should_stop()) break;
        bind(variables[0], cell.column, c);
        bind(variables[1], cell.row, c);
        bind(variables[2], GameValue(cell.text), c);
        if (with_tiles) bind(variables[3], cell.tile, c);
        run_block(s.blocks[0], c);
        if (!goes_on(c)) break;
    }
    c.control.flow &= ~std::uint32_t(ExecContext::EXIT_FOR);
}

void build_for_mapdata(Pair pair, Stmt& made, Builder& b) {
    if (const Pair layer = pair.find(classic::for_mapdata_layer)) {
        const Pair which = layer.child();
        made.args.push_back(which.rule() == classic::ident ? b.variable(which) : b.expression(which));
        made.variant = 1;
    }
    made.args.push_back(b.expression(pair.find(classic::expression)));
    for (Pair child : pair.children())
        if (child.rule() == classic::ident) made.args.push_back(b.target(child));
    made.blocks.push_back(b.block(pair.find(classic::block)));
    made.run = for_mapdata;
}

constexpr StatementRule rows[] = {{classic::for_mapdata_stmt, build_for_mapdata}};

}  // namespace

const std::span<const StatementRule> map_loop_statements = rows;

}  // namespace vorex
