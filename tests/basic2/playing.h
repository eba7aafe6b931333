// Plays a main.vorex in the rig, and tells what came of it.
#pragma once
#include <gmock/gmock.h>

#include <string>
#include <string_view>

#include "tests/support/game.h"

namespace vorex::basic2 {

/// What it has printed since the last look.
inline std::string printed_by(TestProgram& game) {
    std::string text;
    for (const GfxCommand& command : game.screen->take())
        if (const auto* print = command.value.get_if<GfxCommand::Print>())
            text += print->no_newline ? print->text : print->text + "\n";
    return text;
}

/// What it prints, and then "LINE STATEMENT: message" if it fails.
inline std::string outcome(std::string_view text, TestGame&& game = TestGame()) {
    game.play("main.vorex", text);
    std::string said = printed_by(game);
    for (const ProgramError& error : game.errors())
        said += std::to_string(error.line) + " " + error.statement.value_or("") + ": " + error.message;
    return said;
}

struct Case {
    std::string_view text, outcome;
};
inline void expect_outcomes(std::initializer_list<Case> cases) {
    for (const Case& one : cases) EXPECT_EQ(outcome(one.text), one.outcome) << one.text;
}

}  // namespace vorex::basic2
