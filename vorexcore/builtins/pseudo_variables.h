// Names that a program reads like variables, without brackets; their value is worked out at every read.
#pragma once
#include <span>

#include "vorexcore/builtins/builtin.h"

namespace vorex {

struct PseudoVariable {
    std::string_view name;  // in capitals
    GameValue (*read)(ExecContext&);
    std::string_view gives;
    std::uint8_t traits = 0;  // as a Builtin's
};

/// The clock, random numbers and constants.
extern const std::span<const PseudoVariable> program_variables;
/// What the program's player does, and their screen.
extern const std::span<const PseudoVariable> input_variables;
/// What the game sells.
extern const std::span<const PseudoVariable> purchase_variables;
/// ME, PLAYERS, HOST and their kin.
extern const std::span<const PseudoVariable> multiplayer_variables;

std::span<const PseudoVariable* const> all_pseudo_variables();

}  // namespace vorex
