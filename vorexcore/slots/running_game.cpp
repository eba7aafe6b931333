#include "vorexcore/slots/running_game.h"

#include <fmt/format.h>

#include "vorexcore/exec/memory_reserve.h"
#include "vorexcore/media/shader.h"
#include "vorexcore/slots/run_program.h"
#include "vorexcore/vorexnet_db/stored_files.h"
#include "vorexcore/world/step_result.h"

namespace vorex {

RunningGame::RunningGame(GameSetup given)
    : setup(std::move(given)),
      state(std::make_shared<NetState>(setup.room, std::make_shared<SpriteWorld>())),
      deliveries(std::make_shared<Deliveries>(setup.store)),
      ticker(*state->world, [this](const StepResult& step) { state->send_step(step); }) {
    keep_memory_reserve();
    // A player finds it among the first messages, however far the host's program has got.
    state->relay(NetState::host_slot, passthrough_shader());
}

static Result<FileOwner> owner_of_files(const NetState& state, ProgramSlot slot) {
    if (slot == NetState::host_slot) return FileOwner{};
    const auto player = state.player_identity(slot);
    if (!player)
        return Failure{
            fmt::format("Player slot {} not registered in NetState; cannot route player-scoped storage", slot)};
    if (player->user_id.empty())
        return Failure{
            fmt::format("Player slot {} has no authenticated player_id; cannot route player-scoped storage", slot)};
    return FileOwner{player->user_id};
}

std::shared_ptr<SlotBridge> RunningGame::seat(Program& program, ProgramSlot slot,
                                              std::shared_ptr<Outbox> client) const {
    auto bridge = std::make_shared<SlotBridge>(state, slot, std::move(client), program.stop);
    equip_program(program, {state->world, bridge, bridge, files_of(slot), state, slot, bridge});
    if (const auto owner = owner_of_files(*state, slot)) {
        program.databases->share(databases.get(owner->player_id));
        program.files->share(writers.get(owner->player_id));
    }
    return bridge;
}

void RunningGame::run(Program& program) {
    if (setup.program) run_program(*setup.program, program, ticker);
}

std::shared_ptr<FileLoader> RunningGame::files_of(ProgramSlot slot) const {
    std::vector<std::shared_ptr<FileLoader>> folders;
    if (setup.storage_dir) folders.push_back(make_folder_loader(*setup.storage_dir));
    folders.push_back(make_folder_loader(setup.game_dir));
    return make_stored_files(setup.store, owner_of_files(*state, slot),
                             slot == NetState::host_slot ? setup.host_quota : setup.player_quota, std::move(folders));
}

}  // namespace vorex
