// Keeps one busy program from stopping all others.
//
// A thread that waits for Python's lock asks only its own interpreter to let go. So a ticker looks every 5 ms for
// interpreters that haven't rested since, and wakes their watcher: a thread of that interpreter, which takes the lock
// and so forces a switch. Once in, it interrupts the busy threads. Until then their code runs at full speed.
#pragma once
#include <atomic>
#include <cstdint>
#include <semaphore>
#include <thread>
#include <vector>

#include "vorexcore/python/reference.h"

namespace vorex::python {

class Watcher {
public:
    /// `interrupt` is called for each busy thread, on the watcher's own thread and with the lock held. That thread is
    /// started only when it is first needed; it uses `own`, which stays the maker's.
    Watcher(PyThreadState* own, void (*interrupt)(PyThreadState*));
    /// Not with the lock held.
    ~Watcher();

    // A thread has taken the lock, or is about to let it go.
    void enter(PyThreadState* state);
    void leave(PyThreadState* state);

private:
    class Ticker;
    void tick();
    void watch();

    PyThreadState* const own;
    void (*const interrupt)(PyThreadState*);

    struct Inside {
        PyThreadState* state;
        std::uint64_t since;  // in ticks
    };
    std::vector<Inside> inside;           // Python's lock guards it
    std::atomic<std::uint64_t> phase{0};  // odd while any thread is inside
    std::atomic<std::uint64_t> ticks{0};
    std::uint64_t phase_seen = 0;  // by the ticker

    std::atomic<bool> is_awake{false}, has_ended{false};
    std::counting_semaphore<> bell{0};
    std::thread thread;
};

}  // namespace vorex::python
