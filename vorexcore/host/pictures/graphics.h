// How statements reach the players' screens. What fails is reported, and answered with false or nothing.
#pragma once
#include "vorexcore/exec/roles.h"
#include "vorexcore/host/statement.h"
#include "vorexcore/media/graphics_bus.h"

namespace vorex {

/// Sends a command without waiting.
bool send_graphics(Call& call, GfxCommand command);
/// Sends it and waits for the answer.
std::optional<GfxEvent> request_graphics(Call& call, GfxCommand command);
/// Draws: into the open MEMORYBUFFER block, or in a frame of its own unless the program has opened one.
bool draw(Call& call, GfxCommand command);

/// Reads a colour that may be left out, as commands carry it. False after a report.
bool read_color(Call& call, Name name, std::optional<std::int32_t>& color);

/// What only a player's client ends, such as typing or a transition, is never begun without one: neither the host nor a
/// program that is played alone has a client, and a game that waits for the end would wait for ever.
inline bool has_player(const Program& program) { return program.net && side_of(program) != Side::HOST; }

/// Reports a failed operation of the graphics bus under the statement's name.
template <class T>
bool succeeded(Call& call, const Result<T>& result) {
    if (!result) call.context.report_resource(call.statement.name, result.error());
    return bool(result);
}

}  // namespace vorex
