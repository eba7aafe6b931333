// What statements may set on an instrument and on a layer. Only what they name changes, also inside a group.
#pragma once
#include "vorexaudio-protocol/instruments.h"
#include "vorexcore/host/statement.h"

namespace vorex {

// After a failure the copy that they were given is half changed.
Result<> apply_settings(Call& call, InstrumentDefinition& instrument);
Result<> apply_settings(Call& call, InstrumentLayer& layer);

}  // namespace vorex
