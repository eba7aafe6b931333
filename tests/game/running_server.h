// The real vorexnet-server with a game, on a free port, and players who connect to it over WebSocket.
//
//     RunningServer server("ENABLE SPRITE 5\n" + stay);
//     Player ann(server, "Ann");
//     EXPECT_THAT(ann.await("EnableSprite"), HasSubstr("\"id\":5"));
#pragma once
#include <gmock/gmock.h>

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "process.h"
#include "tests/server/client.h"
#include "vorexcore/vorexnet_db/store.h"
#include "vorexgfx-protocol/events.h"
#include "vorexgfx-protocol/signals.h"

namespace vorex {

/// The last lines of a program that waits for its events.
inline const std::string stay = "\nDO\n  DELAY 60000\nLOOP\n";

/// With a database of its own. It must end well: a crash or a sanitizer's finding fails the test.
/// A test that fails shows the server's log.
class RunningServer {
public:
    enum Mode { simulation, with_tokens };
    /// Returns when the server is ready, or has ended.
    RunningServer(const Files& game, std::vector<std::string> options = {}, Mode mode = simulation);
    explicit RunningServer(const std::string& main, std::vector<std::string> options = {})
        : RunningServer(Files{{"main.bas", main}}, std::move(options)) {}
    ~RunningServer();

    /// Ctrl+C, and the same server again.
    void restart();

    std::uint16_t port() const { return reserved_port; }
    std::filesystem::path game_folder() const { return folder.path(); }
    /// The database that the server works with.
    std::unique_ptr<ServerStore> store() const;
    /// What the host's program, or that of the user of that id, has saved under a name.
    std::optional<std::string> saved(const std::string& file, std::optional<std::string> user_id = {}) const;

    /// Waits until the log has this text, that many times.
    testing::AssertionResult logged(std::string_view text, std::size_t times = 1) {
        return process->wrote(text, times);
    }
    std::string log() { return process->output(); }
    /// Waits for its end.
    int status() { return process->status(); }
    void signal(int number) { process->signal(number); }
    void limit(decltype(RLIMIT_AS) resource, rlim_t most) { process->limit(resource, most); }

private:
    void start();
    void stop();

    const TemporaryPath folder, data;
    std::vector<std::string> options;
    int reservation = -1;
    std::uint16_t reserved_port = 0;
    std::optional<Process> process;
};

/// Messages are shown as text: a frame as the JSON form of its command, the end of the connection as "closed".
class Player {
public:
    /// Returns when the server has let the player in, or refused them. Nothing is read away.
    Player(std::uint16_t port, const std::string& name);
    Player(const RunningServer& server, const std::string& name) : Player(server.port(), name) {}
    ~Player();

    /// The next message; "silence" when none comes for a long time.
    std::string next();
    /// Passes over messages until one has this text. If the end comes first, the test fails.
    std::string await(std::string_view text);
    /// The same, but gives all messages, that one included.
    std::vector<std::string> up_to(std::string_view text);
    /// The text that the next `EVENT CLIENT n "Say" (text)` carries: how a program tells a test what it sees.
    std::string hear();
    /// The last message as it came, without the WebSocket's header.
    const std::string& bytes() const { return last; }

    void send(const std::string& text);
    void send(const GfxEvent& event);
    void send_binary(const std::string& message) { client.frame(0x82, message); }
    /// What a client's EVENT SERVER and EVENT HOST become.
    void signal_own(std::string name, std::vector<SignalValueProto> arguments = {});
    void signal_host(std::string name, std::vector<SignalValueProto> arguments = {});

private:
    std::string receive();
    void send(const PlayerSignalProto& signal);

    static constexpr int most_pings = 12;  // two minutes of them and nothing else are a silence

    Client client;
    std::optional<std::string> first;
    std::string last;
    int pings = 0;  // since the last message
};

}  // namespace vorex
