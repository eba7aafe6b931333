// The engine may be used by one thread alone, while a program has many, each of which can wait for another's work. So
// these must always hold:
//
// - While any call can begin, the engine's thread is never asleep. That is why a wait of the game is carried out by
//   the thread that brought the call, which has nothing else to do: what it waits for may be a call that stands in
//   line.
// - Turns nest, since they share the engine's one stack: only the last of `nest` runs, and ends first. A call whose
//   wait is over goes on when all on top of it have ended. So it serves only those who stood in line by then
//   (`serve_before`): with later ones too, a busy game could keep it from going on for ever.
// - The line moves in its order, and `deepest` bounds the stack. Calls beyond that stay in line, so a game whose
//   first 32 calls all wait for the 33rd stands still until one of those waits ends by itself.
// - A program that does nothing costs nothing: nobody looks at the clock but the caller of the call that runs. It
//   wakes when a slice is over, and has the engine interrupted. A caller whose call is buried under others sleeps,
//   and is rung when that runs again (`sleeps`).
// - Everything in here is read and written under `lock` but `alone`, and no game code and no wait runs under it.
#include "vorexcore/javascript/turns.h"

#include <cassert>
#include <exception>
#include <utility>

namespace vorex::javascript {
namespace {

using Clock = std::chrono::steady_clock;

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
    const std::uint64_t ticket;
    std::condition_variable bell = {};
    const std::function<void()>* wait = nullptr;  // for the caller to carry out
    std::uint64_t serve_before = 0;               // the next ticket, when that wait ended
    std::exception_ptr thrown = {};               // by the wait, and in the end by the work
    bool is_done = false;
    bool sleeps = false;  // its caller doesn't look at the clock, and wants to be woken when the call runs
};

// ---- the callers ----

void Turns::call(const std::function<void()>& work) {
    Hold hold(lock);
    assert(!is_closed);
    Call call{work, next_ticket++};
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
        call.serve_before = next_ticket;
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

void Turns::begin_slice() {
    slice_ends = Clock::now() + slice;
    is_overdue = false;
    if (nest.back()->sleeps) nest.back()->bell.notify_one();
}

void Turns::serve_next(Hold& hold) {
    Call& call = *line.front();
    line.pop_front();
    nest.push_back(&call);
    begin_slice();
    call.thrown = attempt(call.work, hold);
    assert(nest.back() == &call && "a turn was ended by a thread whose turn it is not");
    nest.pop_back();
    call.is_done = true;
    call.bell.notify_one();
}

void Turns::serve_until_closed() {
    Hold hold(lock);
    for (;;) {
        bell.wait(hold, [this] { return is_closed || can_serve(); });
        if (is_closed) return;
        serve_next(hold);
    }
}

void Turns::hand_to_caller(const std::function<void()>& wait) {
    Hold hold(lock);
    assert(!nest.empty() && "the engine was given up by a thread with no turn");
    Call& call = *nest.back();
    call.wait = &wait;
    call.bell.notify_one();
    for (;;) {
        bell.wait(hold, [&] { return !call.wait || can_serve(); });
        if (!call.wait && (!can_serve() || line.front()->ticket >= call.serve_before)) break;
        serve_next(hold);
    }
    begin_slice();
    if (call.thrown) std::rethrow_exception(std::exchange(call.thrown, nullptr));
}

bool Turns::is_awaited() {
    const Hold hold(lock);
    return is_overdue && can_serve();
}

bool Turns::should_give_way() {
    const Hold hold(lock);
    return std::exchange(is_overdue, false) && can_serve();
}

}  // namespace vorex::javascript
