// Work that is put off until somebody needs it.
#pragma once
#include <atomic>
#include <mutex>

#include "vorexchannel/wait.h"
#include "vorexerror/result.h"

namespace vorex {

/// Lets one thread prepare something while all others that need it wait, so that none sees it half done.
class FirstUse {
public:
    /// Runs `prepare` unless it has succeeded before. It may take long, and runs no game code.
    template <class Prepare>
    Result<> ensure(Prepare prepare) {
        if (done()) return {};
        return channel_blocking([&]() -> Result<> {
            std::lock_guard hold(lock);
            if (done()) return {};
            TRY(prepare());
            prepared.store(true, std::memory_order_release);
            return {};
        });
    }
    bool done() const { return prepared.load(std::memory_order_acquire); }

private:
    std::mutex lock;
    std::atomic<bool> prepared = false;
};

}  // namespace vorex
