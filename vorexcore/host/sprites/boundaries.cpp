// Boundaries: walls, floors and zones that only the world knows of. Players are told nothing.
#include <algorithm>

#include "vorexcore/exec/loader.h"
#include "vorexcore/host/families.h"
#include "vorexcore/host/sprites/sprite_settings.h"
#include "vorexcore/value/letters.h"
#include "vorexcore/value/shapes.h"
#include "vorexcore/world/slopes.h"
#include "vorexcore/world/sprite_world.h"
#include "vorexrecord/json.h"

namespace vorex {
namespace {

using N = Name;

/// Files only have the short names.
std::optional<SlopeCorner> corner_named(std::string_view word, bool in_file = false) {
    // Twice in the order of SlopeCorner.
    constexpr std::string_view names[] = {"ne", "nw", "se", "sw", "northeast", "northwest", "southeast", "southwest"};
    // The distance from the start of the array is the index, and 8 when nothing matches.
    // "Southwest" becomes "southwest" at index 7, and 7 % 4 = 3 is the place of "sw". With in_file
    // set the limit is 4, so the same word gives nothing there.
    const auto found = std::ranges::find(names, lower_case(word)) - names;
    if (found >= (in_file ? 4 : 8)) return {};
    return SlopeCorner(found % 4);
}

// True when the options go together; otherwise the first clash is reported and the result is
// false. Without a one-way face only an enclosure with a slope is refused. A one-way face needs
// SOLID, excludes an enclosure, and must not lie at the solid corner of the slope.
bool options_fit(Call& call, const Boundary& made) {
    if (made.face_entry && !(made.slope && made.one_way)) return call.refuse(Report::boundary_face_entry);
    if (!made.one_way) return !(made.enclosure && made.slope) || call.refuse(Report::boundary_enclosure_slope);
    if (!made.solid) return call.refuse(Report::boundary_oneway_needs_solid, {face_name(*made.one_way)});
    if (made.enclosure) return call.refuse(Report::boundary_oneway_enclosure);
    const bool against_slope = made.slope && at_solid_corner(*made.slope, Edge(*made.one_way));
    return !against_slope || call.refuse(Report::boundary_oneway_slope);
}

void boundary_add(Call& call) {
    Boundary made{.room = call.context.with_room().value_or(""),
                  .solid = call.flag(N::solid),
                  .enclosure = call.flag(N::enclosure),
                  .face_entry = call.flag(N::face_entry)};
    made.slope = corner_named(call.text(N::slope));
    // NONE leaves one_way unset, so the checks below treat it just like a boundary for which no
    // face was given.
    if (const auto face = read_one_way(call); face != OneWayFace::NONE) made.one_way = face;
    if (!options_fit(call, made)) return;

    made.tag = call.text(N::tag);
    // A missing area turns into the number 0, which is no Range, and so ends in the same report as
    // an area of the wrong kind.
    const GameValue area = call.value(N::area).value_or(0);
    const auto* range = area.get_if<Range>();
    if (!range) return void(call.refuse(Report::range_expected, {kind_name(area)}, 1));
    // The coordinates are narrowed to float below, so they are tested first. The test gets the
    // statement name and context for its own report, which is why nothing more is said here.
    if (!fit_floats({range->start.at(0), range->start.at(1), range->end.at(0), range->end.at(1)}, call.statement.name,
                    call.context))
        return;
    made.x1 = float(range->start.at(0));
    made.y1 = float(range->start.at(1));
    made.x2 = float(range->end.at(0));
    made.y2 = float(range->end.at(1));
    // The assignment inside the condition catches a layer that was given but refused. Without one,
    // made.layer stays empty.
    if (const auto layer = call.value(N::layer))
        if (!(made.layer = expect_layer_number(*layer, call.statement.name, call.context))) return;
    // This has to come before the next line, which moves `made` and its tag away.
    call.program.scenes->note(call.context, {Scenes::Thing::BOUNDARIES, 0, made.tag});
    call.program.world->add_boundaries(call.program.slot, {std::move(made)});
}

// All entries are read and checked into a local vector before the world gets any, so one bad entry
// in the file leaves the world as it was.
void boundary_add_from(Call& call) {
    const std::string name = call.text(N::file);
    const auto text = channel_blocking([&] { return call.program.loader->read_text(name); });
    if (!text) return void(call.refuse(Report::boundaries_unreadable, {name, text.error()}));
    BoundariesFile file;
    if (const auto fault = record::read_json(*text, file))
        return void(call.refuse(Report::boundaries_invalid, {name, *fault}));

    const std::string room = call.context.with_room().value_or("");
    std::vector<Boundary> boundaries;
    for (const BoundaryEntry& entry : file.boundaries) {
        Boundary& made = boundaries.emplace_back(Boundary{
            .tag = entry.tag, .room = room, .layer = entry.layer, .solid = entry.solid, .enclosure = entry.enclosure});
        // tuple_cat turns the rect into a tuple, which is then assigned to the four fields in the
        // order x1, y1, x2, y2.
        std::tie(made.x1, made.y1, made.x2, made.y2) = std::tuple_cat(entry.rect);
        // No slope and an empty one both mean a plain rectangle, for which the two checks below
        // don't matter.
        if (!entry.slope || entry.slope->empty()) continue;
        made.slope = corner_named(*entry.slope, true);
        if (!made.slope) return void(call.refuse(Report::boundaries_slope, {entry.tag, *entry.slope}));
        if (entry.enclosure) return void(call.refuse(Report::boundaries_enclosure_slope, {entry.tag}));
    }
    // Noted in a loop of its own, once no entry can be refused any more and before the vector is
    // moved into the world.
    for (const Boundary& one : boundaries)
        call.program.scenes->note(call.context, {Scenes::Thing::BOUNDARIES, 0, one.tag});
    call.program.world->add_boundaries(call.program.slot, std::move(boundaries));
}

void boundary_delete(Call& call) { call.program.world->remove_boundaries(call.program.slot, call.text(N::tag)); }

void boundary_clear(Call& call) { call.program.world->remove_boundaries(call.program.slot); }

constexpr Statement rows[] = {
    {"BOUNDARY ADD", "boundary_add", boundary_add},
    {"BOUNDARY ADD FROM", "boundary_add_from", boundary_add_from},
    {"BOUNDARY DELETE", "boundary_delete", boundary_delete},
    {"BOUNDARY CLEAR", "boundary_clear", boundary_clear},
};

}  // namespace

const std::span<const Statement> boundary_statements = rows;

}  // namespace vorex
