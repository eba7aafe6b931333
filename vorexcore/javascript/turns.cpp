// The engine may be used by one thread alone, while a program has many, each of which can wait for another's work. So
// these must always hold:
//
// - While any call can begin, the engine's thread is never asleep. That is why a wait of the game is carried out by
//   the thread that brought the call, which has nothing else to do: what it waits for may be a call that stands in
//   line.
// - Turns nest, since they share the engine's one stack: only the last of `nest` runs, and ends first. A call whose
//   wait is over goes on when all on top of it have ended. So it serves only those who stood in line by then
//   (`serve_before`), and those for a slice: with more, a busy game could keep it from going on for ever.
// - Whoever has had least comes next (`FairShares`), but for a player whose handler still runs: their next one lets
// others go
//   before it and waits, though not for ever, while any call beneath could go on (`may_begin`).
// - `deepest` bounds the stack. Calls beyond that stay in line, so a game whose first 32 calls all wait for the 33rd
//   stands still until one of those waits ends by itself.
// - A program that does nothing costs nothing: nobody looks at the clock but the caller of the call that runs. It
//   wakes when a slice is over, and has the engine interrupted, which sees whether that call should give way. A caller
//   whose call is buried under others sleeps, and is rung when that runs again (`sleeps`).
// - Everything in here is read and written under `lock` but `alone`, and no game code and no wait runs under it.
#include "vorexcore/javascript/turns.h"

#include <algorithm>
#include <cassert>
#include <exception>
#include <utility>

namespace vorex::javascript {
namespace {

using Clock = std::chrono::steady_clock;
constexpr std::chrono::seconds first_patience{5};
constexpr std::chrono::milliseconds a_moment{1};

/// Does something without the lock, and answers what it threw.
std::exception_ptr attempt(const std::function<void()>& work, std::unique_lock<std::mutex>& hold) {
    std::exception_ptr thrown;
    hold.unlock();
    try {
        work();
    } catch (...) { thrown = std::current_exception(); }
    hold.lock();
    return thrown;
}

}  // namespace

/// It lies on its caller's stack.
struct Turns::Call {
    const std::function<void()>& work;
    const std::optional<std::uint8_t> player;  // whose event is handled; none: the game does it by itself
    const std::uint64_t number;                // they rise
    FairShares::Time& had;
    TurnTaker& taker;
    std::condition_variable bell = {};
    const std::function<void()>* wait = nullptr;  // for the caller to carry out
    std::uint64_t serve_before = 0;               // where the line ended when that wait did
    Clock::time_point ready_since = {};           // when it began, or that wait ended
    Clock::duration patience = {};                // with busy senders, from then on
    std::exception_ptr thrown = {};               // by the wait, and in the end by the work
    bool is_done = false;
    bool sleeps = false;  // its caller doesn't look at the clock, and wants to be woken when the call runs

