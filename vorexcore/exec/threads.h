// The threads that a program starts beside its main one.
#pragma once
#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <thread>
#include <vector>

#include "vorexcore/exec/context.h"

namespace vorex {

/// Threads by name. A name may have several. Each stands in the table before it starts, so that no stop misses it, and
/// is joined before the program ends.
class ThreadTable {
public:
    using Body = std::function<void(ExecContext&)>;

    ~ThreadTable() { join_all(); }

    /// Runs `body` on a thread of its own, with a context made for it.
    void start(std::string name, std::shared_ptr<ExecContext> context, Body body);
    /// Asks the threads of that name to stop; false when there is none.
    bool stop(std::string_view name);
    void stop_all();
    /// One of that name is running and was not asked to stop.
    bool is_running(std::string_view name) const;
    /// Any has yet to end, whether or not it was asked to stop.
    bool any_running() const;
    /// Waits until all have ended. The caller has stopped them, or wants them to finish.
    void join_all();

private:
    struct Entry {
        std::string name;
        std::shared_ptr<ExecContext> context;
        std::atomic<bool> done{false};
        std::thread thread;
    };
    static void run(Entry& entry, const Body& body);
    std::vector<std::shared_ptr<Entry>> take_ended();

    mutable std::mutex lock;
    std::vector<std::shared_ptr<Entry>> entries;
};

}  // namespace vorex
