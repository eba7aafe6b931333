// Events that a player's client fires in a program on the server, with their arguments.
#pragma once
#include "vorexrecord/record.h"

namespace vorex {

struct SignalValueProto;
struct SignalObjectEntry;

struct Coord2DProto {
    RECORD(Coord2DProto)
    double x = 0, y = 0;
};

struct SignalArrayProto {
    RECORD(SignalArrayProto)
    std::vector<SignalValueProto> items;
};

struct SignalObjectProto {
    RECORD(SignalObjectProto)
    std::vector<SignalObjectEntry> entries;
};

struct SignalCoordsProto {
    RECORD(SignalCoordsProto)
    std::vector<Coord2DProto> coords;
};

/// Without a member it is INTEGER 0.
struct SignalValueProto {
    UNION(SignalValueProto, int64_t, double, std::string, Coord2DProto, SignalArrayProto, SignalObjectProto,
          SignalCoordsProto)
};

/// An entry without a value is left out of the object; a repeated key takes the later value.
struct SignalObjectEntry {
    RECORD(SignalObjectEntry)
    std::string key;
    std::optional<SignalValueProto> value;
};

/// `target` 1 is the host program in slot 0, any other number the sender's own program.
struct PlayerSignalProto {
    RECORD(PlayerSignalProto)
    std::string name;
    int32_t target = 0;
    std::vector<SignalValueProto> args;
};

}  // namespace vorex
