// An editor that debugs a game through `play-alone --debug-client`.
#pragma once
#include <gmock/gmock.h>

#include <string>
#include <string_view>

#include "tests/game/process.h"

namespace vorex {

class Editor {
public:
    /// Returns once the game stands before its first line.
    explicit Editor(const Files& files);

    void send(std::string_view line) { game.type(std::string(line) + '\n'); }
    /// The next line that the debugger writes, with the game's own output left out; waits for it.
    std::string next();
    /// Sends a line, and gives the answer.
    std::string ask(std::string_view line);

    std::string command(std::string_view name);
    /// `more` are further members of the command.
    void set_breakpoint(int line, std::string_view more = {});
    /// Lets the program go on by that command, and gives the place of its next stop: "step main.bas:3".
    std::string run(std::string_view how = "continue");
    /// Lets the program go on, and gives the status with which it ends.
    int finish();

    /// The value of a variable, or "?" if there is none.
    std::string inspect(std::string_view name);
    /// The output of pushed code, or "!" and its error.
    std::string push(std::string_view code);
    /// "F main.bas:2 < (main) main.bas:7"
    std::string calls();
    /// Of a command that lists them: "A=1 local, B=2 local"
    std::string variables(std::string_view line);

    const TemporaryPath folder;
    Process game;
    std::string stop;  // the event of the last one

private:
    std::size_t lines_read = 0;
};

/// As in `run`.
std::string place_of_stop(std::string_view event);

}  // namespace vorex
