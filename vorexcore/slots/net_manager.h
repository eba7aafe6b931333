// The running game: the host's program and one for each player, in slots.
#pragma once
#include <chrono>
#include <cstdint>
#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "vorexcore/net/wire/player_gate.h"
#include "vorexcore/records/catalog.h"
#include "vorexcore/slots/game.h"
#include "vorexcore/vorexnet_db/store.h"

namespace vorex {

class NetState;
struct PlayerRecord;

struct GameSetup {
    std::shared_ptr<const LoadedProgram> program;  // none: every program ends at once
    RoomConfig room;
    std::filesystem::path game_dir;
    std::optional<std::filesystem::path> storage_dir;  // only read: what programs save is kept in the store
    std::shared_ptr<ServerStore> store;
    std::optional<std::uint64_t> host_quota, player_quota;  // bytes
    std::shared_ptr<const IapConfig> catalog;               // what the game sells
    bool outlives_host = false;                             // development: the end of the host's program ends nothing
};

/// Hand it to the server state as its `PlayerGate`. Every operation may be called from any thread; those that wait for
/// a program say so.
class NetManager final : public PlayerGate {
public:
    /// Starts the host's program in slot 0.
    explicit NetManager(GameSetup setup);
    /// Stops, if nobody has yet.
    ~NetManager() override;

    std::shared_ptr<JoinedPlayer> admit(const PlayerIdentity& player, std::shared_ptr<Outbox> outbox) override;

    /// False once the host's program has ended and the players have been told, or after stop().
    bool running() const;
    /// Waits until that is so, or the time is up; answers running().
    bool wait(std::chrono::milliseconds longest) const;
    /// Lets nobody in any more, says good-bye to the players, and ends every program. Waits for them.
    void stop();
    // A program may not end: it is inside a long call of its language's library, and others may wait for that.
    /// Saves what all have open in the engine, as their ends would. Waits for the store.
    void save_open_files();
    /// The log names those whose own file objects still hold something.
    void name_unsaved_files() const;

    /// An administrator's words: to every client, and to every program as the event "OnServerBroadcast". Answers how
    /// many players got them.
    std::size_t broadcast(std::string_view message, std::string_view kind = "system");
    /// An administrator sends a player away. False: nobody is there, or it is the host. Doesn't wait.
    bool kick(std::uint8_t slot);
    /// Asks every player's program to end; each client hears of its program's end. Doesn't wait.
    void stop_player_programs();

    /// Who plays under that id, if they haven't been here for longer than that. Without a limit, anybody counts.
    std::optional<PlayerRecord> find_player(std::string_view user_id,
                                            std::optional<std::chrono::milliseconds> longest) const;

    // What was paid or paid back, for the program of the buyer if they are here. Neither waits.
    void record_purchase_for_player(std::string_view user_id, std::string_view product_id, bool mark_owned);
    void revoke_purchase_for_player(std::string_view user_id, std::string_view product_id, std::string_view reason);

    NetState& state() const;

private:
    class Slots;
    const std::unique_ptr<Slots> slots;
};

}  // namespace vorex
