// Ctrl+C, a closed terminal and the system's request to end, taken in order instead of at once.
#pragma once
#include <chrono>

namespace vorex {

/// Made before any thread is started, since threads inherit that they leave these signals to the server.
class ServerStopSignal {
public:
    ServerStopSignal();

    /// Whether the server has been asked to end.
    bool wait_for(std::chrono::milliseconds time);
    /// The same for work that takes long, without taking the request away from `wait_for`.
    static bool is_pending();
    /// Asked again from now on, a server that is ending does so at once. What has come by now is still the first
    /// request: a launcher such as npm passes on what the terminal has sent already.
    void heed_the_next() const;

private:
    bool was_asked = false;
};

}  // namespace vorex
