#include "vorexcore/basic2/runner.h"

#include <ranges>

#include "vorexcore/basic2/debugging.h"
#include "vorexcore/exec/threads.h"

namespace vorex::basic2 {

struct Runner::Calling {
    Calling(const VmThread*& calling, const VmThread& thread) : calling(calling) { calling = &thread; }
    ~Calling() { calling = nullptr; }
    const VmThread*& calling;
};

RunOutcome Runner::run(VmThread& thread) {
    thread.stop = context.stopping.token();
    for (;;) {
        context.wait_while_paused();
        if (host.debugging) host.debugging->before_slice(*this, thread);
        const RunOutcome outcome = vm_run(thread, *this);
        if (host.debugging) host.debugging->after_slice(*this, thread, outcome);
        if (outcome == RunOutcome::Stopped) continue;
        if (outcome != RunOutcome::Yielded) return outcome;

        const std::uint64_t before = context.statements.load(std::memory_order_relaxed);
        context.statements.store(before + slice_steps - thread.steps_spared, std::memory_order_relaxed);
        {
            const Calling during(calling, thread);
            context.auto_frame();
        }
        if (host.mutations.any()) host.mutations.sync_once_a_tick(context);
        host.engine.lock.offer();
    }
}

void Runner::run_to_end(VmThread& thread) {
    RunOutcome outcome;
    while ((outcome = run(thread)) == RunOutcome::Waiting) sleep_until_filled(thread.awaited);
    if (outcome == RunOutcome::Failed) report_failure(thread);
    vm_thread_close(thread);
}

void Runner::report_failure(VmThread& thread) {
    if (host.debugging) host.debugging->show_uncaught(*this, thread);
    basic2::report(context, fault_of(thread));
}

void Runner::sleep_until_filled(const Value& future) {
    const auto filled = std::make_shared<StopSignal>(context.stopping.token());
    future_of(future).waiters.push_back([filled] { filled->stop(); });
    // What is done soon lets no later event go first.
    if (channel_wait(ThreadTable::frame, *filled)) {
        end_turn(context);
        channel_wait_until(std::chrono::steady_clock::time_point::max(), *filled);
    }
    context.look_anew();
}

Value Runner::call_in_game(HostCall& call) {
    const Calling during(calling, call.thread);
    if (context.stopped()) throw Halt();
    const auto show_failure = [&] {
        if (!host.debugging) return;
        host.debugging->show_failure(*this, call.thread);
        call.thread.should_yield = true;  // or a loop that waits would keep the editor waiting for a whole slice
    };
    Value result;
    try {
        result = host.mutations.any() ? call_among_mutations(call) : call.native.run(call);
    } catch (const Halt&) {
        show_failure();
        throw;
    }
    show_failure();
    if (context.stopped()) throw Halt();

    // Where drawing alone can make a frame due, that is looked at after each round that drew.
    const Program& program = context.program;
    if (!program.server_side && program.commands_posted.load(std::memory_order_relaxed) != context.commands_at_frame)
        call.thread.should_yield = true;
    return result;
}

Value Runner::call_among_mutations(HostCall& call) {
    host.mutations.sync(context);
    if (context.stopped()) throw Halt();
    Value result = call.native.run(call);
    if (!context.stopped()) host.mutations.sync(context);
    return result;
}

SourcePosition Runner::find_line(const Wanted& wanted) const {
    if (!calling) return {};
    const auto place_at = [this](const CodePosition& position) {
        return SourcePosition{context.program.file_name(position.file), position.line};
    };
    if (!wanted) return place_at(current_source_position(*calling));
    for (const CallFrame& frame : calling->calls() | std::views::reverse)
        if (const SourcePosition place = place_at(position_of(frame)); wanted(place)) return place;
    return {};
}

}  // namespace vorex::basic2
