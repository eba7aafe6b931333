// Boundaries: walls, floors and zones that only the world knows of. Players are told nothing.
#include <algorithm>

#include "vorexcore/exec/loader.h"
#include "vorexcore/host/families.h"
#include "vorexcore/host/sprites/sprite_settings.h"
#include "vorexcore/value/letters.h"
#include "vorexcore/value/shapes.h"
#include "vorexcore/world/boundaries.h"
#include "vorexcore/world/sprite_world.h"
#include "vorexrecord/json.h"

namespace vorex {
namespace {

using N = Name;

std::optional<SlopeCorner> corner_named(std::string_view word) {
    // Twice in the order of SlopeCorner.
    constexpr std::string_view names[] = {"ne", "nw", "se", "sw", "northeast", "northwest", "southeast", "southwest"};
    const auto* found = std::ranges::find(names, lower_case(word));
    if (found == std::end(names)) return {};
    return SlopeCorner((found - names) % 4);
}

bool options_fit(Call& call, const Boundary& made) {
    const auto fault = boundary_fault(made);
    if (!fault) return true;
    switch (*fault) {
        case BoundaryFault::FACE_ENTRY_ALONE: return call.refuse(Report::boundary_face_entry);
        case BoundaryFault::ONE_WAY_WITHOUT_SOLID:
            return call.refuse(Report::boundary_oneway_needs_solid, {face_name(*made.one_way)});
        case BoundaryFault::ONE_WAY_ENCLOSURE: return call.refuse(Report::boundary_oneway_enclosure);
        case BoundaryFault::ONE_WAY_AGAINST_SLOPE: return call.refuse(Report::boundary_oneway_slope);
        case BoundaryFault::ENCLOSURE_WITH_SLOPE: return call.refuse(Report::boundary_enclosure_slope);
    }
    return false;
}

void boundary_add(Call& call) {
    Boundary made{.room = call.context.with_room().value_or(""),
                  .solid = call.flag(N::solid),
                  .enclosure = call.flag(N::enclosure),
                  .face_entry = call.flag(N::face_entry)};
    made.slope = corner_named(call.text(N::slope));
    if (const auto face = read_one_way(call); face != OneWayFace::NONE) made.one_way = face;
    if (!options_fit(call, made)) return;

    made.tag = call.text(N::tag);
    const GameValue area = call.value(N::area).value_or(0);
    const auto* range = area.get_if<Range>();
    if (!range) return void(call.refuse(Report::range_expected, {kind_name(area)}, 1));
    if (!fit_floats({range->start.at(0), range->start.at(1), range->end.at(0), range->end.at(1)}, call.statement.name,
                    call.context))
        return;
    made.x1 = float(range->start.at(0));
    made.y1 = float(range->start.at(1));
    made.x2 = float(range->end.at(0));
    made.y2 = float(range->end.at(1));
    if (const auto layer = call.value(N::layer))
        if (!(made.layer = expect_layer_number(*layer, call.statement.name, call.context))) return;
    call.program.scenes->note(call.context, {Scenes::Thing::BOUNDARIES, 0, made.tag});
    call.program.world->add_boundaries(call.program.slot, {std::move(made)});
}

void boundary_add_from(Call& call) {
    const std::string name = call.text(N::file);
    const auto text = channel_blocking([&] { return call.program.loader->read_text(name); });
    if (!text) return void(call.refuse(Report::boundaries_unreadable, {name, text.error()}));
    BoundariesFile file;
    if (const auto fault = record::read_json(*text, file))
        return void(call.refuse(Report::boundaries_invalid, {name, *fault}));

    auto all = boundaries_from_file(file, call.context.with_room().value_or(""));
    if (const auto* fault = std::get_if<BoundaryEntryFault>(&all))
        return void(fault->slope ? call.refuse(Report::boundaries_slope, {fault->tag, *fault->slope})
                                 : call.refuse(Report::boundaries_enclosure_slope, {fault->tag}));
    auto& boundaries = std::get<std::vector<Boundary>>(all);
    for (const Boundary& one : boundaries)
        call.program.scenes->note(call.context, {Scenes::Thing::BOUNDARIES, 0, one.tag});
    call.program.world->add_boundaries(call.program.slot, std::move(boundaries));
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
