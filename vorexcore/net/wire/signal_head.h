// As much of a player's signal as the network thread reads.
#pragma once
#include "vorexrecord/record.h"

namespace vorex {

/// A `PlayerSignalProto` without its arguments. Decoded they can take forty times their bytes, so they wait as they
/// came.
struct SignalHead {
    RECORD(SignalHead)
    std::string name;
    int32_t target = 0;
};

}  // namespace vorex
