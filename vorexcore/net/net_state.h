// What all programs of a running game agree on: who plays, in which room, the shared data; and who hears of what.
//
// Any thread may call any operation. None runs game code, and none waits unless it says so.
#pragma once
#include <array>
#include <atomic>
#include <bitset>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <shared_mutex>
#include <stop_token>
#include <string>
#include <string_view>
#include <thread>
#include <vector>

#include "vorexchannel/fair_mutex.h"
#include "vorexchannel/queue.h"
#include "vorexcore/net/room_config.h"
#include "vorexcore/net/room_scenes.h"
#include "vorexcore/net/shared_fields.h"
#include "vorexcore/net/slot_queue.h"
#include "vorexcore/net/view.h"
#include "vorexcore/net/wire/frame.h"
#include "vorexcore/net/wire/outbox.h"
#include "vorexcore/records/claims.h"
#include "vorexcore/world/sprite_world.h"

namespace vorex {

struct PlayerRecord {
    ProgramSlot slot = 0;
    std::string name, user_id;
    std::string room;  // "": in no room
    bool is_host = false;
    bool connected = true;  // false while the player leaves
    std::shared_ptr<const SharedFields> data = {};
};

/// Whom a message is for. Players are in a room when theirs has exactly that name.
struct Address {
    enum Kind : std::uint8_t { everyone, everyone_but, player, room } kind = everyone;
    ProgramSlot slot = 0;
    std::string name = {};
    std::shared_ptr<const SharedFields> of = {};  // the player's, or it would reach whoever has their slot by then

    static Address only(const PlayerRecord& one) { return {player, one.slot, {}, one.data}; }
    static Address all_but(ProgramSlot slot) { return {everyone_but, slot}; }
    static Address in_room(std::string name) { return {room, 0, std::move(name)}; }
    bool reaches(const PlayerRecord& player) const {
        switch (kind) {
            case everyone: return true;
            case everyone_but: return player.slot != slot;
            case Address::player: return player.slot == slot && player.data == of;
            case room: return player.room == name;
        }
        return false;
    }
};

class NetState {
public:
    static constexpr ProgramSlot host_slot = 0;

    /// The host is there from the start.
    NetState(RoomConfig config, std::shared_ptr<SpriteWorld> world);
    ~NetState();

    const RoomConfig config;
    const std::shared_ptr<SpriteWorld> world;
    /// Grows with the tick rate, from 1 on.
    std::uint64_t tick() const;

    // ---- players: players.cpp ----

    /// Gives the player the lowest free slot, with a queue for events and the box for messages; none when all are
    /// taken. Waits for a slot that is being emptied, but not longer than that.
    std::optional<ProgramSlot> add_player(const PlayerIdentity& player, std::shared_ptr<Outbox> outbox,
                                          std::chrono::milliseconds patience = {});
    /// Tells the newcomer's client all that it must know; then follows what was sent meanwhile.
    void send_join_messages(ProgramSlot slot);
    /// The player only stays until something of theirs is saved: whoever finds the game full waits for the slot.
    void expect_departure(ProgramSlot slot);
    /// The player starts to leave: nobody waits for them any more. False: they aren't there, or are leaving already.
    bool disconnect_player(ProgramSlot slot);
    /// Their program has ended: takes away all that was theirs and frees the slot.
    void remove_player(ProgramSlot slot);

    // Copies, in the order of the slots.
    std::vector<PlayerRecord> player_records() const;
    std::optional<PlayerRecord> player_identity(ProgramSlot slot) const;
    std::string player_room(ProgramSlot slot) const;
    std::size_t connected_count() const;  // without the host
    /// Whoever has left the slot since then, as they were. Whoever has it now counts only a second after that.
    std::optional<PlayerRecord> departed_player(ProgramSlot slot, std::chrono::steady_clock::time_point since) const;

    // ---- rooms: rooms.cpp ----

    /// The player goes there, with those of their sprites that were in the old room. Everyone is told what they now
    /// see or no longer see.
    void set_room(ProgramSlot slot, const std::string& room);
    /// The world has a sprite in another room now: it goes for those who lose sight of it, and comes for those who gain
    /// it.
    void sprite_changed_room(SpriteId sprite, std::string_view before);

    // Layers and maps are the host's; the room "_global" stands for all.

    /// Sends a command about a layer to the players in the room, and keeps it for those who come later.
    void send_layer_command(const std::string& room, const GfxCommand& command);
    /// The same for all commands that put a map on a layer. Whoever asks meanwhile gets the old map or the new one.
    void record_room_mount(const std::string& room, std::uint8_t layer, const std::shared_ptr<const TileMap>& map,
                           const std::vector<GfxCommand>& commands);
    std::shared_ptr<const TileMap> room_map(const std::string& room, std::uint8_t layer) const;
    LayerState room_layer_settings(const std::string& room, std::uint8_t layer) const;
    void clear_tilemap_records();        // RESET LAYERS, for every room and every player
    void push_room_tilemaps(bool fast);  // BEGIN SCENE
    /// END SCENE: players get back what their rooms showed before.
    void pop_room_tilemaps();

