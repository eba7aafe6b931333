// How the threads of a program share an engine that belongs to one thread.
//
// They bring their calls to a line, and wait for the answer. The engine's thread runs one call at a time; when that one
// waits, or has computed for as long as it is left alone (`TurnTaker`), it runs others on top of it. So turns nest: a
// call goes on only when all that began on top of it have ended.
#pragma once
#include <chrono>
#include <condition_variable>
#include <cstddef>
#include <cstdint>
#include <deque>
#include <functional>
#include <mutex>
#include <optional>
#include <vector>

#include "vorexchannel/turns.h"
#include "vorexchannel/wait.h"

namespace vorex::javascript {

class Turns {
public:
    static constexpr std::size_t deepest = 32;          // further calls stay in line
    static constexpr std::size_t deepest_of_busy = 16;  // the same for a sender with a call that runs already
    static constexpr std::chrono::milliseconds slice{5};

    /// `interrupt` is called on some other thread, once in each slice that a call computes without a rest.
    explicit Turns(std::function<void()> interrupt) : interrupt(std::move(interrupt)) {}

    // ---- on the program's threads ----

    /// Returns when the engine's thread has done the work, and throws what that threw. `sender` is the player whose
    /// event it handles: no stream of one player's events keeps those who wait for their turn, or the others' events.
    void call(const std::function<void()>& work, std::optional<std::uint8_t> sender);
    /// Once no call is left.
    void close();

    // ---- on the engine's thread ----

    void serve_until_closed();
    /// The running call has used up a slice and others could begin: it should wait, if only for nothing.
    bool is_awaited();
    /// The same, once in each slice.
    bool should_give_way();

    /// While it lives, the waits of the running call are carried out by its caller, who has nothing else to do, and
    /// this thread serves the line. Those who stand in line when a wait ends are still served, for a slice.
    class Waits final : WaitingHook {
    public:
        explicit Waits(Turns& turns) : turns(turns) {}

    private:
        void lend() noexcept override {}
        void take_back() noexcept override {}
        void carry_out(const std::function<void()>& wait) override { turns.hand_to_caller(wait); }
        Turns& turns;
    };

    /// While it lives, no call begins on top of the running one.
    class Alone {
    public:
        explicit Alone(Turns& turns) : turns(turns) { ++turns.alone; }
        Alone(const Alone&) = delete;
        ~Alone() { --turns.alone; }

    private:
        Turns& turns;
    };

private:
    struct Call;
    using Hold = std::unique_lock<std::mutex>;

    void attend(Call& call, Hold& hold);
    void hand_to_caller(const std::function<void()>& wait);
    void serve(Call& call, Hold& hold);
    /// Who comes next of those that may begin on top of all others; null if there is none.
    Call* next() const;
    bool may_begin(const Call& call) const;
    bool is_busy(const Call& call) const;  // another one of its sender runs
    void begin_slice();
    TurnTaker::Time end_slice();

    const std::function<void()> interrupt;
    std::size_t alone = 0;  // only the engine's thread looks at it

    std::mutex lock;
    std::condition_variable bell;  // the engine's thread waits for this one
    std::deque<Call*> line;
    std::uint64_t next_number = 0;
    FairShares shares;
    std::vector<Call*> nest;  // the last one runs, or waits
    std::chrono::steady_clock::time_point slice_ends;
    bool is_overdue = false, is_closed = false;
};

}  // namespace vorex::javascript
