#include "vorexcore/slots/net_manager.h"

#include <malloc.h>

#include <condition_variable>
#include <exception>
#include <functional>
#include <list>
#include <thread>

#include "vorexcore/exec/files.h"
#include "vorexcore/exec/memory_reserve.h"
#include "vorexcore/exec/thread_reserve.h"
#include "vorexcore/net/wire/log_text.h"
#include "vorexcore/slots/player_slot.h"
#include "vorexerror/log.h"

namespace vorex {

using namespace std::chrono_literals;
using Reason = PlayerSlot::Reason;

/// The threads of the programs: the host's, one for each player, and a keeper who joins those that have ended.
class NetManager::Slots {
public:
    explicit Slots(GameSetup setup) : game(std::move(setup)) {
        game.seat(host, NetState::host_slot, nullptr);
        host_thread = std::jthread([this] { run_host(); });
    }

    std::shared_ptr<PlayerSlot> admit(const PlayerIdentity& identity, const std::shared_ptr<Outbox>& outbox);
    void stop();

    std::vector<std::shared_ptr<PlayerSlot>> players() const {
        std::vector<std::shared_ptr<PlayerSlot>> all;
        std::lock_guard hold(lock);
        for (const Seat& seat : seats)
            if (!seat.is_empty) all.push_back(seat.player);
        return all;
    }
    /// All of that user who aren't leaving, in the order of their slots. An empty id finds nobody.
    std::vector<std::shared_ptr<PlayerSlot>> players_of(std::string_view user_id) const {
        std::vector<std::shared_ptr<PlayerSlot>> all = players();
        std::erase_if(
            all, [&](const auto& one) { return user_id.empty() || one->user_id != user_id || one->ending_since(); });
        std::ranges::sort(all, {}, &PlayerSlot::slot);
        return all;
    }
    std::shared_ptr<PlayerSlot> player(ProgramSlot slot) const {
        for (const auto& one : players())
            if (one->slot() == slot) return one;
        return nullptr;
    }
    /// Those that haven't ended.
    std::vector<std::shared_ptr<Program>> programs() {
        std::vector<std::shared_ptr<Program>> all{{std::shared_ptr<void>(), &host}};
        for (const auto& one : players())
            if (auto program = one->running_program()) all.push_back(std::move(program));
        return all;
    }
    /// `tell` gives false when the buyer is leaving.
    void tell_buyer(std::string_view operation, std::string_view row, std::string_view user_id,
                    std::string_view product_id, const std::function<bool(PlayerSlot&)>& tell) const;

    RunningGame game;
    StopSignal over;  // the host's program has ended and the players know

private:
    struct Seat {
        std::shared_ptr<PlayerSlot> player;
        std::thread thread = {};
        bool is_empty = false;  // nothing is left but to join the thread
        bool was_named = false;
    };

    void run_host();
    void wait_for_saves(const PlayerSlot& newcomer);
    void hand_on(const PlayerSlot& leaver) const;
    void run_player(Seat& seat);
    void end_game();
    void keep(const std::stop_token& stop);

    Program host;
    std::once_flag game_ended, stopped;

    mutable std::mutex lock;  // guards the next two
    std::list<Seat> seats;
    bool is_closed = false;
    std::condition_variable_any emptied;

