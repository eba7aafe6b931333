#include "vorexbasic/vm/thread.h"

#include <algorithm>
#include <limits>
#include <ranges>

#include "vorexbasic/vm/calls.h"
#include "vorexbasic/vm/loop.h"

namespace vorex::basic2 {
namespace {

constexpr std::size_t most_registers = 1 << 25;

/// The caller of a thread's first function: it goes on by delivering the result.
const Routine& starter() {
    constexpr auto step = [](StepOp op) { return Step{std::uint16_t(static_cast<int>(op) * 8)}; };
    static const Routine routine{.steps = {step(StepOp::nothing), step(StepOp::deliver)}, .places = {{}, {}}};
    return routine;
}

std::unique_ptr<VmThread> thread_with(RunningEngine& engine, std::size_t first, std::span<Value> arguments) {
    auto thread = std::make_unique<VmThread>(engine);
    thread->make_room(first + arguments.size());
    std::ranges::move(arguments, thread->registers.begin() + first);
    return thread;
}

void place_error(const VmThread& thread, VorexError& error) {
    const CodePosition here = current_source_position(thread);
    if (!error.line) error.line = here.line;
    error.with_file(here.file).with_file(thread.engine.program().file_names.front());
}

RunOutcome fail_thread(VmThread& thread, VorexError error) {
    place_error(thread, error);
    thread.finished = true;
    thread.error = std::move(error);
    if (thread.future.is(Kind::future)) future_deliver(thread.future, new_error(thread.error));
    return RunOutcome::Failed;
}

RunOutcome run_slice(VmThread& thread, std::int64_t steps) {
    thread_local int runs = 0;
    struct Counted {
        Counted() { ++runs; }
        ~Counted() { --runs; }
    } counted;
    try {
        if (runs > most_nested_runs + 1) fail("calls-too-deep", {{"limit", most_nested_runs}});
        const Stoppable stoppable(thread.stop);
        halt_if_stopped();
        return vm_execute(thread, steps);
    } catch (VorexError& error) { return fail_thread(thread, std::move(error)); } catch (const Halt&) {
        vm_thread_close(thread);
        return RunOutcome::Finished;
    }
}

}  // namespace

VmThread::VmThread(RunningEngine& engine)
    : Workplace(engine.heap),
      engine(engine),
      registers(16),
      frames(4),
      frame(frames.data()),
      statics(engine.statics_origin()) {
    *frame = {&starter(), starter().steps.data(), registers.data()};
}

void VmThread::make_room(std::size_t registers_needed) {
    const std::size_t depth = frame - frames.data();
    if (depth == most_calls || registers_needed > most_registers) fail("calls-too-deep", {{"limit", depth}});
    if (depth + 1 == frames.size()) {
        frames.resize(std::min(2 * frames.size(), most_calls + 1));
        frame = &frames[depth];
    }
    if (registers_needed > registers.size()) {
        std::vector<Value> more(std::min(2 * registers_needed, most_registers));
        std::ranges::move(registers, more.begin());
        for (CallFrame& call : std::span(frames).first(depth + 1))
            call.base = more.data() + (call.base - registers.data());
        registers = std::move(more);
    }
}

Value VmThread::construct(std::uint32_t constructor) {
    const auto nested = start_thread(engine, Value::function(constructor));
    nested->stop = stop;
    nested->plain_only = true;
    RunOutcome outcome;
    do outcome = vm_run(*nested, *host);
    while (outcome == RunOutcome::Yielded);

    if (outcome == RunOutcome::Failed) throw std::move(nested->error);
    if (outcome != RunOutcome::Finished)
        fail("array-item-waits", {{"type", engine.program().functions[constructor].name}});
    if (!nested->result.is(Kind::object)) throw Halt();
    return std::move(nested->result);
}

std::unique_ptr<VmThread> new_main_thread(RunningEngine& engine) {
    auto thread = std::make_unique<VmThread>(engine);
    enter(*thread, *engine.code().main, {0, 0});
    return thread;
}

std::pair<std::size_t, std::size_t> argument_counts(const RunningEngine& engine, const Value& callee) {
    constexpr std::size_t any = std::numeric_limits<std::size_t>::max();
    if (!callee.is_function()) return {0, any};
    const Basic2Function& function = *engine.code().routines[function_number(callee)]->function;
    std::size_t own = 0;  // that it brings along
    if (callee.is(Kind::bound_method)) own = callee.cell<FunctionCell>().values().size();
    if (callee.is(Kind::bound_call)) {
        const auto& bound = callee.cell<FunctionCell>();
        own = array_of(bound.items[FunctionCell::positional]).values().size() +
              map_of(bound.items[FunctionCell::named]).count();
    }
    const auto open = [&](std::size_t all) { return all - std::min(all, own); };
    return {open(function.required), function.rest_index ? any : open(function.parameters.size())};
}

std::unique_ptr<VmThread> start_thread(RunningEngine& engine, const Value& callee, std::span<Value> arguments) {
    if (!callee.is_function()) fail("not-callable", {{"type", value_kind_phrase(callee)}});
    auto thread = thread_with(engine, 1, arguments);
    thread->registers[0] = callee;
    // No line has written this call, so what is wrong with its arguments is said of the function's.
    const Routine& called = *engine.code().routines[function_number(callee)];
    thread->origin_file = called.program->file_names[called.places.front().file];
    thread->origin_line = called.function->line;
    try {
        call_value(*thread, {0, arguments.size() + 1}, CallMode::plain);
    } catch (VorexError& error) {
        place_error(*thread, error);
        throw;
    }
    return thread;
}

std::unique_ptr<VmThread> start_thread_for_value(RunningEngine& engine, const Value& callee) {
    auto thread = start_thread(engine, callee);
    if (callee.is(Kind::bound_call)) thread->future = callee.cell<FunctionCell>().items[FunctionCell::future];
    return thread;
}

std::unique_ptr<VmThread> start_snippet(RunningEngine& engine, std::shared_ptr<const Routine> snippet,
                                        std::span<Value> arguments) {
    auto thread = thread_with(engine, 0, arguments);
    thread->snippet = std::move(snippet);
    enter(*thread, *thread->snippet, {0, arguments.size()});
    return thread;
}

RunOutcome vm_run(VmThread& thread, ThreadHost& host, std::int64_t steps) {
    if (thread.finished) return RunOutcome::Finished;
    thread.host = &host;
    thread.should_yield = false;
    thread.steps_spared = 0;
    thread.awaited.clear();
    const RunOutcome outcome = run_slice(thread, steps);
    if (thread.heap.collection_is_due()) thread.heap.collect();
    return outcome;
}

void vm_thread_close(VmThread& thread) {
    thread.finished = true;
    thread.frame = thread.frames.data();
    thread.registers.clear();
    thread.gathering.clear();
    thread.scopes.clear();
    thread.awaited.clear();
    if (thread.future.is(Kind::future)) future_deliver(thread.future, thread.result);
}

CodePosition position_of(const CallFrame& frame) {
    const StepPlace& place = frame.routine->place_of(frame.at);
    if (!place.line) return {};
    return {frame.routine->program->file_names[place.file], place.line};
}

CodePosition current_source_position(const VmThread& thread) {
    for (const CallFrame& frame : thread.calls() | std::views::reverse)
        if (const CodePosition here = position_of(frame); here.line) return here;
    return {thread.origin_file, thread.origin_line};
}

}  // namespace vorex::basic2
