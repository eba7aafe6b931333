// The timers of `ASYNC ... !! after` and `every`.
#pragma once
#include <cstdint>
#include <string>
#include <unordered_map>

#include "vorexbasic/value/value.h"

namespace vorex {
class ExecContext;
}

namespace vorex::basic2 {

class Basic2Host;

/// Each is a timer of the runtime's. However that ends, nothing of it stays here, and a future that is still open gets
/// NULL. Whoever uses it holds the engine's lock.
class Timers {
public:
    explicit Timers(Basic2Host& host) : host(host) {}

    /// The call of an ASYNC line fills its future if it runs once.
    void start(ExecContext& context, const Value& task, double seconds, bool repeats);
    /// False if that is no timer's future.
    bool stop(const Value& future);

private:
    struct Timer;
    struct Waiting {
        std::string name;
        Value future;
    };

    Basic2Host& host;
    std::unordered_map<const Cell*, Waiting> waiting;  // by their futures
    std::uint64_t started = 0;
};

}  // namespace vorex::basic2
