/*
 * Rewrites checked arguments into the form that the statements read. find_reshape() hands out one
 * function per operation from a small table, and call_op() runs it between the refusals and the
 * statement. The functions edit the operands in place: they drop silent options, widen a single
 * scale, transpose or flatten grids, and shorten layer runs to their ends. They can rely on kinds
 * and refusals having been checked, and a false result means that the call asks for nothing.
 */
#include "vorexcore/ops/reshape.h"

#include <algorithm>
#include <vector>

#include "vorexcore/ops/given.h"
#include "vorexcore/ops/layer_run.h"
#include "vorexcore/value/array.h"
#include "vorexcore/value/shapes.h"

namespace vorex::ops {
namespace {

using N = Name;

// The pointer leads into the operands vector, so it is no longer good once an operand is added or
// erased.
Operand* find(OpArgs& arguments, Name name) {
    const auto found = std::ranges::find(arguments.operands, name, &Operand::name);
    return found == arguments.operands.end() ? nullptr : &*found;
}

Given given_of(const OpArgs& arguments, const Program& program) {
    return {arguments.operands, arguments.signature.parameters, program};
}

/// For statements that mind whether these are written at all: `clear_shader=False` isn't.
void drop_if_silent(OpArgs& arguments, const Program& program, Given::Names names) {
    const Given given = given_of(arguments, program);
    // The predicate reads nothing but the bits of given, through operator[]. It must not call
    // value(), because erase_if shifts the operands that given looks at while it runs.
    std::erase_if(arguments.operands, [&](const Operand& operand) {
        return !given[operand.name] && std::ranges::count(names, operand.name) > 0;
    });
}

// ---- sprites and their kin ----

/// One number scales both sides.
bool scale_both_sides(OpArgs& arguments, const Program&) {
    // A scale of 2 becomes the coordinate (2, 2); a scale that is already a coordinate is left
    // alone.
    if (Operand* scale = find(arguments, N::scale); scale && scale->given.is_number())
        scale->given = coordinate(scale->given.number(), scale->given.number());
    return true;
}

bool set_sprite(OpArgs& arguments, const Program& program) {
    const Given given = given_of(arguments, program);
    // True when a group is all there is beside id and none of it says something. So id with
    // clear_shader=False runs no statement, while the same call with an option from outside the
    // group goes on.
    const auto is_idle = [&](Given::Names group) { return given.alone(group) && given.count(group) == 0; };
    if (is_idle({N::behavior, N::behavior_params, N::remove_behavior, N::clear_behaviors}) ||
        is_idle({N::pattern, N::pattern_params, N::clear_pattern}) ||
        is_idle({N::shader, N::shader_params, N::clear_shader}))
        return false;
    return scale_both_sides(arguments, program);
}

bool emitparticle(OpArgs& arguments, const Program& program) {
    drop_if_silent(arguments, program, {N::clear_shader});
    return scale_both_sides(arguments, program);
}

// ---- images ----

/// A script's grid has the column first, the statement's the row.
bool putimage(OpArgs& arguments, const Program& program) {
    if (Operand* map = find(arguments, N::map)) map->given = transposed(map->given);
    return scale_both_sides(arguments, program);
}

/// A list may hold itself, or one other list a million times, so the work is bounded; the statement then finds that
/// the count is wrong.
class Flattened {
public:
    explicit Flattened(const GameValue& list) { add(list, 0); }
    std::vector<GameValue> values;

private:
    // Bounds a list that contains itself: at this depth a list is stored as a value and not
    // opened.
    static constexpr int deepest = 100;

    void add(const GameValue& value, int depth) {
        const auto* list = value.get_if<Array>();
        if (!list || depth == deepest) return values.push_back(value);
        const std::vector<GameValue> elements = list->elements();
        // Every opened list is charged for its elements, nested lists included: [[1, 2], [3, 4]]
        // costs 2 + 2 + 2 = 6 and yields 4 values. A list larger than the remaining room sets it
        // to 0, which also stops the loops of the lists around it.
        if (elements.size() > room) return void(room = 0);
        room -= elements.size();
        for (const GameValue& element : elements)
            if (room > 0) add(element, depth + 1);
    }

    std::size_t room = MAX_ARRAY_ELEMENTS;
};

bool asimage(OpArgs& arguments, const Program&) {
    // The pointer isn't tested, so pixels must be an argument that the earlier checks insist on.
    GameValue& pixels = find(arguments, N::pixels)->given;
    pixels = make_list(Flattened(pixels).values);
    return true;
}

// ---- layers and maps ----

bool set_layer(OpArgs& arguments, const Program& program) {
    // An option such as clear_clip=False is removed here, so the statement sees the call as if it
    // hadn't been written.
    drop_if_silent(arguments, program, {N::clear_clip, N::clear_shader, N::shader_params});
    return true;
}

/// A run of one layer is that layer, not `3 TO 3`.
bool name_runs_by_their_ends(OpArgs& arguments, const Program&) {
    for (Operand& operand : arguments.operands) {
        if (operand.name != N::map_layers && operand.name != N::layer_to) continue;
        // [2, 3, 4] becomes the pair [2, 4], and [3] becomes the number 3. Falling ranges, lists
        // with gaps and other values pass through unchanged, for the statement to judge.
        if (const LayerRun run(operand.given); run.form == LayerRun::RUN)
            operand.given = run.is_single() ? GameValue(run.first) : make_list({run.first, run.last});
    }
    return true;
}

bool create_map(OpArgs& arguments, const Program& program) {
    const Given given = given_of(arguments, program);
    // A text that names no tilemap is passed on as a file as well, while the source operand stays.
    // The new operand goes to the end without an index, so it is to be found by name and not
    // through parameter_of(). Adding it may move the vector's storage, so given must not be read
    // after this.
    if (given.is(N::source, ParamKind::Text) && !given.tilemap(N::source))  // whatever its name ends in
        arguments.operands.push_back({.name = N::file, .given = given.value(N::source)});
    return name_runs_by_their_ends(arguments, program);
}

// gather() asks for these by operation name, and a name here that matches no operation raises no
// error; it simply isn't used.
constexpr std::pair<std::string_view, Reshape> reshapes[] = {
    {"set_sprite", set_sprite},     {"set_polygon", scale_both_sides},
    {"emitparticle", emitparticle}, {"putimage", putimage},
    {"asimage", asimage},           {"set_layer", set_layer},
    {"create_map", create_map},     {"update_map", name_runs_by_their_ends},
};

}  // namespace

GameValue transposed(const GameValue& value) {
    const auto* grid = value.get_if<Array>();
    const Shape sizes = grid ? grid->shape() : Shape();
    if (sizes.size() != 2) return value;
    const std::vector<GameValue> cells = grid->elements();
    // Keeps the index below within turned. An empty grid gets past this, but its loop doesn't run,
    // so there is no division by a size of 0.
    if (cells.size() != sizes[0] * sizes[1]) return value;
    std::vector<GameValue> turned(cells.size());
    // i / sizes[1] is the old row and i % sizes[1] the old column. In a grid of 2 by 3, cell 4 is
    // at row 1, column 1 and moves to 1 * 2 + 1 = 3, so a b c d e f becomes a d b e c f with sizes
    // 3 by 2.
    for (std::size_t i = 0; i < cells.size(); ++i) turned[i % sizes[1] * sizes[0] + i / sizes[1]] = cells[i];
    return make_array(std::move(turned), {sizes[1], sizes[0]});
}

Reshape find_reshape(std::string_view operation) {
    for (const auto& [name, reshape] : reshapes)
        if (name == operation) return reshape;
    return nullptr;
}

}  // namespace vorex::ops
