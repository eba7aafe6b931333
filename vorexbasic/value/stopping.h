// One operation on a large value can take long, and must not outlast a stop.
#pragma once
#include <stop_token>
#include <utility>

namespace vorex::basic2 {

/// Thrown to end a thread quietly, because it or its program was stopped.
struct Halt {};

/// While it lives, `halt_if_stopped` on this thread of the system looks at that token.
class Stoppable {
public:
    explicit Stoppable(const std::stop_token& stop) : outer(std::exchange(current, &stop)) {}
    Stoppable(const Stoppable&) = delete;
    ~Stoppable() { current = outer; }

    static bool stopped() { return current && current->stop_requested(); }

private:
    static inline thread_local const std::stop_token* current = nullptr;
    const std::stop_token* const outer;
};

inline void halt_if_stopped() {
    if (Stoppable::stopped()) throw Halt();
}

}  // namespace vorex::basic2
