// WITH LAYER and WITH ROOM: each block is open for as long as its object lives. The innermost ends first.
#pragma once
#include <algorithm>
#include <cstdint>

#include "vorexcore/exec/context.h"

namespace vorex {

template <bool is_room>
class With {
public:
    With(ExecContext& context, GameValue value) : drawing(context.drawing), before(drawing.current_layer) {
        if (!is_room) drawing.current_layer = std::uint8_t(std::clamp<std::int64_t>(to_i64(value), 0, 255));
        drawing.with_stack.push_back({std::move(value), is_room});
    }
    ~With() {
        drawing.with_stack.pop_back();
        if (!is_room) drawing.current_layer = before;
    }
    With(const With&) = delete;

private:
    ExecContext::Drawing& drawing;
    const std::uint8_t before;
};

/// The thread draws on that layer.
using WithLayer = With<false>;
/// The sprites and layers that the thread makes belong to that room.
using WithRoom = With<true>;

}  // namespace vorex
