#include <csignal>
#include <cstdio>
#include <string_view>

#include "vorexcore/exec/thread_reserve.h"
#include "vorexcore/slots/alone.h"

int main(int count, char** arguments) {
    using vorex::DebuggedBy;
    const std::string_view option = count == 3 ? arguments[1] : "";
    const DebuggedBy debugged = option == "--debug"          ? DebuggedBy::console
                                : option == "--debug-client" ? DebuggedBy::client
                                                             : DebuggedBy::nobody;
    if (count != (debugged == DebuggedBy::nobody ? 2 : 3) || arguments[count - 1][0] == '-') {
        std::fputs(
            "Usage: play-alone [--debug | --debug-client] GAME_FOLDER\n\n"
            "Runs a game without a server. What it prints goes to standard output, and so does every command for the\n"
            "screen, as a line of JSON. INPUT reads standard input.\n\n"
            "  --debug         stop before the first statement and open the debugger's console (classic Vorex BASIC)\n"
            "  --debug-client  the same for an editor, in any language: commands and events are lines of JSON\n",
            stderr);
        return 2;
    }
    setvbuf(stdout, nullptr, _IOLBF, 0);
    std::signal(SIGXFSZ, SIG_IGN);  // a file that may not grow fails as on a full disk
    vorex::ensure_thread_stacks();
    const auto code = vorex::play_alone(arguments[count - 1], debugged);
    if (code) return static_cast<int>(*code);
    std::fprintf(stderr, "%s\n", code.error().c_str());
    return 1;
}
