/*
 * Builds the table of operations and runs single calls from it. On first use gather() puts the
 * rows of all families into registration order, copies them and links each copy to its statement
 * rows and, where there is one, its reshape function. call_op() then takes a call through fixed
 * stages: argument check, records, refusals, reshape, statement. Each stage relies on what the
 * earlier ones established, so their order can't be changed freely.
 */
#include "vorexcore/ops/operation.h"

#include <algorithm>
#include <stdexcept>
#include <vector>

#include "vorexcore/exec/context.h"
#include "vorexcore/ops/given.h"
#include "vorexcore/ops/records.h"
#include "vorexcore/ops/reshape.h"
#include "vorexcore/ops/rows.h"
#include "vorexcore/ops/table/families.h"
#include "vorexerror/ascii.h"

namespace vorex::ops {
namespace {

/// The order in which languages register the operations; a blank follows each. Newer ones need no place in it.
constexpr std::string_view order =
    "screen cls color locate palette pset preset line circle polygon create_layer set_layer set_scroll begin_frame "
    "end_frame yield randomize set_sprite set_polygon destroy_polygon show_polygon hide_polygon enable_sprite "
    "disable_sprite show_sprite hide_sprite set_mutation_behavior set_mutationpoint emitparticle boundary_add play "
    "loadwav playwav rumble loadmusic playmusic stopmusic music gamepad_on gamepad_physical_on gamepad_map "
    "gamepad_button loadimg texttoimage putimage call_render call_thread call_timer stop_render stop_thread "
    "stop_timer call_event event call_player call_host stop_player stop_host delay pause set_room sync purchase_new "
    "purchase_restore set_behavior_rate set_palette newimage set_image screen_text set_yield boundary_add_from "
    "boundary_add_from_layer boundary_delete boundary_clear move_sprite sprite_reset reserve_sprite gamepad_off "
    "gamepad_physical_off gamepad_reset gamepad_dpad gamepad_setimage gamepad_alpha loadmp3 playmp3 fademp3 stopwav "
    "stopmp3 set_audio sound beep stop_play pausemusic resumemusic fademusic loadvideo playvideo pausevideo "
    "resumevideo stopvideo seekvideo waitvideo loadfont setfont font_reset set_cursor window reset_layers asimage "
    "getimage tospritesheet free_mp3 free_wav free_image free_layer save_behavior save_pattern save_rig "
    "load_behavior load_pattern load_rig set_music set_music_pattern create_music_pattern delete_music_pattern "
    "create_track set_track delete_track mute_track solo_track set_arrangement add_arrangement insert_arrangement "
    "delete_arrangement delete_music apply_music create_map tilemap update_map instrument set_instrument "
    "set_instrument_layer create_instrument_layer delete_instrument_layer delete_instrument apply_instrument "
    "loadinstruments saveinstruments setinstrumentwav instrumentmode ";

// Throws std::logic_error when the order, the families and the statements disagree, so a mistake
// in the tables shows up the first time the table is asked for.
std::vector<OpSpec> gather() {
    std::vector<const OpSpec*> rows = table::all();
    auto next = rows.begin();
    // Everything before next is in its final place. With rows a, b, c and the order "c a ", the
    // first step finds c and rotates the rows to c, a, b; the second finds a already in place.
    // Rows that the order doesn't name stay behind these, in the sequence in which the families
    // gave them.
    for (std::string_view rest = order; !rest.empty(); ++next) {
        const std::string_view name = rest.substr(0, rest.find(' '));
        // The extra 1 skips the blank, which is why the last name in the order needs one too.
        rest.remove_prefix(name.size() + 1);
        // The search begins at next, so a name written twice in the order isn't found again among
        // the rows already placed, and ends in the exception below unless the families hold a
        // second row of that name.
        const auto row = std::ranges::find(next, rows.end(), name, &OpSpec::name);
        if (row == rows.end()) throw std::logic_error("no family has the operation " + std::string(name));
        std::rotate(next, row, row + 1);
    }
    std::vector<OpSpec> all;
    for (const OpSpec* row : rows) {
        OpSpec& operation = all.emplace_back(*row);
        operation.rows = find_rows(row->name);
        if (!operation.rows) throw std::logic_error("no statement has the operation " + std::string(row->name));
        // Null is fine here, unlike for rows: call_op() tests reshape before calling it but uses
        // rows untested.
        operation.reshape = find_reshape(row->name);
    }
    return all;
}

}  // namespace

std::string OpSpec::statement() const {
    std::string words = capital_letters(name);
    std::ranges::replace(words, '_', ' ');
    return words;
}

std::span<const OpSpec> op_table() {
    // Built once, on the first call, and not changed afterwards, so pointers from find_op() can be
    // kept.
    static const std::vector<OpSpec> all = gather();
    return all;
}

const OpSpec* find_op(std::string_view name) {
    const auto all = op_table();
    const auto found = std::ranges::find(all, name, &OpSpec::name);
    return found == all.end() ? nullptr : &*found;
}

Result<GameValue> call_op(ExecContext& context, const OpSpec& operation, OpArgs& arguments) {
    // This comes before the argument check, so inside a memory buffer even a malformed call gets
    // this report. It goes to the context and not back as a Failure, so the caller sees an unset
    // value.
    if (context.drawing.memory_buffer && !operation.in_memorybuffer) [[unlikely]] {
        context.report(Report::memorybuffer_statement, {operation.statement()});
        return GameValue::unset();
    }
    const Program& program = context.program;
    // check() has to be first: read_records() treats a parameter of kind List as an Array without
    // testing it again.
    TRY(arguments.check());
    TRY(read_records(arguments, program));
    // The refusals see records already taken apart into parts, and arguments not yet reshaped, so
    // their conditions are about what the script wrote.
    if (!operation.refusals.empty())
        TRY(Given(arguments.operands, operation.parameters, program).passes(operation.refusals, operation.name));
    // False is success without work: the caller gets an unset value and the statement doesn't run.
    if (operation.reshape && !operation.reshape(arguments, program)) return GameValue::unset();
    return operation.rows->run(arguments.operands, context);
}

}  // namespace vorex::ops
