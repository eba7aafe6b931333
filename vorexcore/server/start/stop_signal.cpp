#include "vorexcore/server/start/stop_signal.h"

#include <signal.h>

namespace vorex {

static sigset_t stop_signals() {
    sigset_t set;
    sigemptyset(&set);
    sigaddset(&set, SIGINT);
    sigaddset(&set, SIGTERM);
    // The operator's terminal is gone. `nohup` has that ignored, but blocked and waited for, it would come still.
    struct sigaction action = {};
    if (::sigaction(SIGHUP, nullptr, &action) == 0 && action.sa_handler != SIG_IGN) sigaddset(&set, SIGHUP);
    return set;
}

ServerStopSignal::ServerStopSignal() {
    ::signal(SIGINT, SIG_DFL);  // a script has it ignored in what it starts in the background, but ends that by it
    const auto set = stop_signals();
    pthread_sigmask(SIG_BLOCK, &set, nullptr);
}

bool ServerStopSignal::wait_for(std::chrono::milliseconds time) {
    const auto set = stop_signals();
    const timespec most{time.count() / 1000, time.count() % 1000 * 1'000'000};
    if (sigtimedwait(&set, nullptr, &most) > 0) was_asked = true;
    return was_asked;
}

void ServerStopSignal::heed_the_next() const {
    if (!was_asked) return;
    auto set = stop_signals();
    sigdelset(&set, SIGHUP);  // a terminal that closes says so several times
    for (const timespec none{}; sigtimedwait(&set, nullptr, &none) > 0;) continue;
    pthread_sigmask(SIG_UNBLOCK, &set, nullptr);
}

bool ServerStopSignal::is_pending() {
    sigset_t pending;
    sigpending(&pending);
    const auto set = stop_signals();
    sigandset(&pending, &pending, &set);
    return !sigisemptyset(&pending);
}

}  // namespace vorex
