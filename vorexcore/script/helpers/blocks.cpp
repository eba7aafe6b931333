// What BASIC writes between BEGIN and END. Each helper begins its block and leaves the end with the caller.
#include "vorexcore/host/blocks.h"

#include <memory>

#include "vorexcore/host/pictures/memory_buffer.h"
#include "vorexcore/host/scenes.h"
#include "vorexcore/ops/rows.h"
#include "vorexcore/script/helper.h"

namespace vorex::script {
namespace {

using enum ops::ParamKind;

Answer frame(HelperCall& call) {
    static const ops::StatementRows &begin = *ops::find_rows("begin_frame"), &end = *ops::find_rows("end_frame");
    begin.run({}, call.context);
    if (call.context.stopped()) return 0;
    return call.caller.open_block([&context = call.context] { end.run({}, context); });
}

Answer scene(HelperCall& call) {
    begin_scene(call.context, call.flag("fast"));
    return call.caller.open_block([&context = call.context] { end_scene(context); });
}

template <class With>
Answer with(HelperCall& call) {
    auto block = std::make_shared<With>(call.context, call.arguments.operands.front().given);
    return call.caller.open_block([block = std::move(block)]() mutable { block.reset(); });
}

Answer memorybuffer(HelperCall& call) {
    const BufferArguments given{call["name"], call.optional("width"), call.optional("height"), call.optional("from")};
    if (!begin_memory_buffer(call.context, given)) return 0;
    return call.caller.open_block([&context = call.context] { end_memory_buffer(context); });
}

constexpr ops::OpParam scene_takes[] = {
    {"name", Value, "Its name.", required},
    {"fast", TrueFalse, "Keep the layers live, in place of a picture of them."},
};
constexpr ops::OpParam layer_takes[] = {{"layer", Value, "Its number.", required}};
constexpr ops::OpParam room_takes[] = {{"room", Value, "Its name.", required}};
constexpr ops::OpParam memorybuffer_takes[] = {
    {"name", Value, "The image that it becomes.", required},
    {"width", Number, "In pixels; else the screen's."},
    {"height", Number, "In pixels; else the screen's."},
    {"from", Value, "An image to start from, which also gives the size."},
};

constexpr Helper rows[] = {
    {takes("frame", {}, "A block: what it draws is shown at once, at its end."), frame, Gives::block, "BEGIN FRAME"},
    {takes("scene", scene_takes, "A block: at its end the world is put back, and what it has started is stopped."),
     scene, Gives::block, "BEGIN SCENE"},
    {takes("with_layer", layer_takes, "A block: it draws on that layer."), with<WithLayer>, Gives::block, "WITH"},
    {takes("with_room", room_takes, "A block: what it makes belongs to that room."), with<WithRoom>, Gives::block,
     "WITH"},
    {takes("memorybuffer", memorybuffer_takes, "A block: what it draws becomes an image."), memorybuffer, Gives::block},
};

}  // namespace

std::span<const Helper> block_helpers() { return rows; }

}  // namespace vorex::script
