// A running game whose clients are outboxes, played step by step.
#pragma once
#include <gtest/gtest.h>

#include <map>
#include <memory>
#include <string>
#include <vector>

#include "tests/support/scratch.h"
#include "vorexcore/net/net_state.h"
#include "vorexcore/slots/net_manager.h"

namespace vorex {

/// Takes the first WebSocket message off what an outbox gives: its payload, and a command if it is about graphics.
struct SentMessage {
    websocket::Opcode kind;
    std::string_view payload;
    std::optional<GfxCommand> graphics = {};
};
SentMessage take_message(std::string_view& bytes);

/// What a player is sent, in short: `MoveSprite 7 (30, 40)`, `Toast("hi", 5.0)`, `host {"MODE$":""}`.
class Listening {
public:
    /// The messages since the last look, up to the first that begins with `last` and with it, joined by "; ".
    std::string until(std::string_view last);

    const std::shared_ptr<Outbox> outbox = std::make_shared<Outbox>([] {});
    std::shared_ptr<JoinedPlayer> player;

private:
    std::vector<std::string> heard;
};

/// The game has room for three players, each with a `score`, and a `mode$` and a `board` of the host.
class Party {
public:
    /// All programs run `common`, then wait for events. The `steps` are SUBs that `run` lets one of them call.
    explicit Party(const std::string& common, const std::vector<std::string>& steps = {},
                   const std::string& settings = "TICK RATE 20");
    ~Party();

    /// Under a name that nobody had before. Answers the slot.
    int join(const std::string& name);
    /// Returns when the slot is free again.
    void leave(int slot);
    Listening& client(int slot) { return clients.at(slot); }
    /// What the client has been sent by now, shared data that was still waiting included.
    std::string heard(int slot);

    /// Lets a program begin the step, and gives what `finish` needs to wait for its end.
    std::uint64_t begin(int slot, std::size_t step);
    void finish(std::uint64_t begun) { state().wait_pending(begun, {}); }
    void run(int slot, std::size_t step) { finish(begin(slot, step)); }

    NetState& state() { return manager->state(); }

private:
    void await_program(const FileOwner& owner) const;

    const ScratchFolder folder;
    std::shared_ptr<ServerStore> store;
    std::map<int, Listening> clients;
    std::unique_ptr<NetManager> manager;
};

/// A program runs some statements, and each client must hear exactly this.
struct Step {
    int program;
    std::string text;
    std::string first = "", second = "";
};
/// With the players Ann and Bob, who have joined before.
void play(const std::vector<Step>& steps, const std::string& common = "");

}  // namespace vorex
