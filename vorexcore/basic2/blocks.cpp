// FRAME, SCENE, MEMORYBUFFER and WITH, and the blocks that hold a text: SHADER and SQL.
#include "vorexcore/basic2/declarations.h"
#include "vorexcore/basic2/game_calls.h"
#include "vorexcore/basic2/runner.h"
#include "vorexcore/eval/databases.h"
#include "vorexcore/eval/shaders.h"

namespace vorex::basic2 {
namespace {

/// The helper leaves the block's end with the runner, which also sees to it if the thread is stopped inside.
bool begin(HostCall& call, std::string_view helper, std::initializer_list<GameValue> arguments = {}) {
    const std::size_t block = run_helper(call, helper, arguments).as_integer();
    if (block) Runner::of(call).innermost_block = block;
    return block != 0;
}

Value end_block(HostCall& call) {
    Runner& runner = Runner::of(call);
    if (runner.innermost_block) runner.close_block(runner.innermost_block--);
    runner.host.mutations.expect_change();  // a scene puts the world back
    return {};
}

Value frame(HostCall& call) {
    begin(call, "frame");
    return {};
}

Value scene(HostCall& call) {
    begin(call, "scene", {converted(call[0], "a scene's name"), call[1].is_true()});
    return {};
}

Value memorybuffer(HostCall& call) {
    const GameValue name = converted(call[0], "a memory buffer's name");
    const GameValue width = converted_if_given(call[1], "its width"),
                    height = converted_if_given(call[2], "its height");
    const GameValue from = converted_if_given(call[3], "what it starts from");
    return begin(call, "memorybuffer", {name, width, height, from});
}

Value end_memorybuffer(HostCall& call) { return call[0].is_true() ? end_block(call) : Value(); }

constexpr std::string_view given_to_with = "what `WITH` is given";

Value with_layer(HostCall& call) {
    const Value before = context_of(call).drawing.current_layer;
    begin(call, "with_layer", {converted(call[0], given_to_with)});
    return before;
}

Value with_room(HostCall& call) {
    begin(call, "with_room", {converted(call[0], given_to_with)});
    return {};
}

Value shader(HostCall& call) {
    const std::string name = display(converted(call[0], "a shader's name"));
    refuse_in_memory_buffer(call, "SHADER");
    const auto defined = define_shader(context_of(call), name, value_to_text(call[1]), "SHADER");
    if (!defined) refuse_call(defined.error());
    return {};
}

Value sql(HostCall& call) {
    refuse_in_memory_buffer(call, "SQL");
    const auto defined = define_sql_from_text(context_of(call), value_to_text(call[0]), value_to_text(call[1]));
    if (!defined) refuse_call(defined.error());
    return {};
}

using enum NativeRow::Sort;
constexpr NativeRow rows[] = {
    {"blocks.frame", in_game, frame},
    {"blocks.frame_end", in_game, end_block},
    {"blocks.scene", in_game, scene},
    {"blocks.scene_end", in_game, end_block},
    {"options.scene.fast", option},
    {"blocks.memorybuffer", in_game, memorybuffer},
    {"blocks.memorybuffer_end", in_game, end_memorybuffer},
    {"options.memorybuffer.from", option},
    {"blocks.with_layer", in_game, with_layer},
    {"blocks.with_layer_end", in_game, end_block},
    {"blocks.with_room", in_game, with_room},
    {"blocks.with_room_end", in_game, end_block},
    {"blocks.shader", in_game, shader},
    {"blocks.sql", in_game, sql},
};

}  // namespace

const Family blocks_family{rows};

}  // namespace vorex::basic2
