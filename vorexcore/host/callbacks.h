// CALL EVENT, CALL TIMER, CALL RENDER and CALL THREAD: what every language checks before a function may run later.
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "vorexcore/exec/context.h"
#include "vorexcore/exec/events.h"
#include "vorexcore/exec/roles.h"

namespace vorex {

/// One of these statements, step by step: a language that evaluates its arguments does so only when they are needed.
class Registration {
public:
    enum Kind : std::uint8_t { event, timer, render, thread };

    /// Nothing if LOCAL or the guard leaves it out here; what is wrong with the guard has been reported.
    static std::optional<Registration> admit(ExecContext& context, Kind kind, std::string id, const Guard* guard,
                                             bool local);
    /// Reports a function that the program doesn't have. An event's need not exist before it is fired.
    bool accepts(const Callable& function) const;
    /// Only a timer minds `seconds` and `repeats`.
    void complete(Callback callback, double seconds = 0, bool repeats = true);

private:
    Registration(ExecContext& context, Kind kind, std::string id, Once once)
        : context(context), kind(kind), id(std::move(id)), once(std::move(once)) {}

    ExecContext& context;
    Kind kind;
    std::string id;
    Once once;
};

/// How many seconds a unit of CALL TIMER has, by its word in any case. What is no such word is a second.
double seconds_of_unit(std::string_view unit);
/// The destination that a word of EVENT means, in any case, with or without the slot or room behind it.
EventCall::Target event_target(std::string_view word, bool with_slot_or_room);

}  // namespace vorex
