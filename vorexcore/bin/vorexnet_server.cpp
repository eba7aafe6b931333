#include <malloc.h>

#include <csignal>
#include <cstdio>
#include <span>

#include "vorexcore/exec/thread_reserve.h"
#include "vorexcore/server/start/run.h"

int main(int count, char** arguments) {
    setvbuf(stdout, nullptr, _IOLBF, 0);  // a launcher reads each line as it comes
    std::signal(SIGPIPE, SIG_IGN);        // whoever reads the log may go, and so may a web server that a game asks
    std::signal(SIGXFSZ, SIG_IGN);        // a file that may not grow fails as on a full disk
    // Else the allocator learns to keep such pieces as large files take up, for each thread that has read one. What the
    // second allows stays free in each of its 64 arenas.
    mallopt(M_MMAP_THRESHOLD, 4 << 20);
    mallopt(M_TRIM_THRESHOLD, 8 << 20);
    vorex::ensure_thread_stacks();
    const auto served = vorex::run_server(std::span<const char* const>(arguments, std::size_t(count)).subspan(1));
    if (served) return 0;
    std::fprintf(stderr, "%s\n", served.error().c_str());
    return 1;
}
