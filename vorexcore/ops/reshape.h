// Where scripts say a thing in another form than the statement reads it.
#pragma once
#include <string_view>

#include "vorexcore/ops/op_args.h"

namespace vorex {
class Program;
}

namespace vorex::ops {

/// Changes arguments that have passed all checks. False: they ask for nothing, and no statement runs.
using Reshape = bool (*)(OpArgs&, const Program&);

/// Null for most operations.
Reshape find_reshape(std::string_view operation);

/// A grid with its rows and columns exchanged. Any other value stays as it is.
GameValue transposed(const GameValue& value);

}  // namespace vorex::ops
