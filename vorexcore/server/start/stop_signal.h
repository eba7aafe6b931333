// Ctrl+C, a closed terminal and the system's request to end, taken in order instead of at once.
#pragma once
#include <chrono>

namespace vorex {

/// Made before any thread is started, since threads inherit that they leave these signals to the server.
class ServerStopSignal {
public:
    ServerStopSignal();

    /// Whether the server has been asked to end. Asked again afterwards, it ends at once.
    bool wait_for(std::chrono::milliseconds time);
    /// The same for work that takes long, without taking the request away from `wait_for`.
    static bool is_pending();
};

}  // namespace vorex
