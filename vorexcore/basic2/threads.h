// The threads that ASYNC starts.
#pragma once
#include <cstdint>
#include <memory>
#include <unordered_map>

#include "vorexbasic/value/value.h"
#include "vorexerror/log_limit.h"

namespace vorex {
class ExecContext;
}

namespace vorex::basic2 {

class Basic2Host;
class VmThread;

/// Each runs on a worker of the program's ThreadTable. One that waits for a future gives its worker back and is
/// started again when that is filled; otherwise as many of them as there are workers would wait for good.
/// Whoever uses it holds the engine's lock.
class AsyncThreads {
public:
    static constexpr std::size_t most = 20'000;  // that run or wait

    explicit AsyncThreads(Basic2Host& host);
    ~AsyncThreads();

    void start(const ExecContext& parent, std::unique_ptr<VmThread> thread);
    /// Stops the thread that would fill that future, whether it runs, waits or hasn't begun. The future gets NULL.
    /// False if there is none.
    bool stop(const Value& future);

private:
    struct Task;
    void queue(Task& task);
    void run(Task& task);
    void end(Task& task);

    Basic2Host& host;
    std::unordered_map<const Cell*, std::shared_ptr<Task>> tasks;  // by their futures
    std::uint64_t started = 0;
    LogLimit failures;
};

}  // namespace vorex::basic2
