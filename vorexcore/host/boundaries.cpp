// Boundaries: walls, floors and zones that only the world knows of. Players are told nothing.
#include <algorithm>

#include "vorexcore/exec/loader.h"
#include "vorexcore/host/families.h"
#include "vorexcore/host/sprite_settings.h"
#include "vorexcore/value/letters.h"
#include "vorexcore/value/shapes.h"
#include "vorexcore/world/sprite_world.h"
#include "vorexrecord/json.h"

namespace vorex {
namespace {

using N = Name;

// Both in the order of SlopeCorner.
constexpr std::string_view short_corners[] = {"ne", "nw", "se", "sw"};
constexpr std::string_view long_corners[] = {"northeast", "northwest", "southeast", "southwest"};

std::optional<SlopeCorner> corner_among(std::span<const std::string_view> names, std::string_view word) {
    const auto found = std::ranges::find(names, lower_case(word));
    if (found == names.end()) return {};
    return SlopeCorner(found - names.begin());
}

bool faces_empty_side(OneWayFace face, SlopeCorner solid) {
    const bool south = solid == SlopeCorner::SE || solid == SlopeCorner::SW;
    const bool east = solid == SlopeCorner::NE || solid == SlopeCorner::SE;
    return face == (south ? OneWayFace::TOP : OneWayFace::BOTTOM) ||
           face == (east ? OneWayFace::LEFT : OneWayFace::RIGHT);
}

bool options_fit(Call& call, const Boundary& made) {
    if (made.face_entry && !(made.slope && made.one_way)) return call.refuse(Report::boundary_face_entry);
    if (!made.one_way) return !(made.enclosure && made.slope) || call.refuse(Report::boundary_enclosure_slope);
    if (!made.solid) return call.refuse(Report::boundary_oneway_needs_solid, {face_name(*made.one_way)});
    if (made.enclosure) return call.refuse(Report::boundary_oneway_enclosure);
    return !made.slope || faces_empty_side(*made.one_way, *made.slope) || call.refuse(Report::boundary_oneway_slope);
}

void boundary_add(Call& call) {
    Boundary made{.room = call.context.with_room().value_or(""),
                  .solid = call.flag(N::solid),
                  .enclosure = call.flag(N::enclosure),
                  .face_entry = call.flag(N::face_entry)};
    const std::string slope = call.text(N::slope);
    made.slope = corner_among(slope.size() > 2 ? long_corners : short_corners, slope);
    if (const auto face = read_one_way(call); face != OneWayFace::NONE) made.one_way = face;
    if (!options_fit(call, made)) return;

    made.tag = call.text(N::tag);
    const GameValue area = call.value(N::area).value_or(0);
    const auto* range = area.get_if<Range>();
    if (!range) return void(call.refuse(Report::range_expected, {kind_name(area)}, 1));
    made.x1 = float(range->start.at(0));
    made.y1 = float(range->start.at(1));
    made.x2 = float(range->end.at(0));
    made.y2 = float(range->end.at(1));
    if (const auto layer = call.value(N::layer))
        if (!(made.layer = expect_layer_number(*layer, call.statement.name, call.context))) return;
    call.program.world->add_boundaries(call.program.slot, {std::move(made)});
}

void boundary_add_from(Call& call) {
    const std::string name = call.text(N::file);
    const auto text = channel_blocking([&] { return call.program.loader->read_text(name); });
    if (!text) return void(call.refuse(Report::boundaries_unreadable, {name, text.error()}));
    BoundariesFile file;
    if (const auto fault = record::read_json(*text, file))
        return void(call.refuse(Report::boundaries_invalid, {name, *fault}));

    const std::string room = call.context.with_room().value_or("");
    std::vector<Boundary> all;
    for (const BoundaryEntry& entry : file.boundaries) {
        const auto [x1, y1, x2, y2] = entry.rect;
        Boundary made{entry.tag, room, entry.layer, x1, y1, x2, y2, entry.solid, entry.enclosure};
        if (entry.slope && !entry.slope->empty()) {
            made.slope = corner_among(short_corners, *entry.slope);
            if (!made.slope) return void(call.refuse(Report::boundaries_slope, {entry.tag, *entry.slope}));
            if (made.enclosure) return void(call.refuse(Report::boundaries_enclosure_slope, {entry.tag}));
        }
        all.push_back(std::move(made));
    }
    call.program.world->add_boundaries(call.program.slot, std::move(all));
}

void boundary_delete(Call& call) { call.program.world->delete_boundaries(call.program.slot, call.text(N::tag)); }

void boundary_clear(Call& call) { call.program.world->clear_boundaries(call.program.slot); }

constexpr Statement rows[] = {
    {"BOUNDARY ADD", "boundary_add", boundary_add},
    {"BOUNDARY ADD FROM", "boundary_add_from", boundary_add_from},
    {"BOUNDARY DELETE", "boundary_delete", boundary_delete},
    {"BOUNDARY CLEAR", "boundary_clear", boundary_clear},
};

}  // namespace

const std::span<const Statement> boundary_statements = rows;

}  // namespace vorex
