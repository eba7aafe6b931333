// What keeps a program alive, and what its main thread has to do next: timeouts, intervals and answers from the web.
#pragma once
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <map>
#include <mutex>
#include <optional>
#include <stop_token>
#include <utility>

#include "vorexcore/value/value.h"

namespace vorex::javascript {

/// Any thread may use it. The prelude knows what each number stands for.
class Agenda {
public:
    using Time = std::chrono::steady_clock::time_point;
    using Number = std::int64_t;
    // The prelude's numbers are above 0.
    static constexpr Number main_module = -1, only_jobs = 0;

    struct Item {
        Number number = only_jobs;
        GameValue outcome = {};
    };

    /// In place of an earlier one with its number. Without a time it stays open until it is put again or removed.
    void put(Item item, Time due = Time::max());
    void remove(Number number);
    bool is_empty() const;

    /// Waits for the first that is due, the oldest of several, and takes it off. Nothing when it is empty, or stopped.
    std::optional<Item> next(const std::stop_token& stop);

private:
    using Place = std::pair<Time, std::uint64_t>;
    void erase(Number number);

    mutable std::mutex lock;
    std::condition_variable_any changed;
    std::map<Place, Item> items;
    std::map<Number, Place> places;
    std::uint64_t changes = 0;
};

}  // namespace vorex::javascript
