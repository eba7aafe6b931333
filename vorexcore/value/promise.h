// The result of an asynchronous call, which may still be to come.
#pragma once
#include "vorexcore/value/spin_lock.h"
#include "vorexcore/value/value.h"

namespace vorex {

/// Settled once, with a value or the message of a failure, and then read any number of times.
class Promise : public Counted {
public:
    static constexpr Kind KIND = Kind::PROMISE;
    enum class State : std::uint8_t { pending, resolved, failed };

    explicit Promise(std::uint64_t number) : number(number) {}

    const std::uint64_t number;

    State state() const;
    /// The value, or the message as a text; unset while it is pending.
    GameValue result() const;
    void resolve(GameValue value) { settle(State::resolved, std::move(value)); }
    void fail(std::string message) { settle(State::failed, std::move(message)); }

private:
    void settle(State to, GameValue with);

    mutable SpinLock lock;
    State reached = State::pending;
    GameValue outcome = GameValue::unset();
};

}  // namespace vorex
