// Runs statements in a program of a game and shows what came of them.
#pragma once
#include <gtest/gtest.h>

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "vorexcore/builtins/builtin.h"
#include "vorexcore/eval/load.h"
#include "vorexcore/exec/context.h"
#include "vorexcore/exec/system.h"
#include "vorexcore/world/sprite_world.h"

namespace vorex {

class Game : SystemChannel {
public:
    enum Side { alone, on_server };

    explicit Game(Side side = alone) {
        program.system = std::shared_ptr<SystemChannel>(std::shared_ptr<void>(), this);
        program.world = std::make_shared<SpriteWorld>();
        // Statements only ask whether there is a network.
        if (side == on_server) program.net = {std::shared_ptr<void>(), reinterpret_cast<NetState*>(this)};
        program.server_side = side == on_server;
        register_builtins(program);
    }
    ~Game() override { program.end(); }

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
    const TextSettings& text_settings() { return context->text.of(context->current_layer); }

    Program program;
    std::shared_ptr<ExecContext> context;

private:
    void send(const ProgramError& error) override {
        reports += (reports.empty() ? "" : "\n") + error.statement.value_or("") + ": " + error.message;
        if (error.hint) reports += " | " + *error.hint;
    }
    void send_end(std::uint32_t) override {}

    std::string reports;
};

}  // namespace vorex
