// The rig of all tests that run a program: it is equipped as in the server, and what comes of it is kept to look at.
//
//   TestProgram  (test-program)  the engine alone, driven with values
//   TestBasic    (test-basic)    runs texts of classic BASIC in it, see basic.h
//   TestGame     (test-game)     plays a game's folder in any language, see game.h
#pragma once
#include <deque>
#include <filesystem>
#include <functional>
#include <initializer_list>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "tests/support/scratch.h"
#include "vorexcore/exec/context.h"
#include "vorexcore/exec/system.h"
#include "vorexcore/host/equipment.h"
#include "vorexcore/net/room_config.h"
#include "vorexcore/world/sprite.h"

namespace vorex {

class Outbox;

/// Notes what a program sends. Answers a request with the first of `answers`, else as if there were no screen.
class RecordingScreen : public GraphicsBackend {
public:
    Result<> send(GfxCommand command) override;
    Result<GfxEvent> send_blocking(GfxCommand command, const std::stop_token&) override;
    /// What was sent since the last call.
    std::vector<GfxCommand> take();

    std::deque<GfxEvent> answers;

private:
    std::mutex lock;
    std::vector<GfxCommand> commands;
};

/// Waits until the condition holds; false if it never did, however slow the machine.
bool eventually(const std::function<bool()>& condition);

/// One program with a screen that only takes notes and a folder of its own. Its world is stepped by hand.
class TestProgram {
public:
    enum Side { alone, on_server };  // on the server it is the host's program

    explicit TestProgram(Side side = alone, RoomConfig config = {})
        : TestProgram(equip_engine, side, std::move(config)) {}
    /// The program of a player who joins the game of a host on the server.
    TestProgram(TestProgram& host, const std::string& player);
    virtual ~TestProgram();

    // ---- files ----

    /// Empty at first. The folder around it is the test's own, too.
    std::filesystem::path folder() const { return scratch / "game"; }
    void add_file(std::string_view name, std::string_view content) const { put_file(folder() / name, content); }
    /// Empty if there is none.
    std::string file(std::string_view name) const { return file_content(folder() / name); }

    // ---- running ----

    using Arguments = std::vector<std::pair<std::string_view, GameValue>>;
    /// Runs an operation as a script would: `operate("move_sprite", {{"id", 5}, {"at", coordinate(1, 2)}})`.
    GameValue operate(std::string_view operation, const Arguments& arguments = {});
    /// Runs a program on this thread, without turns, and leaves its other threads running. Answers what it reported.
    std::string run(const LoadedProgram& loaded);
    /// Steps the world, with the program's turn after each step. Answers what the turns reported.
    std::string ticks(int count);

    using Body = std::function<GameValue(ExecContext&, std::vector<GameValue>)>;
    /// A function for timers, events and their kin to find, as a script would register it.
    void define(std::string_view name, std::optional<std::size_t> parameters, Body body);

    // ---- what came of it ----

    /// The reports since the last look, one a line: "STATEMENT: message | hint".
    std::string reported();
    /// All there ever were, and the codes with which the program has said that it ends.
    std::vector<ProgramError> errors() const;
    std::vector<std::uint32_t> ends() const;
    ProgramError last_error() const;

    /// The graphics commands since the last look, as JSON, one a line.
    std::string sent();
    /// The same without the members that are null.
    std::string sent_briefly();
    /// The same, but only their kinds: "EnableSprite SetSprite".
    std::string sent_kinds();

    /// A variable of classic BASIC, as PRINT would show it.
    std::string operator[](std::string_view name) { return display(context->read_by_name(name)); }
    const TextSettings& text_settings() const { return context->drawing.text.of(context->drawing.current_layer); }
    SpriteWorld& world() { return *program.world; }
    SpriteState sprite(SpriteId id);
    /// Where the sprite stands after each of the next ticks.
    std::vector<double> xs(SpriteId id, int count);

protected:
    using Equip = void (*)(Program&, Surroundings);
    TestProgram(Equip equip, Side side, RoomConfig config);

private:
    struct Reports;
    void open(std::shared_ptr<SpriteWorld> world, std::shared_ptr<NetState> net, std::uint8_t slot);

    const Equip equip;
    const ScratchFolder scratch;
    std::shared_ptr<Reports> reports;

public:
    const std::shared_ptr<RecordingScreen> screen = std::make_shared<RecordingScreen>();
    std::shared_ptr<Outbox> outbox;  // of a player
    Program program;
    std::shared_ptr<ExecContext> context;  // of the main thread; `run` makes a new one
};

}  // namespace vorex
