// Where a program on the server draws, sounds and reports: between it and the players' clients.
#pragma once
#include <atomic>
#include <memory>
#include <mutex>

#include "vorexaudio-protocol/channel.h"
#include "vorexcore/exec/system.h"
#include "vorexcore/net/net_state.h"
#include "vorexgfx-protocol/channel.h"

namespace vorex {

/// Sprites and shaders go to all who see them, everything else to the slot's own client; the host has none. Requests
/// are answered at once, as if all went well. Only INPUT waits for the client, and for a moment MUSICLENGTH and
/// MUSICPOSITION.
class SlotBridge final : public GraphicsBackend, public AudioBackend, public SystemChannel {
public:
    SlotBridge(std::shared_ptr<NetState> net, ProgramSlot slot, std::shared_ptr<Outbox> client,
               std::stop_token program_stop);

    Result<> send(GfxCommand command) override;
    Result<GfxEvent> send_blocking(GfxCommand command, const std::stop_token& stop) override;

    /// The host's sounds go to every player, a player's to their own client.
    Result<> send(AudioCommand command) override;
    Result<AudioEvent> send_blocking(AudioCommand command, const std::stop_token& stop) override;

    void send(const ProgramError& error) override;
    void send_end(std::uint32_t code) override;
    /// Of the first end that the program reported; 0 without one.
    std::uint32_t exit_code() const;

    /// Brings what the client answers.
    GfxChannel screen;
    void heard_from_speakers(AudioEvent event);

private:
    /// What the program sends its own player is never dropped: it goes no faster than they read.
    void wait_for_client();
    void put(const GfxCommand& command);
    void open_frame();

    const std::shared_ptr<NetState> net;
    const ProgramSlot slot;
    const std::shared_ptr<Outbox> client;
    const std::stop_token program_stop;

    std::atomic<bool> frame_waits = false;  // it begins with the first thing that is drawn in it
    AudioChannel speakers;
    // A client that leaves a question about its music unanswered is asked no more until an answer comes after all.
    std::atomic<std::uint64_t> music_answers = 1, music_answers_before_silence = 0;
    mutable std::mutex lock;  // guards what follows
    std::optional<std::uint32_t> code;
};

}  // namespace vorex
