#include "vorexcore/server/start/stop_signal.h"

#include <signal.h>

namespace vorex {

static sigset_t stop_signals() {
    sigset_t set;
    sigemptyset(&set);
    sigaddset(&set, SIGINT);
    sigaddset(&set, SIGTERM);
    sigaddset(&set, SIGHUP);  // the operator's terminal is gone; `nohup` still keeps that from the server
    return set;
}

ServerStopSignal::ServerStopSignal() {
    const auto set = stop_signals();
    pthread_sigmask(SIG_BLOCK, &set, nullptr);
}

bool ServerStopSignal::wait_for(std::chrono::milliseconds time) {
    auto set = stop_signals();
    const timespec most{time.count() / 1000, time.count() % 1000 * 1'000'000};
    if (sigtimedwait(&set, nullptr, &most) < 0) return false;
    sigdelset(&set, SIGHUP);  // a terminal that closes says so several times
    pthread_sigmask(SIG_UNBLOCK, &set, nullptr);
    return true;
}

bool ServerStopSignal::is_pending() {
    sigset_t pending;
    sigpending(&pending);
    const auto set = stop_signals();
    sigandset(&pending, &pending, &set);
    return !sigisemptyset(&pending);
}

}  // namespace vorex
