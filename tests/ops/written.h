// Calls as the tests write them, in no language but close to all:
//
//     set_sprite(1, 10, 20, "hero", scale=(2, 3), bbox=(0, 0)...(1, 1), sprites=["wall"], meta={lives: 3}); cls()
//
// True and False are 1 and 0, and None is unset. Another name is a variable of the BASIC program around the calls; a
// MUTATION that it holds becomes a shape of the world, as those of scripts are.
#pragma once
#include <string_view>
#include <vector>

#include "vorexcore/ops/behavior.h"
#include "vorexerror/result.h"

namespace vorex::ops {

/// A call of an operation has the same parts as that of a behaviour command.
using Written = GivenCommand;

std::vector<Written> read_calls(std::string_view text, ExecContext& context);
Result<GameValue> call_written(const Written& call, ExecContext& context);

}  // namespace vorex::ops
