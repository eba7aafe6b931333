// Statements that wait, and those that say how fast things go.
#include <poll.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>

#include "vorexcore/exec/roles.h"
#include "vorexcore/exec/threads.h"
#include "vorexcore/exec/waits.h"
#include "vorexcore/host/families.h"
#include "vorexcore/media/input_state.h"
#include "vorexcore/world/sprite_world.h"

namespace vorex {
namespace {

using N = Name;

void delay(Call& call) {
    if (!call.given(N::until)) return vorex::delay(call.context, call.number(N::ms));
    const std::string event = call.text(N::until);
    std::optional<double> timeout;
    if (call.given(N::timeout)) timeout = call.number(N::timeout);
    delay_until(call.context, event, timeout);
}

/// Without a player's keyboard there is that of whoever started the program.
void wait_for_enter(ExecContext& context) {
    std::fputs("Press Enter to continue...", stdout);
    std::fflush(stdout);
    channel_blocking([&] {
        pollfd input{STDIN_FILENO, POLLIN, 0};
        while (!context.stopping.stopped() && poll(&input, 1, 50) == 0) {}
        char key;
        if (!context.stopping.stopped()) (void)!read(STDIN_FILENO, &key, 1);
    });
    std::puts("");
}

void pause(Call& call) {
    ExecContext& context = call.context;
    context.reset_budget();
    switch (side_of(call.program)) {
        case Side::HOST: return;  // it has no player
        case Side::SINGLE: return wait_for_enter(context);
        default: break;
    }
    end_turn(context);
    if (call.program.input) call.program.input->wait_for_key(context.stopping);
    context.look_anew();
}

void yield(Call& call) { call.context.yield(call.context.frame_time_ms); }

void set_yield(Call& call) {
    constexpr std::int64_t longest = 1'000'000'000'000;  // thirty years
    call.context.frame_time_ms = std::clamp<std::int64_t>(to_integer(call.number(N::ms)), 0, longest);
}

void set_behavior_rate(Call& call) {
    constexpr std::int64_t lowest = 1, highest = 240;
    const std::int64_t rate = call.integer(N::rate);
    if (rate < lowest || rate > highest)
        call.refuse(Report::behavior_rate_range, {rate, lowest, highest});
    else if (call.program.world)
        call.program.world->set_behavior_rate(call.program.slot, rate);
}

void randomize(Call& call) {
    const auto seed = call.value(N::seed);
    vorex::randomize(call.program, seed ? &*seed : nullptr);
}

constexpr Name until[] = {N::until, N::timeout};

constexpr Statement rows[] = {
    {.name = "DELAY", .operation = "delay", .run = delay, .unbuffered = "DELAY"},
    {.name = "DELAY UNTIL", .operation = "delay", .run = delay, .only = until},
    {.name = "PAUSE", .operation = "pause", .run = pause, .unbuffered = "PAUSE"},
    {.name = "YIELD", .operation = "yield", .run = yield, .unbuffered = "YIELD"},
    {.name = "SET YIELD", .operation = "set_yield", .run = set_yield, .unbuffered = "SET YIELD"},
    {.name = "RANDOMIZE", .operation = "randomize", .run = randomize, .unbuffered = nullptr},
    {.name = "SET BEHAVIOR RATE",
     .operation = "set_behavior_rate",
     .run = set_behavior_rate,
     .unbuffered = "SET BEHAVIOR RATE"},
};

}  // namespace

const std::span<const Statement> pacing_statements = rows;

}  // namespace vorex
