// How statements reach the players' screens. What fails is reported, and answered with false or nothing.
#pragma once
#include "vorexcore/host/statement.h"
#include "vorexcore/media/graphics_bus.h"

namespace vorex {

/// Sends a command without waiting.
bool send_graphics(Call& call, GfxCommand command);
/// Sends it and waits for the answer.
std::optional<GfxEvent> request_graphics(Call& call, GfxCommand command);
/// Draws: into the open MEMORYBUFFER block, or in a frame of its own unless the program has opened one.
bool draw(Call& call, GfxCommand command);

/// Reports a failed operation of the graphics bus under the statement's name.
template <class T>
bool succeeded(Call& call, const Result<T>& result) {
    if (!result) call.context.report_resource(call.statement.name, result.error());
    return bool(result);
}

}  // namespace vorex
