// The lines that an editor sends, read as they come: a thread that one of them keeps busy must hear of those behind it.
#pragma once
#include <condition_variable>
#include <deque>
#include <memory>
#include <mutex>
#include <optional>
#include <stop_token>
#include <thread>

#include "vorexcore/debug/driver.h"
#include "vorexcore/debug/inputs.h"

namespace vorex::debug {

class Inbox {
public:
    explicit Inbox(std::shared_ptr<DebugTerminal> terminal);

    /// A line is there, or no more will come.
    bool has_any() const { return unread; }
    /// Waits for the next line. Nothing at the end of the input, or after a stop.
    std::optional<Result<DebugInput>> next(const std::stop_token& stop);
    /// See Driver::interruption.
    Order interruption() const;

private:
    void read(const std::stop_token& stop);

    const std::shared_ptr<DebugTerminal> terminal;
    std::atomic<bool> unread = false;  // what `has_any` answers, before every line of the game
    mutable std::mutex lock;           // guards what follows
    std::condition_variable_any arrived;
    std::deque<Result<DebugInput>> lines;
    bool has_ended = false;
    std::jthread reader;
};

}  // namespace vorex::debug
