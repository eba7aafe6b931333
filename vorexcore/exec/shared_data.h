// The fields that a multiplayer game declares for its players and its host.
#pragma once
#include <span>

#include "vorexcore/exec/program.h"
#include "vorexcore/records/settings.h"

namespace vorex {

/// An object with each field at the zero of its type; the last of two equal names counts.
GameValue initial_data(std::span<const DataField> fields);

/// Outside a multiplayer game there is one player, in this slot.
constexpr int solo_slot = 1;
/// What ME and VOREXNET hold there at first.
GameValue solo_player();
GameValue solo_status();

/// Gives a program outside a multiplayer game what the game's settings would have given it: fields that HOST and ME
/// lack yet, and the numbers of VOREXNET.
void declare_solo_data(Program& program, const ProjectSettings& settings);

}  // namespace vorex
