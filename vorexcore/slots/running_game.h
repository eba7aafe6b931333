// What all slots of a game have in common.
#pragma once
#include <chrono>
#include <memory>
#include <optional>
#include <string>

#include "vorexchannel/in_common.h"
#include "vorexcore/exec/databases.h"
#include "vorexcore/exec/files.h"
#include "vorexcore/exec/program.h"
#include "vorexcore/net/net_state.h"
#include "vorexcore/slots/deliveries.h"
#include "vorexcore/slots/farewells.h"
#include "vorexcore/slots/net_manager.h"
#include "vorexcore/slots/slot_bridge.h"
#include "vorexcore/world/ticker.h"

namespace vorex {

/// The world moves from the making of this to its end.
class RunningGame {
public:
    /// How long clients have to read that a program has ended, before their connection does.
    static constexpr std::chrono::milliseconds last_words{150};

    explicit RunningGame(GameSetup setup);

    /// Makes a new program that of a slot in the multiplayer state. The host has no client.
    std::shared_ptr<SlotBridge> seat(Program& program, ProgramSlot slot, std::shared_ptr<Outbox> client) const;
    /// Returns when the program has ended, with all its threads.
    void run(Program& program);

    const GameSetup setup;
    const std::shared_ptr<NetState> state;
    const std::shared_ptr<Deliveries> deliveries;
    Farewells farewells;

private:
    std::shared_ptr<FileLoader> files_of(ProgramSlot slot) const;

    /// By the player's user id, as they may have two windows, or an old connection that still counts.
    mutable InCommon<std::optional<std::string>, DatabaseHandles::Shared> databases;
    mutable InCommon<std::optional<std::string>, FileHandles::Writers> writers;
    WorldTicker ticker;
};

}  // namespace vorex
