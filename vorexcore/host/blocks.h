// WITH LAYER and WITH ROOM: each block is open for as long as its object lives. The innermost ends first.
#pragma once
#include <cstdint>

#include "vorexcore/exec/context.h"

namespace vorex {

/// The thread draws on that layer.
class WithLayer {
public:
    WithLayer(ExecContext& context, GameValue layer);
    ~WithLayer();
    WithLayer(const WithLayer&) = delete;

private:
    ExecContext::Drawing& drawing;
    const std::uint8_t before;
};

/// The sprites and layers that the thread makes belong to that room.
class WithRoom {
public:
    WithRoom(ExecContext& context, GameValue room);
    ~WithRoom();
    WithRoom(const WithRoom&) = delete;

private:
    ExecContext::Drawing& drawing;
};

}  // namespace vorex