    std::jthread keeper{[this](const std::stop_token& stop) { keep(stop); }};
    std::jthread host_thread;
};

/// False: there wasn't even memory for that.
template <class Work>
static bool attempt(const Work& work) noexcept try {
    work();
    return true;
} catch (const std::exception&) { return false; }

// ---- the host ----

void NetManager::Slots::run_host() {
    attempt([&] { game.run(host); });
    say("[VorexNet] Player {} program finished", NetState::host_slot);
    if (game.setup.outlives_host) return;
    if (!over.stopped()) say("[VorexNet] The host's program has ended, and the game with it");
    end_game();
    if (channel_wait(RunningGame::last_words, over)) say("[VorexNet] Initiating shutdown");
    over.stop();
}

void NetManager::Slots::end_game() {
    std::call_once(game_ended, [&] {
        {
            std::lock_guard hold(lock);
            is_closed = true;
        }
        const auto last = encode_outbound_message({OutboundMessage::NetProgramTerminated{"Host program finished"}});
        for (const auto& player : players())
            if (!player->ending_since()) player->outbox->put_or_warn(last);
    });
}

void NetManager::Slots::stop() {
    std::call_once(stopped, [&] {
        end_game();
        over.stop();
        host.kill();
        // All are seen off before the first goes, or they would hear of each other's leaving.
        const auto all = players();
        for (const auto& player : all)
            if (!player->ending_since()) player->outbox->close(websocket::going_away);
        for (const auto& player : all) player->end(Reason::game_over);
        host_thread.join();
        std::unique_lock hold(lock);
        emptied.wait(hold, [&] { return seats.empty(); });
    });
}

// ---- the players ----

std::shared_ptr<PlayerSlot> NetManager::Slots::admit(const PlayerIdentity& identity,
                                                     const std::shared_ptr<Outbox>& outbox) {
    // A page that is reloaded comes back before its old program has ended, which a purchase can put off for 5 s.
    constexpr auto patience = 7s;
    NetState& state = *game.state;
    if (!keep_thread_reserve()) {
        warn("[NetManager] Warning: the system grants no more threads, so nobody else can join");
        return nullptr;
    }
    game.farewells.wait();
    const auto slot = state.add_player(identity, outbox, patience);
    if (!slot) return nullptr;
    say("[NetManager] Adding player '{}' at slot {}", log_text(identity.name), *slot);
    try {
        auto player = std::make_shared<PlayerSlot>(game, *slot, identity.sub, outbox);
        const std::lock_guard hold(lock);
        if (is_closed) {
            state.send_join_messages(*slot);
            outbox->put(encode_outbound_message({OutboundMessage::NetProgramTerminated{"Host program finished"}}));
            outbox->close(websocket::going_away);
            player->end(Reason::game_over);
            state.remove_player(*slot);
            player->free_program();
            return player;
        }
        Seat& seat = seats.emplace_back(Seat{player});  // first: whoever hears that they have joined can be found
        try {
            seat.thread = start_thread([this, &seat] { run_player(seat); });
        } catch (const std::system_error&) {
            seats.pop_back();
            throw;
        }
        return player;
    } catch (const std::exception& fault) {
        warn("[NetManager] Error: no program can be started for slot {}: {}", *slot, fault.what());
        state.remove_player(*slot);
        return nullptr;
    }
}

/// A page that is reloaded is back before its old program has saved the files that the new one will read.
void NetManager::Slots::wait_for_saves(const PlayerSlot& newcomer) {
    const auto is_saving = [&](const Seat& seat) {
        return !seat.is_empty && seat.player->user_id == newcomer.user_id && seat.player->is_stopping();
    };
    std::unique_lock hold(lock);
    emptied.wait(hold, newcomer.stopped(), [&] { return std::ranges::none_of(seats, is_saving); });
}

/// What a player has bought, and this program didn't get to, is for the one in their other window.
void NetManager::Slots::hand_on(const PlayerSlot& leaver) const {
    if (!game.setup.catalog) return;
    for (const auto& other : players_of(leaver.user_id))
        if (other->hand_over_consumables(*game.deliveries)) return;
}

void NetManager::Slots::run_player(Seat& seat) {
    const ProgramSlot slot = seat.player->slot();
    const bool was_seen_off = attempt([&] {
        game.state->send_join_messages(slot);
        wait_for_saves(*seat.player);
        seat.player->play(game);
        say("[VorexNet] Player {} program finished", slot);
        hand_on(*seat.player);
    });
    if (!was_seen_off) {
        attempt([&] { seat.player->end(Reason::program_ends); });
        attempt([&] { seat.player->outbox->close(websocket::internal_error); });
    }
    // The seat is given up first, so that never two have the same slot. The keeper waits for the rest.
    {
        std::lock_guard hold(lock);
        seat.is_empty = true;
    }
    emptied.notify_all();
    while (!attempt([&] { game.state->remove_player(slot); })) {
        seat.player->free_program();
        std::this_thread::sleep_for(100ms);  // others may have to end, too
    }
    attempt([&] { say("[VorexNet] Player slot {} interpreter cleaned up; slot is free for rejoin", slot); });
}

void NetManager::Slots::keep(const std::stop_token& stop) {
    constexpr auto patience = 10s;
    std::unique_lock hold(lock);
    while (!stop.stop_requested()) {
        const auto empty = [&] { return std::ranges::find(seats, true, &Seat::is_empty); };
        if (emptied.wait_for(hold, stop, 1s, [&] { return empty() != seats.end(); })) {
            const auto seat = empty();
            hold.unlock();
            seat->thread.join();
            seat->player->free_program();  // a large one takes its time
            seat->player.reset();
            keep_memory_reserve();
            hold.lock();
            seats.erase(seat);
            emptied.notify_all();
            if (seats.empty()) {  // the allocator keeps hundreds of megabytes of a busy game
                hold.unlock();
                malloc_trim(0);
                hold.lock();
            }
        }
        keep_thread_reserve();  // the host may have used some of it
        for (Seat& seat : seats) {
            const auto since = seat.is_empty || seat.was_named ? std::nullopt : seat.player->ending_since();
            if (!since || PlayerSlot::Clock::now() < *since + patience) continue;
            seat.was_named = true;
            warn(
                "[NetManager] Warning: the program of slot {} has not stopped after {} s; the slot stays taken "
                "until it has",
                seat.player->slot(), patience.count());
        }
    }
}

void NetManager::Slots::tell_buyer(std::string_view operation, std::string_view row, std::string_view user_id,
                                   std::string_view product_id, const std::function<bool(PlayerSlot&)>& tell) const {
    for (const auto& buyer : players_of(user_id)) {
        if (tell(*buyer)) return;
        warn("[NetManager] {}: slot {} has no ctx (race during disconnect? skipping)", operation, buyer->slot());
    }
    warn(
        "[NetManager] {}: no live slot for user_id={} (product={}). DB row is {}; in-memory hydration will catch up on "
        "the player's next join.",
        operation, log_text(user_id), log_text(product_id), row);
}

// ---- what the server asks for ----

NetManager::NetManager(GameSetup setup) : slots(std::make_unique<Slots>(std::move(setup))) {}
NetManager::~NetManager() { stop(); }

NetState& NetManager::state() const { return *slots->game.state; }

std::shared_ptr<JoinedPlayer> NetManager::admit(const PlayerIdentity& player, std::shared_ptr<Outbox> outbox) {
    return slots->admit(player, outbox);
}

bool NetManager::running() const { return !slots->over.stopped(); }
bool NetManager::wait(std::chrono::milliseconds longest) const { return channel_wait(longest, slots->over); }
void NetManager::stop() { slots->stop(); }

void NetManager::save_open_files() {
    for (const auto& program : slots->programs()) program->save_open_files(true);
}

void NetManager::name_unsaved_files() const {
    for (const auto& program : slots->programs()) {
        const auto player = state().player_identity(program->slot);
        for (const std::string& file : program->files->noted_files())
            warn(
                "[NetManager] Warning: '{}' of player '{}' (slot {}, id: {}) is lost: it was still open in a program "
                "that can't be stopped",
                log_text(file), log_text(player ? player->name : ""), program->slot,
                log_text(player ? player->user_id : ""));
    }
}

std::size_t NetManager::broadcast(std::string_view message, std::string_view kind) {
    const auto encoded =
        encode_outbound_message({OutboundMessage::ServerBroadcast{std::string(message), std::string(kind)}});
    std::size_t reached = 0;
    for (const auto& player : slots->players()) {
        if (player->ending_since()) continue;
        const Outbox::Put put = player->outbox->put(encoded);
        reached += put == Outbox::Put::queued;
        if (put == Outbox::Put::dropped)
            warn("[NetManager] Warning: buffer full for slot {}, dropping broadcast message", player->slot());
    }
    state().queue_server_event({"OnServerBroadcast", {message, kind}});
    return reached;
}

bool NetManager::kick(std::uint8_t slot) {
    if (slot == NetState::host_slot) warn("[NetManager] Warning: Cannot remove headless host (slot 0)");
    const auto player = slots->player(slot);
    return player && player->end(Reason::kicked);
}

void NetManager::stop_player_programs() {
    for (const auto& player : slots->players()) player->end(Reason::program_ends);
}

std::optional<PlayerRecord> NetManager::find_player(std::string_view user_id,
                                                    std::optional<std::chrono::milliseconds> longest) const {
    for (const auto& player : slots->players_of(user_id))
        if (!longest || PlayerSlot::Clock::now() - player->since <= *longest)
            return state().player_identity(player->slot());
    return std::nullopt;
}

void NetManager::record_purchase_for_player(std::string_view user_id, std::string_view product_id, bool mark_owned) {
    slots->tell_buyer("record_purchase_for_player", "persisted", user_id, product_id, [&](PlayerSlot& buyer) {
        return mark_owned ? buyer.tell_of_purchase(product_id, true, "")
                          : buyer.hand_over_consumables(*slots->game.deliveries);
    });
}

void NetManager::revoke_purchase_for_player(std::string_view user_id, std::string_view product_id,
                                            std::string_view reason) {
    slots->tell_buyer("revoke_purchase_for_player", "already deleted", user_id, product_id,
                      [&](PlayerSlot& buyer) { return buyer.tell_of_purchase(product_id, false, reason); });
}

}  // namespace vorex
