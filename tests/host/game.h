// Runs statements in a program of a game and shows what came of them.
#pragma once
#include <gtest/gtest.h>

#include <cstdlib>
#include <deque>
#include <filesystem>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "tests/support/scratch.h"
#include "vorexcore/builtins/builtin.h"
#include "vorexcore/eval/load.h"
#include "vorexcore/exec/context.h"
#include "vorexcore/exec/loader.h"
#include "vorexcore/exec/system.h"
#include "vorexcore/media/default_answers.h"
#include "vorexcore/media/graphics_bus.h"
#include "vorexcore/media/input_state.h"
#include "vorexcore/net/net_state.h"
#include "vorexcore/world/sprite_world.h"
#include "vorexrecord/json.h"

namespace vorex {

/// Notes what a program sends. Answers a request with the first of `answers`, else as if there were no screen.
class RecordingScreen : public GraphicsBackend {
public:
    Result<> send(GfxCommand command) override {
        std::lock_guard hold(lock);
        commands.push_back(std::move(command));
        return {};
    }
    Result<GfxEvent> send_blocking(GfxCommand command, const std::stop_token&) override {
        std::lock_guard hold(lock);
        commands.push_back(std::move(command));
        if (answers.empty()) return default_answer(commands.back());
        GfxEvent answer = std::move(answers.front());
        answers.pop_front();
        return answer;
    }

    /// What was sent since the last call.
    std::vector<GfxCommand> take() {
        std::lock_guard hold(lock);
        return std::exchange(commands, {});
    }

    std::deque<GfxEvent> answers;

private:
    std::mutex lock;
    std::vector<GfxCommand> commands;
};

class Game : SystemChannel {
public:
    enum Side { alone, on_server };

    /// On the server it is the host's program.
    explicit Game(Side side = alone, RoomConfig config = {}) {
        program.world = std::make_shared<SpriteWorld>();
        if (side == on_server) program.net = std::make_shared<NetState>(std::move(config), program.world);
        equip();
    }
    /// The program of a player who joins the game of a host on the server.
    Game(Game& host, const std::string& player) {
        program.world = host.program.world;
        program.net = host.program.net;
        program.slot = program.net->add_player({.sub = player, .name = player}, outbox).value();
        equip();
    }
    ~Game() override { program.end(); }

    /// The game's folder, empty at first. A program has none until this is called.
    const std::filesystem::path& folder() {
        if (!made_folder) program.loader = make_folder_loader(made_folder.emplace());
        return *made_folder;
    }
    void add_file(const std::string& name, std::string_view content) { put_file(folder() / name, content); }

    /// The graphics commands since the last look, as JSON, one a line.
    std::string sent() {
        std::string lines;
        for (const GfxCommand& command : screen->take())
            lines += (lines.empty() ? "" : "\n") + record::to_json(command);
        return lines;
    }
    /// The same without the members that are null.
    std::string sent_briefly() {
        std::string lines = sent();
        for (std::size_t at; (at = lines.find(":null")) != lines.npos;) {
            const std::size_t comma = lines.rfind(',', at);
            lines.erase(comma, at + 5 - comma);
        }
        return lines;
    }
    /// The same, but only their kinds: "EnableSprite SetSprite".
    std::string sent_kinds() {
        std::string kinds;
        for (const GfxCommand& command : screen->take())
            (kinds += kinds.empty() ? "" : " ") += GfxCommand::cases[command.value.index()].name;
        return kinds;
    }

    /// Answers what was reported: "STATEMENT: message | hint", one a line.
    std::string run(std::string text) {
        reports.clear();
        text += '\n';
        const ParsedText parsed = classic_grammar().parse(classic::program, text);
        if (!parsed) return parsed.error().text;
        const auto code = build_program(program, parsed.pair(), text);
        context = ExecContext::make(program, nullptr, "main");
        const ExecContext::Running running(*context);
        run_main(*code, *context);
        return reports;
    }

    std::string operator[](std::string_view name) { return display(context->read_by_name(name)); }
    const TextSettings& text_settings() { return context->drawing.text.of(context->drawing.current_layer); }

    const std::shared_ptr<RecordingScreen> screen = std::make_shared<RecordingScreen>();
    const std::shared_ptr<Outbox> outbox = std::make_shared<Outbox>([] {});  // of a player
    Program program;
    std::shared_ptr<ExecContext> context;
    ProgramError last_error;

protected:
    std::string reports;

private:
    void equip() {
        program.system = std::shared_ptr<SystemChannel>(std::shared_ptr<void>(), this);
        program.has_slot = program.server_side = program.net != nullptr;
        program.input = std::make_shared<InputState>();
        program.graphics = std::make_shared<GraphicsBus>(program, screen);
        EXPECT_TRUE(program.graphics->ensure_window());
        screen->take();
        register_builtins(program);
    }

    void send(const ProgramError& error) override {
        last_error = error;
        reports += (reports.empty() ? "" : "\n") + error.statement.value_or("") + ": " + error.message;
        if (error.hint) reports += " | " + *error.hint;
    }
    void send_end(std::uint32_t) override {}

    std::optional<ScratchFolder> made_folder;
};

}  // namespace vorex
