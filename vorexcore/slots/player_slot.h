// One player in the game, from their admission until their slot is free again.
#pragma once
#include <chrono>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

#include "vorexcore/net/wire/player_gate.h"
#include "vorexcore/slots/running_game.h"
#include "vorexerror/log_limit.h"

namespace vorex {

/// The connection may hold this for longer than the slot is the player's: from then on it reaches nobody.
class PlayerSlot final : public JoinedPlayer, public std::enable_shared_from_this<PlayerSlot> {
public:
    using Clock = std::chrono::steady_clock;
    enum class Reason : std::uint8_t { program_ends, player_left, kicked, game_over };

    /// For a player who has just been given a slot in the multiplayer state.
    PlayerSlot(const RunningGame& game, ProgramSlot slot, std::string user_id, std::shared_ptr<Outbox> outbox);

    std::uint8_t slot() const override { return number; }
    void received(InboundMessage message) override;
    void received(SignalHead signal, std::string_view payload) override;
    void left() override;

    /// Runs the player's program and says good-bye. Afterwards nothing of the player is left but their record.
    void play(RunningGame& game);
    /// Once it has been played. The connection may be the last to let go of the rest, and has no time for this.
    void free_program();
    /// None once it is free.
    std::shared_ptr<Program> running_program() const;
    /// Stops the program and tells the others that the player goes. The first reason counts: false for a later one.
    /// Doesn't wait for the program.
    bool end(Reason reason);
    /// Since when the program should have stopped.
    std::optional<Clock::time_point> ending_since() const;
    /// For whatever reason; it may still have to save its files.
    bool is_stopping() const { return program->is_ending(); }
    std::stop_token stopped() const { return program->stop; }

    /// Notes in the program's list whether the player owns the product, and fires its event "purchase" with that and
    /// the message. False: the player is leaving.
    bool tell_of_purchase(std::string_view product_id, bool owned, std::string_view message);
    /// Fires that event for each consumable that the player has paid for and no program has dealt with. False: as
    /// above.
    bool hand_over_consumables(Deliveries& deliveries);

    const std::shared_ptr<Outbox> outbox;
    const std::string user_id;
    const Clock::time_point since = Clock::now();

private:
    void load_purchases(const RunningGame& game);
    void log_sound_fault(const AudioEvent& event);
    void tell(OutboundMessage message);

    const std::shared_ptr<NetState> state;
    const ProgramSlot number;
    std::shared_ptr<Program> program = std::make_shared<Program>();
    const std::shared_ptr<SlotBridge> bridge;
    const std::shared_ptr<InputState> input;
    const std::shared_ptr<SlotQueue> events, events_of_host;
    const std::shared_ptr<Farewells::Line> farewells;
    StopSignal connection_over;
    LogLimit dropped_signals, unloaded_sounds, sound_faults;  // of the network thread

    std::mutex leaving;  // until the others know, so that the slot isn't free before

    // Held while something is passed on in the slot's name, so that nothing reaches the next player in it. The
    // network's thread takes it, so nothing but queues is touched meanwhile.
    mutable std::mutex lock;
    struct End {
        Reason reason;
        Clock::time_point since;
    };
    std::optional<End> ended;
    std::map<std::string, bool, std::less<>> told_purchases;  // whether the player owns them, by the latest news
};

}  // namespace vorex
