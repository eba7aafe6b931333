// The fields that a multiplayer game declares for its players and its host.
#pragma once
#include <cstdint>
#include <map>
#include <mutex>
#include <optional>
#include <span>
#include <string>

#include "vorexcore/exec/program.h"
#include "vorexcore/records/settings.h"
#include "vorexcore/value/object.h"

namespace vorex {

/// An object with each field at the zero of its type; the last of two equal names counts.
GameValue initial_data(std::span<const DataField> fields);

/// Outside a multiplayer game there is one player, in this slot.
constexpr int solo_slot = 1;
/// What HOST or ME is there. A program may set any field; one that was declared takes its type, as in the server.
class SoloRecord : public Object {
public:
    using Object::Object;

    struct Field {
        std::optional<FieldType> type = {};  // none if it wasn't declared
        std::uint64_t version = 0;           // grows with each value
    };
    std::mutex lock;                     // guards what follows, and is held to change a field
    std::map<std::string, Field> known;  // by the name in capitals
};
/// What HOST, ME and VOREXNET hold there at first.
GameValue solo_host();
GameValue solo_player();
GameValue solo_status();

/// Gives a program outside a multiplayer game what the game's settings would have given it: fields that HOST and ME
/// lack yet, and the numbers of VOREXNET.
void declare_solo_data(Program& program, const ProjectSettings& settings);

}  // namespace vorex
