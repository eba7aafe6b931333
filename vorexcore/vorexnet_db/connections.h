// Who may ask the database when.
#pragma once
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <thread>
#include <vector>

#include "vorexchannel/fair_mutex.h"
#include "vorexcore/vorexnet_db/driver.h"
#include "vorexerror/result.h"

namespace vorex {

/// One connection writes, one transaction after the other. Whoever only reads has another one meanwhile and waits for
/// nobody; they find all that was committed before. Within a transaction everything goes through the one that writes.
class Connections {
public:
    explicit Connections(std::unique_ptr<StoreDriver> writer);

    Result<StoreAnswer> ask(const std::string& sql, std::span<const StoreParameter> parameters);
    /// See ServerStore::together.
    Result<> together(const std::function<Result<>()>& work);
    /// See StoreDriver::has_gone.
    bool has_gone();
    /// See StoreDriver::has_room.
    bool has_room(std::uint64_t bytes);

    const std::unique_ptr<StoreDriver> writer;  // for what the store asks of it before others come

private:
    class Turn;
    class Reader;
    Result<StoreAnswer> write(const std::string& sql, std::span<const StoreParameter> parameters = {});
    Result<> attempt(const std::function<Result<>()>& work, bool& repeat);
    bool is_mine() const { return holder == std::this_thread::get_id(); }

    // Held by each statement that writes, and by `together` around several.
    FairMutex lock;
    std::atomic<std::thread::id> holder;
    int depth = 0;                                 // of `together`
    std::optional<std::string> transaction_fault;  // why the innermost one can only be undone

    static constexpr std::size_t most_readers = 7;
    std::mutex readers_lock;
    std::condition_variable returned;
    std::vector<std::unique_ptr<StoreDriver>> idle;
    std::size_t readers = 0;  // those at work, too
    std::atomic<bool> is_writer_away = false;
    using Clock = std::chrono::steady_clock;
    std::atomic<Clock::time_point> next_try = Clock::time_point();  // to get another one, after a refusal
};

}  // namespace vorex
