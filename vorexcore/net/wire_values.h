// Game values on their way to the players' clients.
#pragma once
#include "vorexcore/records/outbound.h"
#include "vorexcore/value/value.h"
#include "vorexerror/result.h"

namespace vorex {

/// Fails with a sentence about what can't be sent.
Result<WireArg> value_to_wire(const GameValue& value);

}  // namespace vorex
