#include <csignal>
#include <cstdio>

#include "vorexcore/slots/alone.h"

int main(int count, char** arguments) {
    if (count != 2 || arguments[1][0] == '-') {
        std::fputs(
            "Usage: play-alone GAME_FOLDER\n\n"
            "Runs a game without a server. What it prints goes to standard output, and so does every command for the\n"
            "screen, as a line of JSON. INPUT reads standard input.\n",
            stderr);
        return 2;
    }
    setvbuf(stdout, nullptr, _IOLBF, 0);
    std::signal(SIGXFSZ, SIG_IGN);  // a file that may not grow fails as on a full disk
    const auto code = vorex::play_alone(arguments[1]);
    if (code) return static_cast<int>(*code);
    std::fprintf(stderr, "%s\n", code.error().c_str());
    return 1;
}