    // ---- shared data: data.cpp ----

    const SharedFields& host_data() const { return host_fields; }
    // Clients hear of a change at once, but only so often as the tick rate says. Nobody hears of what is written to a
    // player who isn't there, or has left since `found`.
    SharedFields::Set set_player_field(
        ProgramSlot slot, std::string_view field, const GameValue& value, const SharedWriter* writer = nullptr,
        std::chrono::steady_clock::time_point found = std::chrono::steady_clock::time_point::max());
    SharedFields::Set set_host_field(std::string_view field, const GameValue& value,
                                     const SharedWriter* writer = nullptr);

    // ---- events: events.cpp ----

    /// Dropped where no program reads.
    void push_slot_event(ProgramSlot slot, SlotEvent event);
    /// A copy for every program.
    void queue_server_event(const SlotEvent& event);
    /// The queue that the slot's program reads; none for an empty slot.
    std::shared_ptr<SlotQueue> queue(ProgramSlot slot) const;

    // The ids of the program's CALL PLAYER handlers.
    void add_player_handler(ProgramSlot slot, std::string id);
    void remove_player_handler(ProgramSlot slot, const std::string& id);
    std::vector<std::string> player_handlers(ProgramSlot slot) const;

    /// An acknowledgement that a statement waits for, from the slot's program or its client.
    std::uint64_t register_pending(ProgramSlot slot, bool from_client);
    void ack_pending(ProgramSlot slot, bool from_client, std::uint64_t id);
    /// Waits for it, for the player to leave, or for a stop; then it is forgotten.
    void wait_pending(std::uint64_t id, const std::stop_token& stop);

    // ---- to the players' clients: broadcast.cpp ----

    void broadcast(const Address& to, const OutboundMessage& message);
    /// An event for clients. They hear of changed data first, so that its handler sees what it speaks of; others wait.
    void send_client_signal(const Address& to, OutboundMessage::ClientSignal signal);
    /// For what a program tells its own player, which must not be lost: waits until they have read most of it.
    void wait_for_client(ProgramSlot slot, const std::stop_token& stop) const;
    /// Sends what a program does with sprites and shaders to all who see it. Answers what is left of the command, which
    /// concerns the program's own player alone. `before` is called first, unless it says nothing new of a sprite.
    std::optional<GfxCommand> relay(ProgramSlot program, GfxCommand command, const std::function<void()>& before = {});
    /// What has moved and changed in a step of the world.
    void send_step(const StepResult& step);

private:
    struct Player {
        PlayerRecord record;
        std::shared_ptr<SharedFields> fields;
        std::shared_ptr<Outbox> outbox;  // none for the host
        std::shared_ptr<View> view;
        std::shared_ptr<SlotQueue> queue;
        std::set<std::string> handlers;
        bool is_expected_to_go = false;
    };
    struct Departure {
        std::chrono::steady_clock::time_point time{};
        PlayerRecord player;
        std::shared_ptr<SharedFields> fields;
    };
    struct Pending {
        ProgramSlot slot;
        bool from_client;
        Queue<bool> done{1};
    };
    /// Who sees what, for use without the lock.
    struct Spectator {
        ProgramSlot slot;
        std::string room;
        std::shared_ptr<View> view;
    };
    struct News;
    /// Shared data that has changed, and when clients may hear of that kind again.
    struct Change {
        bool waits = false;
        std::chrono::steady_clock::time_point next{};
        std::chrono::steady_clock::time_point rests_until{};  // if it was large the last time
        std::bitset<256> heard;      // the players who know already, since they got an event meanwhile
        std::shared_ptr<News> news;  // what the others will hear; none until somebody does

        bool is_large() const { return rests_until != std::chrono::steady_clock::time_point(); }
        std::chrono::steady_clock::time_point due() const { return std::max(next, rests_until); }
    };
    /// News that have their places in the players' boxes, and are still to be written.
    struct Telling {
        Change& kind;
        std::shared_ptr<News> news;
        LateMessage message = {};
    };

    const Player* find(ProgramSlot slot) const;  // under the lock, as the next one
    bool is_departed(ProgramSlot slot, std::chrono::steady_clock::time_point since) const;
    /// Somebody has come or gone: what says so keeps its place among the messages that list all players.
    void tell_clients_of(ProgramSlot slot, const OutboundMessage& message);
    /// For the programs' CALL PLAYER handlers. Each makes its own object of the record, if it has any.
    void tell_of_player(const PlayerRecord& player);
    void end_pending(ProgramSlot slot);

