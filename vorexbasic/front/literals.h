// Numbers and texts as a program writes them.
#pragma once
#include <cstdint>
#include <optional>

#include "vorexbasic/front/tree.h"
#include "vorexgrammar/grammar.h"

namespace vorex::basic2 {

/// What an atom stands for by itself: a number, a text, a constant, `_` or a name. Nothing for any other atom.
std::optional<Basic2Expr> read_literal(Pair atom, std::uint32_t line);

}  // namespace vorex::basic2
