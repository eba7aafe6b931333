// The one place where game code waits.
//
// Every sleep and every blocking call of a running program goes through here. So a stop ends them all at once,
// and what the thread holds while it runs, such as a script engine, is lent to other threads meanwhile.
#pragma once
#include <chrono>
#include <functional>
#include <optional>
#include <stop_token>
#include <type_traits>
#include <utility>

namespace vorex {

/// Ends all waits that were given its token, whatever each of them waits for, and all later ones.
class StopSignal {
public:
    StopSignal() = default;
    /// Also stops when the one above does: a thread ends with its program, but can be stopped alone.
    explicit StopSignal(std::stop_token above) : follow(std::in_place, std::move(above), Stop{*this}) {}
    StopSignal(const StopSignal&) = delete;

    void stop() { source.request_stop(); }
    bool stopped() const { return source.stop_requested(); }
    std::stop_token token() const { return source.get_token(); }
    operator std::stop_token() const { return token(); }

private:
    struct Stop {
        StopSignal& signal;
        void operator()() const { signal.stop(); }
    };
    std::stop_source source;
    std::optional<std::stop_callback<Stop>> follow;
};

/// What a thread holds while it runs game code and lends to others while it waits.
///
/// From its making to its end, each wait of the thread that made it calls `lend`, waits, and calls `take_back`.
/// Several nest: the newest is lent first and taken back last.
class WaitingHook {
public:
    WaitingHook();
    virtual ~WaitingHook();
    WaitingHook(const WaitingHook&) = delete;

    virtual void lend() noexcept = 0;
    virtual void take_back() noexcept = 0;
    /// The newest hook chooses where a wait happens: an engine that is bound to this thread may hand it to another
    /// one, and serve its calls meanwhile. Returns when the wait is over, and throws what it threw.
    virtual void carry_out(const std::function<void()>& wait) { wait(); }

    /// Makes a hook the newest of this thread, or none, and answers which one was.
    static WaitingHook* set_newest(WaitingHook* hook);
    WaitingHook* const before;  // was the newest when this one was made
};

/// Runs something that may take long, such as a query or a download, with everything lent meanwhile.
/// It must not touch what was lent. A wait inside it lends nothing a second time.
template <class Operation>
auto channel_blocking(Operation&& operation) {
    struct Lent {
        explicit Lent(WaitingHook* hook) : hook(hook) {
            for (; hook; hook = hook->before) hook->lend();
        }
        ~Lent() {
            take_back(hook);
            WaitingHook::set_newest(hook);
        }
        static void take_back(WaitingHook* hook) {
            if (!hook) return;
            take_back(hook->before);
            hook->take_back();
        }
        WaitingHook* const hook;
    } lent(WaitingHook::set_newest(nullptr));
    if (!lent.hook) return operation();
    if constexpr (std::is_void_v<decltype(operation())>) {
        lent.hook->carry_out(std::ref(operation));
    } else {
        std::optional<std::decay_t<decltype(operation())>> result;
        lent.hook->carry_out([&] { result.emplace(operation()); });
        return *std::move(result);
    }
}

/// The time after a duration, or the last time there is if a program waits for longer than clocks go.
std::chrono::steady_clock::time_point time_after(std::chrono::nanoseconds duration);

/// Sleeps. Returns false if a stop ended the sleep or came before it.
bool channel_wait(std::chrono::nanoseconds duration, const std::stop_token& stop);
bool channel_wait_until(std::chrono::steady_clock::time_point time, const std::stop_token& stop);

}  // namespace vorex
