#include "vorexcore/python/watcher.h"

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <mutex>
#include <system_error>

namespace vorex::python {

class Watcher::Ticker {
public:
    /// Like Python, it lasts as long as the process.
    static Ticker& the() {
        static Ticker& ticker = *new Ticker;
        return ticker;
    }
    void add(Watcher* watcher) {
        const std::lock_guard hold(lock);
        watchers.push_back(watcher);
        added.notify_one();
    }
    void remove(Watcher* watcher) {
        const std::lock_guard hold(lock);
        std::erase(watchers, watcher);
    }

private:
    Ticker() { std::thread(&Ticker::run, this).detach(); }
    [[noreturn]] void run() {
        for (;; std::this_thread::sleep_for(std::chrono::milliseconds(5))) {
            std::unique_lock hold(lock);
            added.wait(hold, [this] { return !watchers.empty(); });
            for (Watcher* watcher : watchers) watcher->tick();
        }
    }

    std::mutex lock;
    std::condition_variable added;
    std::vector<Watcher*> watchers;
};

Watcher::Watcher(PyThreadState* own, void (*interrupt)(PyThreadState*)) : own(own), interrupt(interrupt) {
    Ticker::the().add(this);
}

Watcher::~Watcher() {
    Ticker::the().remove(this);
    has_ended = true;
    bell.release();
    if (thread.joinable()) thread.join();
}

void Watcher::enter(PyThreadState* state) {
    if (inside.empty()) ++phase;
    inside.push_back({state, ticks});
}

void Watcher::leave(PyThreadState* state) {
    inside.erase(std::ranges::find(inside, state, &Inside::state));
    if (inside.empty()) ++phase;
}

void Watcher::tick() {
    ++ticks;
    const std::uint64_t now = phase;
    if (std::exchange(phase_seen, now) != now || now % 2 == 0 || is_awake) return;
    try {
        if (!thread.joinable()) thread = std::thread(&Watcher::watch, this);
    } catch (const std::system_error&) { return; }  // the next tick tries again
    is_awake = true;
    bell.release();
}

void Watcher::watch() {
    for (bell.acquire(); !has_ended; bell.acquire()) {
        PyEval_RestoreThread(own);  // past the line of take_lock: those who stand there wait for this
        for (const auto [state, since] : inside)
            if (ticks - since >= 2) interrupt(state);
        is_awake = false;
        PyEval_SaveThread();
    }
}

}  // namespace vorex::python