    /// Which players get a command.
    using Recipients = std::function<bool(const PlayerRecord&)>;
    static Recipients all_in(std::string_view room) {
        return [room](const PlayerRecord& player) { return Audience::in_room(room, player.room); };
    }
    static Recipients only(ProgramSlot slot) {
        return [slot](const PlayerRecord& player) { return player.slot == slot; };
    }
    std::vector<Spectator> spectators() const;

    /// Each player is told places as they see them.
    void send_graphics(const Recipients& to, const GfxCommand& command);
    /// What a program has done with a sprite.
    void tell_of_sprite(SpriteId sprite, GfxCommand command, const std::function<void()>& before);
    void tell_of_particle(SpriteId sprite, GfxCommand command, const std::function<void()>& before);
    static GfxCommand together(std::vector<GfxCommand> commands);

    // Whoever calls these three holds `telling`. All others that need it take it themselves.
    void hide_sprites(const Recipients& from, std::span<const SpriteId> sprites);
    /// The whole of them, for players who don't see them.
    void show_sprites(const Recipients& to, std::span<const SpriteId> sprites);
    bool change_room(ProgramSlot slot, const std::string& room);  // false: they have gone

    void show_again(const Recipients& to, std::span<const SpriteId> sprites);
    void show_again_after(const GfxCommand& command, const Recipients& to);

    void relay_shader(ProgramSlot program, const GfxCommand& command);
    bool has_shaders(ProgramSlot player) const;  // on layers, where others see them, too
    /// Each of these players gets what `change` makes of the layers in their room, or of the room that they are in.
    void change_scenes(const Recipients& whose, const std::function<void()>& change);
    /// A program scrolls its player's layers, or makes them anew.
    void relay_layers(ProgramSlot program, const GfxCommand& command, const std::function<void()>& before);
    /// The host does that to a room's. `record` is called before anybody can ask for the layers.
    void change_layers(const std::string& room, std::span<const GfxCommand> commands,
                       const std::function<void()>& record);
    /// Before the first scroll. What is being sent without a look at the views has been sent afterwards.
    void expect_cameras();
    /// A program scrolls a layer of its player's.
    void scroll(ProgramSlot program, View& view, const GfxCommand::SetScroll& to, const std::function<void()>& before);
    /// Where the sprites of scrolled layers are on that player's screen now.
    void tell_places(ProgramSlot slot, std::vector<View::Scrolled> scrolled);
    SharedMessage places_on_layer(std::uint8_t layer, Point2F scrolled_to, ProgramSlot slot,
                                  std::string_view room) const;

    bool somebody_packs() const;  // under the lock
    SharedMessage message_for_all(const GfxCommand& command) const;
    /// Ready for everybody who will get it; none if that is nobody. To be called before a lock is taken.
    SharedMessage message_for(const Address& to, const OutboundMessage& message) const;
    void put(const Address& to, const SharedMessage& message);

    std::shared_ptr<News> news_of_all() const;
    /// All data as it is now. From here on the newcomer hears of its changes.
    SharedMessage data_for_newcomer(ProgramSlot slot);
    void changed(Change& kind);
    Telling tell(Change& kind, const Address& to);  // under `sending`, as the next one
    std::vector<Telling> tell_what_is_due();
    void write(std::vector<Telling> all);
    void send_waiting(const std::stop_token& stop);

    const std::chrono::steady_clock::time_point started = std::chrono::steady_clock::now();
    SharedFields host_fields;

    // Taken in this order, and a player's view last. Only under the first may the world be asked.
    FairMutex telling;  // from asking how a sprite is, or who sees it, until players have been told
    FairMutex sending;  // keeps messages about the shared data in order
    mutable std::shared_mutex lock;

    Change player_changes, host_changes;  // guarded by `sending`, as the next one
    std::bitset<256> listeners;           // the players who know the data as it was when they came
    std::condition_variable_any changes;

    std::map<ProgramSlot, Player> players;
    std::array<Departure, 256> departures;  // the last one from each slot
    std::condition_variable_any slot_freed;
    std::atomic<bool> has_cameras = false;  // until a player scrolls, nobody's view needs looking at or locking
    RoomScenes scenes;
    std::map<std::string, SharedMessage> shaders;  // the last `CreateShader` of each name

    std::mutex pending_lock;
    std::map<std::uint64_t, std::shared_ptr<Pending>> pending;
    std::uint64_t last_pending = 0;

    std::jthread sender;  // of changes that had to wait
};

}  // namespace vorex
