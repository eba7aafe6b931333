// What BASIC loops over with FOR SPRITES, FOR COLLISIONS and FOR MAPDATA.
#include "vorexcore/host/queries.h"

#include "vorexcore/script/helper.h"
#include "vorexcore/value/array.h"
#include "vorexcore/world/sprite_world.h"

namespace vorex::script {
namespace {

using enum ops::ParamKind;

Answer sprites(HelperCall& call) {
    const std::vector<SpriteId> found = call.program.world->sprites_with_tag(call.text("tag"));
    return make_list({found.begin(), found.end()});
}

Answer collisions(HelperCall& call) {
    const bool with_boundaries = call.flag("boundaries");
    std::vector<GameValue> all;
    for (const SpriteWorld::Collision& one : call.program.world->collisions(with_boundaries)) {
        std::vector<Object::Field> fields{{"A", one.a}, {"B", one.b}};
        if (with_boundaries) fields.insert(fields.end(), {{"TAG", one.tag}, {"EDGE", one.edge}});
        all.push_back(make_object(std::move(fields)));
    }
    return make_list(std::move(all));
}

Answer mapdata(HelperCall& call) {
    const bool with_tiles = call.flag("with_index");
    const MapRegion region = map_region(call.context, call.optional("layer"), call["region"], with_tiles);
    std::vector<GameValue> all;
    for (const auto& cell : region.cells) {
        std::vector<Object::Field> fields{{"X", cell.column}, {"Y", cell.row}, {"META", cell.text}};
        if (with_tiles) fields.emplace_back("TILE", cell.tile);
        all.push_back(make_object(std::move(fields)));
    }
    return make_list(std::move(all));
}

constexpr ops::OpParam sprites_takes[] = {{"tag", Value, "The tag.", required}};
constexpr ops::OpParam collisions_takes[] = {
    {"boundaries", TrueFalse, "Boundaries too, as b = -1; each contact then has its tag and edge."}};
constexpr ops::OpParam mapdata_takes[] = {
    {"region", Vector, "Two corners, in tiles.", required},
    {"layer", Number, "The map's; else the one that is drawn on."},
    {"with_index", TrueFalse, "Cells with a tile too, and the tile of each."},
};

constexpr Helper rows[] = {
    {takes("sprites", sprites_takes, "The ids of the enabled sprites with that tag."), sprites},
    {takes("collisions", collisions_takes, "The pairs a, b of sprites that overlap now."), collisions},
    {takes("mapdata", mapdata_takes, "The x, y and meta of each cell of a map's region that has a text."), mapdata},
};

}  // namespace

std::span<const Helper> query_helpers() { return rows; }

}  // namespace vorex::script