    /// It runs, or could go on but for what began on top of it.
    bool is_ready() const { return !wait; }
    void be_ready() { ready_since = Clock::now(), patience = first_patience; }
};

// ---- the callers ----

void Turns::call(const std::function<void()>& work, std::optional<std::uint8_t> sender) {
    Hold hold(lock);
    assert(!is_closed);
    TurnTaker& taker = TurnTaker::here;
    Call call{work, sender, next_number++, sender ? shares.of(*sender) : taker.had, taker};
    shares.join(call.had);
    line.push_back(&call);
    bell.notify_one();
    // Most calls are over within a slice, and then nobody has to tell their callers that they have begun.
    call.bell.wait_for(hold, slice, [&] { return call.is_done || call.wait; });
    while (!call.is_done) attend(call, hold);
    if (call.thrown) std::rethrow_exception(call.thrown);
}

/// The caller of the call that runs is the one who watches the clock, so an idle program has nobody who does.
void Turns::attend(Call& call, Hold& hold) {
    if (call.wait) {
        call.thrown = attempt(*call.wait, hold);
        call.wait = nullptr;
        call.serve_before = next_number;
        call.be_ready();
        bell.notify_one();
        call.bell.wait_for(hold, slice, [&] { return call.is_done || call.wait; });
    } else if (nest.empty() || nest.back() != &call) {
        call.sleeps = true;
        call.bell.wait(hold);
        call.sleeps = false;
    } else if (const auto now = Clock::now(); now < slice_ends) {
        call.bell.wait_for(hold, slice_ends - now);
    } else {
        slice_ends = now + slice;
        is_overdue = true;
        interrupt();
    }
}

void Turns::close() {
    const Hold hold(lock);
    assert(line.empty() && nest.empty());
    is_closed = true;
    bell.notify_one();
}

// ---- the engine's thread ----

bool Turns::is_busy(const Call& call) const {
    return call.player && std::ranges::any_of(nest, [&](const Call* other) { return other->player == call.player; });
}

/// The next call of a busy sender doesn't begin on top of one that could go on, or a stream of them would keep that one
/// beneath for ever. But what runs may wait for just that next call, so this has an end, which comes later each time.
bool Turns::may_begin(const Call& call) const {
    if (!is_busy(call)) return nest.size() < deepest;
    return nest.size() < deepest_of_busy && std::ranges::all_of(nest, [now = Clock::now()](const Call* beneath) {
               return !beneath->is_ready() || now - beneath->ready_since >= beneath->patience;
           });
}

Turns::Call* Turns::next() const {
    if (alone != 0) return nullptr;
    Call* found = nullptr;
    for (Call* call : line)
        if ((!found || call->had < found->had) && may_begin(*call)) found = call;
    return found;
}

void Turns::begin_slice() {
    nest.back()->taker.begin();
    slice_ends = Clock::now() + slice;
    is_overdue = false;
    if (nest.back()->sleeps) nest.back()->bell.notify_one();
}

TurnTaker::Time Turns::end_slice() {
    Call& call = *nest.back();
    const TurnTaker::Time time = call.taker.end();
    shares.pay(call.had, time);
    return time;
}

void Turns::serve(Call& call, Hold& hold) {
    std::erase(line, &call);
    if (is_busy(call))
        for (Call* beneath : nest) beneath->patience = 2 * (Clock::now() - beneath->ready_since);
    nest.push_back(&call);
    call.be_ready();
    begin_slice();
    call.thrown = attempt(call.work, hold);
    end_slice();
    assert(nest.back() == &call && "a turn was ended by a thread whose turn it is not");
    nest.pop_back();
    call.is_done = true;
    call.bell.notify_one();
}

void Turns::serve_until_closed() {
    Hold hold(lock);
    for (;;) {
        bell.wait(hold, [this] { return is_closed || next(); });
        if (is_closed) return;
        serve(*next(), hold);
    }
}

void Turns::hand_to_caller(const std::function<void()>& wait) {
    Hold hold(lock);
    assert(!nest.empty() && "the engine was given up by a thread with no turn");
    const bool hardly_rests = end_slice() >= slice;
    Call& call = *nest.back();
    call.wait = &wait;
    call.bell.notify_one();
    for (;;) {
        Call* const other = next();
        const bool is_in_time = other && other->number < call.serve_before && Clock::now() < call.ready_since + slice;
        if (call.is_ready() && !is_in_time) break;
        if (other) {
            serve(*other, hold);
            if (!hardly_rests || !call.is_ready()) continue;
            // The next event of that player only comes once this one's caller has heard of its end.
            call.serve_before = next_number + 1;
            bell.wait_for(hold, a_moment, [this] { return next(); });
        } else if (line.empty()) {
            bell.wait(hold);
        } else {
            bell.wait_for(hold, first_patience);  // until it may begin after all
        }
    }
    begin_slice();
    if (call.thrown) std::rethrow_exception(std::exchange(call.thrown, nullptr));
}

bool Turns::is_awaited() {
    const Hold hold(lock);
    return is_overdue && nest.back()->taker.is_over() && next();
}

bool Turns::should_give_way() {
    const Hold hold(lock);
    TurnTaker& taker = nest.back()->taker;
    if (!std::exchange(is_overdue, false) || !taker.is_over() || !next()) return false;
    taker.give_way();
    return true;
}

}  // namespace vorex::javascript
