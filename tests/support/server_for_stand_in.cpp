// vorexnet-server for tests and benchmarks in which a stand-in plays Stripe. Its first argument is the stand-in's
// address.
#include <csignal>
#include <cstdio>
#include <span>
#include <vector>

#include "vorexcore/server/start/run.h"

int main(int count, char** arguments) {
    if (count < 2) return 2;
    setvbuf(stdout, nullptr, _IOLBF, 0);
    std::signal(SIGPIPE, SIG_IGN);
    const auto served = vorex::run_server(std::vector<const char*>(arguments + 2, arguments + count), arguments[1]);
    if (!served) std::fprintf(stderr, "%s\n", served.error().c_str());
    return served ? 0 : 1;
}
