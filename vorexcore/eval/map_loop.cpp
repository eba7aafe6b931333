// FOR MAPDATA: a round for each cell of a map that has something to tell.
#include "vorexcore/eval/calls.h"
#include "vorexcore/eval/places.h"
#include "vorexcore/eval/statement_rules.h"
#include "vorexcore/host/queries.h"

namespace vorex {
namespace {

/// args: the layer if `variant` says so, the region, and the variables for column, row, text and perhaps the tile.
void for_mapdata(const Stmt& s, ExecContext& c) {
    const auto layer = s.variant ? std::optional(s.args[0].eval(c)) : std::nullopt;
    const auto variables = std::span(s.args).subspan(s.variant + 1);
    const bool with_tiles = variables.size() > 3;
    const MapRegion region = map_region(c, layer, s.args[s.variant].eval(c), with_tiles);
    const Looping loop(ExecContext::EXIT_FOR, c);
    for (const TileMap::Cell& cell : region.cells) {
        if (c.should_stop()) break;
        set_innermost(variables[0], cell.column, c);
        set_innermost(variables[1], cell.row, c);
        set_innermost(variables[2], GameValue(cell.text), c);
        if (with_tiles) set_innermost(variables[3], cell.tile, c);
        run_block(s.blocks[0], c);
        if (!goes_on(c)) break;
    }
}

void build_for_mapdata(Pair pair, Stmt& made, Builder& b) {
    if (const Pair layer = pair.find(classic::for_mapdata_layer)) {
        const Pair which = layer.child();
        made.args.push_back(which.rule() == classic::ident ? b.after_steps(b.variable(which), layer)
                                                           : b.expression(which));
        made.variant = 1;
    }
    made.args.push_back(b.expression(pair.find(classic::expression)));
    for (Pair child : pair.children())
        if (child.rule() == classic::ident) made.args.push_back(b.loop_variable(child));
    made.blocks.push_back(b.block(pair.find(classic::block)));
    made.run = for_mapdata;
}

constexpr StatementRule rows[] = {{classic::for_mapdata_stmt, build_for_mapdata}};

}  // namespace

const std::span<const StatementRule> map_loop_statements = rows;

}  // namespace vorex
