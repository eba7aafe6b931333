#include "vorexcore/exec/waits.h"

#include <algorithm>
#include <chrono>

#include "vorexcore/exec/events.h"
#include "vorexcore/exec/random.h"
#include "vorexcore/exec/threads.h"

namespace vorex {

std::chrono::nanoseconds duration_of(double milliseconds) {
    constexpr double longest = 1e12;  // thirty years
    const double limited = milliseconds > 0 ? std::min(milliseconds, longest) : 0;
    return std::chrono::duration_cast<std::chrono::nanoseconds>(std::chrono::duration<double, std::milli>(limited));
}

void delay(ExecContext& context, double milliseconds) {
    context.reset_budget();
    if (milliseconds > 0) context.wait(duration_of(milliseconds));
}

void delay_until(ExecContext& context, std::string_view event, std::optional<double> milliseconds) {
    context.reset_budget();
    EventTable& events = *context.program.events;
    const auto until =
        milliseconds ? time_after(duration_of(*milliseconds)) : std::chrono::steady_clock::time_point::max();
    const auto seen = events.count_before_answers(event, context);
    end_turn(context);
    events.wait(event, seen, until, context.stopping);
    context.look_anew();
}

double cooldown_seconds(const GameValue& ticks, const GameValue& rate) {
    const double a_second = rate.is_number() ? rate.number() : 60;
    return ticks.is_number() && a_second > 0 ? std::max(0.0, ticks.number()) / a_second : 0;
}

void randomize(Program& program, const GameValue* seed) {
    std::uint64_t number = 0;
    if (!seed) {
        const auto now = std::chrono::system_clock::now().time_since_epoch();
        number = static_cast<std::uint64_t>(std::chrono::duration_cast<std::chrono::nanoseconds>(now).count());
    } else if (seed->is_integer()) {
        number = static_cast<std::uint64_t>(seed->as_integer());
    } else if (seed->is_float() && seed->as_float() > 0) {
        number = seed->as_float() < 0x1p64 ? static_cast<std::uint64_t>(seed->as_float()) : ~std::uint64_t(0);
    }
    program.random->reseed(number);
}

}  // namespace vorex
