#include "vorexcore/host/blocks.h"

#include <algorithm>

namespace vorex {

WithLayer::WithLayer(ExecContext& context, GameValue layer) : drawing(context.drawing), before(drawing.current_layer) {
    drawing.current_layer = static_cast<std::uint8_t>(std::clamp<std::int64_t>(to_i64(layer), 0, 255));
    drawing.with_stack.push_back({.value = std::move(layer), .is_room = false});
}

WithLayer::~WithLayer() {
    drawing.with_stack.pop_back();
    drawing.current_layer = before;
}

WithRoom::WithRoom(ExecContext& context, GameValue room) : drawing(context.drawing) {
    drawing.with_stack.push_back({.value = std::move(room), .is_room = true});
}

WithRoom::~WithRoom() { drawing.with_stack.pop_back(); }

}  // namespace vorex
