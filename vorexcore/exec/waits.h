// The waits of a program that statements of every language share. A stop ends each of them.
#pragma once
#include <chrono>
#include <optional>
#include <string_view>

#include "vorexcore/exec/context.h"

namespace vorex {

/// No longer than a clock can tell; nothing for less than nothing.
std::chrono::nanoseconds duration_of(double milliseconds);

/// DELAY: no time at all for 0, less, or what is no number.
void delay(ExecContext& context, double milliseconds);
/// DELAY UNTIL: until the event is fired from now on, or the time is up.
void delay_until(ExecContext& context, std::string_view event, std::optional<double> milliseconds);
/// COOLDOWN: how long so many ticks are, at so many a second. What is no number counts as 0 ticks, or as 60 a second.
double cooldown_seconds(const GameValue& ticks, const GameValue& rate);
/// RANDOMIZE: without a seed, another one each time.
void randomize(Program& program, const GameValue* seed);

}  // namespace vorex
