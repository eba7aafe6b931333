/*
 * Decides before each statement whether a thread stops, lets a driver talk to it while it does,
 * and carries out the driver's orders. A statement passes through on_line, which serves waiting
 * commands, then checks for the end of a step, then the breakpoints; stop loops over the driver's
 * answers until obey applies one. `serving` names the one context that may talk to the driver,
 * `lock` guards the thread table and the step, and `visiting` keeps contexts alive while they are
 * looked at. Errors take another path: they are captured during an evaluation, and otherwise held
 * by defer_end until show_failure.
 */
#include "vorexcore/debug/debugger.h"

#include <fmt/format.h>

#include <chrono>
#include <utility>

#include "vorexcore/debug/classic_view.h"
#include "vorexcore/debug/pushed_code.h"
#include "vorexcore/exec/context.h"
#include "vorexcore/exec/loader.h"
#include "vorexcore/exec/system.h"

namespace vorex::debug {

/// The right to talk to the driver. A thread that has it may take it again.
class ProgramDebugger::Turn {
public:
    Turn(ProgramDebugger& debugger, ExecContext& context, bool after_the_end = false) : debugger(debugger) {
        // A nested turn leaves `taken` false, so its destructor does not give away the turn that
        // the outer one still holds.
        if (debugger.serving == &context) return;
        // A failed exchange writes the current holder into `nobody`, so it has to be null again
        // before the next try. The try is repeated after the wait because another thread may have
        // been quicker.
        for (const ExecContext* nobody = nullptr; !debugger.serving.compare_exchange_strong(nobody, &context);) {
            nobody = nullptr;
            refused = !debugger.wait_turn(context, after_the_end);
            if (refused) return;
        }
        taken = true;
    }
    Turn(const Turn&) = delete;
    ~Turn() {
        if (taken) debugger.serving = nullptr;
    }
    explicit operator bool() const { return !refused && !debugger.detached; }

private:
    ProgramDebugger& debugger;
    bool taken = false, refused = false;
};

/// Whatever the thread runs meanwhile, if only to show a value, it runs for the debugger.
class ProgramDebugger::Evaluating {
public:
    // Sets both flags and restores the former values at the end, so a nested evaluation does not
    // switch them off for the outer one. While `evaluating` is set, is_passed_over and stop keep
    // the thread from stopping inside its own debugging code.
    explicit Evaluating(Thread& thread) : thread(thread) {}
    Evaluating(const Evaluating&) = delete;
    ~Evaluating() {
        thread.evaluating = was_evaluating;
        thread.capturing = was_capturing;
        thread.captured.reset();
    }
    Thread& thread;

private:
    const bool was_evaluating = std::exchange(thread.evaluating, true);
    const bool was_capturing = std::exchange(thread.capturing, true);
};

ProgramDebugger::ProgramDebugger(Program& program, std::unique_ptr<Driver> driver)
    : program(program), driver(std::move(driver)), pushed(std::make_unique<PushedCode>()) {
    // `this->` is needed, as the parameter of the same name has been moved from. Only a
    // programmatic driver can interrupt, so only it gets the overseer.
    if (this->driver->is_programmatic())
        overseer = std::jthread([this](const std::stop_token& over) { oversee(over); });
}
ProgramDebugger::~ProgramDebugger() = default;

void ProgramDebugger::attach(Program& program, LanguageKind language, std::unique_ptr<Driver> driver) {
    const auto debugger = std::make_shared<ProgramDebugger>(program, std::move(driver));
    program.debugger = debugger;
    if (language == LanguageKind::VorexBasic) program.signals |= Program::DEBUGGED;
    // The end that was held back. By then every stop is over, since all threads are.
    program.at_end([&program, &failed = debugger->failed] {
        if (failed && program.system) program.system->send_end(1);
    });
}

// ---- threads ----

ProgramDebugger::Thread& ProgramDebugger::thread_of(const ExecContext& context) {
    const std::lock_guard hold(lock);
    // The record is made when a thread is first seen. The reference is used after the lock is
    // released, so the table must be one whose entries stay put when others come and go.
    const auto [found, is_new] = threads.try_emplace(&context);
    if (is_new) {
        found->second.context = const_cast<ExecContext*>(&context);
        found->second.id = ++last_thread_id;
    }
    return found->second;
}

std::uint64_t ProgramDebugger::thread_id(const ExecContext& context) { return thread_of(context).id; }

void ProgramDebugger::callback_ended(ExecContext& context) {
    const std::lock_guard hold(lock);
    // A step whose thread has no more lines is handed on: without an owner, it ends at the next
    // line that any thread reaches.
    if (step.thread == &context) step = {.mode = Order::step_into};
}

void ProgramDebugger::thread_ended(ExecContext& context) {
    callback_ended(context);
    bool has_failed = false;
    {
        // `visiting` is taken before `lock`, as in for_each_thread; the opposite order could
        // deadlock. It makes a thread wait with its end until nobody is looking at its context.
        const std::lock_guard unseen(visiting), hold(lock);
        const auto ended = threads.extract(&context);
        has_failed = ended && ended.mapped().failure;
    }
    // A failure still recorded here was never shown, as show_failure takes it away. The kill comes
    // after both locks are released.
    if (has_failed) context.kill();  // outside any line of the game that could have shown it
}

void ProgramDebugger::for_each_thread(const std::function<void(std::uint64_t, ExecContext&)>& look) {
    const std::lock_guard none_ends(visiting);
    std::map<std::uint64_t, ExecContext*> by_id;
    {
        const std::lock_guard hold(lock);
        // The threads are copied out in order of their ids, so `look` runs without `lock` and may
        // itself call thread_of, which takes it.
        for (const auto& [context, thread] : threads) by_id.emplace(thread.id, thread.context);
    }
    for (const auto& [id, context] : by_id) look(id, *context);
}

/// False if the thread was stopped meanwhile.
bool ProgramDebugger::wait_turn(ExecContext& context, bool after_the_end) {
    // After the end the context's own token has already fired, so an empty one, which never does,
    // is used to wait.
    const std::stop_token ended = after_the_end ? std::stop_token() : context.stopping.token();
    for (const ExecContext* other; (other = serving) && other != &context;)
        if (!channel_wait(std::chrono::milliseconds(1), ended)) return false;
    return true;
}

// ---- reasons to stop ----

bool ProgramDebugger::is_passed_over(const ExecContext& context) {
    return detached || context.stopped() || thread_of(context).evaluating;
}

void ProgramDebugger::on_line(ExecContext& context, const SourcePosition& at, DebugEvaluator& view) {
    if (is_passed_over(context)) return;
    const Standpoint here{*this, context, at, view};
    // The order counts: commands come first because they may set or clear breakpoints, or kill the
    // thread, which is why it is checked again. A step that ends here is reported before any
    // breakpoint is tried, so no hit is counted on that line.
    if (const auto reason = attend(here)) return void(stop(here, *reason));
    if (context.stopped()) return;
    if (step_ends(here)) return void(stop(here, StopReason::Step{}));
    for (const auto table = breakpoints.snapshot(); const auto& [key, breakpoint] : *table)
        if (breakpoint_matches_location(key, at) && stops(here, *breakpoint)) return stop_at_breakpoint(here);
}

std::optional<StopReason> ProgramDebugger::attend(const Standpoint& here) {
    if (is_passed_over(here.context)) return {};
    // The exchange lets a single thread have the stop on entry, even if several start at once.
    if (stop_on_entry.exchange(false)) return StopReason::Entry{};
    // With a programmatic driver, each thread waits here while another one is stopped, so the
    // whole game stands still. With the console, the others run on.
    if (driver->is_programmatic() && !wait_turn(here.context)) return {};
    if (!driver->has_pending()) return {};
    const Turn turn(*this, here.context);
    const Evaluating during(thread_of(here.context));
    while (turn && !here.context.stopped() && driver->has_pending()) {
        const Order order = driver->serve_running(here);
        // Returning ends `turn` and `during` before on_line calls stop. Inside them stop would do
        // nothing, as the thread would still count as evaluating.
        if (order == Order::pause) return StopReason::Pause{};
        obey(order, here);
    }
    return {};
}

ProgramDebugger::Step ProgramDebugger::step_of(const ExecContext& context) {
    const std::lock_guard hold(lock);
    return step.thread == &context ? step : Step{};
}

bool ProgramDebugger::step_ends(const Standpoint& here) {
    {
        const std::lock_guard hold(lock);
        // A step without an owner is claimed and cleared under one lock, so two threads cannot
        // both end it.
        if (!step.thread && step.mode != Order::none) {
            step = {};  // one thread is enough
            return true;
        }
    }
    const Step own = step_of(here.context);
    // For a step begun at depth 2, "over" ends at depth 2 or less and "out" at 1 or less; lines at
    // depth 3, in a SUB called meanwhile, end neither. "Into" ends at the very next line.
    return own.mode == Order::step_into || (own.mode == Order::step_over && here.view.depth() <= own.depth) ||
           (own.mode == Order::step_out && here.view.depth() < own.depth);
}

// True if the thread should stop. A condition or message that fails stops it too, after the
// problem is logged, rather than letting the breakpoint pass unnoticed.
bool ProgramDebugger::stops(const Standpoint& here, Breakpoint& breakpoint) {
    const auto has_failed = [&](const Result<std::string>& outcome, std::string_view what, const std::string& text) {
        if (!outcome && !here.context.stopped())
            log(here.at, fmt::format("The {} `{}` could not be worked out: {}", what, text, outcome.error()), true);
        return !outcome;
    };
    if (breakpoint.condition) {
        bool holds = false;
        const auto outcome = evaluate(here.context, [&]() -> Result<std::string> {
            holds = TRY(here.view.evaluate_condition(*breakpoint.condition));
            return {};
        });
        if (has_failed(outcome, "condition", *breakpoint.condition)) return true;
        if (!holds) return false;
    }
    // Hits are counted only when the condition holds. With an ignore count of 2, hits 1 and 2 pass
    // and hit 3 goes on.
    if (++breakpoint.hits <= breakpoint.ignore_count) return false;
    if (!breakpoint.log_message) return true;

    const auto message = evaluate(here.context, [&]() -> Result<std::string> {
        std::string text;
        for (const MessagePiece& piece : pieces_of(*breakpoint.log_message)) {
            if (piece.is_expression)
                text += TRY(here.view.evaluate_expression(piece.text));
            else
                text += piece.text;
        }
        return text;
    });
    if (has_failed(message, "log message", *breakpoint.log_message)) return true;
    // A breakpoint with a message writes it and lets the thread run, so on_line goes on to the
    // next one that matches.
    log(here.at, *message, false);
    return false;
}

void ProgramDebugger::log(const SourcePosition& at, std::string message, bool problem) {
    LogMessage told{.line = at.line, .message = std::move(message), .problem = problem};
    if (at.file) told.file = *at.file;
    driver->log(told);
}

// ---- a stop ----

void ProgramDebugger::stop_at_breakpoint(const Standpoint& here) {
    // A breakpoint met while this thread is stepping, say inside a SUB being stepped over, is
    // reported as a step.
    stop(here, step_of(here.context).thread ? StopReason(StopReason::Step{}) : StopReason(StopReason::Breakpoint{}));
}

Order ProgramDebugger::stop(const Standpoint& here, const StopReason& reason) {
    ExecContext& context = here.context;
    // What has failed can still be looked at, although the program has ended.
    const bool after_the_end = context.stopped() && reason.value.get_if<StopReason::Exception>();
    const auto is_over = [&] { return !after_the_end && context.stopped(); };
    Thread& thread = thread_of(context);
    if (thread.evaluating) return Order::none;
    const Turn turn(*this, context, after_the_end);
    // Checked after the turn is taken, since the program may have ended or been detached during
    // the wait.
    if (!turn || is_over()) return Order::none;

    const Evaluating during(thread);
    driver->show_stop(here, reason);
    Order order = Order::none;
    while (order == Order::none && !is_over())
        order = driver->serve_stopped(here, after_the_end ? std::stop_token() : context.stopping.token());
    obey(order, here);
    return order;
}

void ProgramDebugger::obey(Order order, const Standpoint& here) {
    // Both leave the step as it was. Any other order replaces it, so going on also cancels a step
    // that belongs to another thread.
    if (order == Order::none || order == Order::leave) return;
    Step next;
    if (order == Order::step_into || order == Order::step_over || order == Order::step_out)
        next = {&here.context, order, here.view.depth()};
    if (order == Order::kill) here.context.kill();
    if (order == Order::detach) {
        detached = true;
        // With the breakpoints and the signal gone, threads are no longer held up; `detached`
        // covers a line already being looked at.
        breakpoints.clear();
        program.signals &= ~std::uint32_t(Program::DEBUGGED);
    }
    const std::lock_guard hold(lock);
    step = next;
}

std::optional<std::string> ProgramDebugger::source_line(const SourcePosition& at) const {
    if (!at.file || at.line == 0 || !program.loader) return {};
    const auto text = program.loader->read_text(*at.file);
    if (!text) return {};
    std::size_t begin = 0;
    for (std::uint32_t line = 1; line < at.line; ++line)
        if ((begin = text->find('\n', begin) + 1) == 0) return {};
    return text->substr(begin, text->find('\n', begin) - begin);
}

// ---- evaluations and errors ----

/// Code that the overseer may end.
class ProgramDebugger::Overseen {
public:
    // Registers an evaluation for the overseer and remembers the outer one, whose start time comes
    // back afterwards. The destructor takes the pointer out under the lock before `aside` dies, so
    // the overseer cannot end one that is gone.
    Overseen(ProgramDebugger& debugger, Thread& thread) : debugger(debugger), thread(thread), aside(*thread.context) {
        const std::lock_guard hold(debugger.lock);
        outer = std::exchange(thread.evaluation, &aside);
        outer_since = std::exchange(thread.evaluates_since, std::chrono::steady_clock::now());
    }
    Overseen(const Overseen&) = delete;
    ~Overseen() {
        const std::lock_guard hold(debugger.lock);
        thread.evaluation = outer;
        thread.evaluates_since = outer_since;
    }
    bool was_ended() const { return aside.has_ended(); }

private:
    ProgramDebugger& debugger;
    Thread& thread;
    ExecContext::Aside aside;
    ExecContext::Aside* outer;
    std::chrono::steady_clock::time_point outer_since;
};

void ProgramDebugger::oversee(const std::stop_token& over) {
    using namespace std::chrono_literals;
    int unserved = 0;
    while (channel_wait(20ms, over)) {
        const Order asked = driver->interruption();
        // A program whose threads all wait, perhaps for ever, comes to no line where one could serve this. It is
        // ended after half a second.
        unserved = asked == Order::kill && !serving && !stop_on_entry ? unserved + 1 : 0;
        // 25 rounds of 20 ms make the half second. Testing for equality kills once instead of in
        // each later round.
        if (unserved == 25) program.kill();
        if (asked == Order::none) continue;
        // All else that was sent is to be served before that. An input that comes from a file ends at once.
        const auto patience = asked == Order::detach ? 2000ms : 200ms;
        // Patience is measured from the start of the evaluation, not from the request: one that
        // has run for 300 ms is ended at once by a pause, but has 1700 ms left when the input
        // ends.
        const auto latest = std::chrono::steady_clock::now() - patience;
        bool is_overdue = false;
        {
            const std::lock_guard hold(lock);
            for (auto& [context, thread] : threads) {
                if (!thread.evaluation || thread.evaluates_since > latest) continue;
                is_overdue = true;
                thread.evaluation->end();
            }
        }
        if (is_overdue && asked == Order::detach) program.kill();
    }
}

/// A thread that has failed runs nothing more of the game, but what it is asked there is still worked out.
class ProgramDebugger::GoingOn {
public:
    // Only a thread that looks back on its failure has HALTED lifted. The destructor puts back the
    // bit if it was set before and leaves alone whatever else was set meanwhile.
    explicit GoingOn(Thread& thread) : halted(thread.context->halted), before(halted) {
        if (thread.looks_back) halted &= ~std::uint32_t(ExecContext::HALTED);
    }
    GoingOn(const GoingOn&) = delete;
    ~GoingOn() { halted |= before & ExecContext::HALTED; }

private:
    std::atomic<std::uint32_t>& halted;
    const std::uint32_t before;
};

Result<std::string> ProgramDebugger::evaluate(ExecContext& context, const std::function<Result<std::string>()>& work) {
    const Turn turn(*this, context);
    // After detaching, a turn is false as well, but work already under way may still be finished.
    if (!turn && !detached) return Failure{"the program has ended"};
    const Evaluating during(thread_of(context));
    during.thread.captured.reset();
    const Overseen overseen(*this, during.thread);
    const GoingOn for_now(during.thread);
    Result<std::string> outcome = work();
    // Being ended outranks the other results, as the outcome of work cut short means nothing. A
    // captured error comes next, because the work may return normally after one.
    if (overseen.was_ended()) return Failure{"it went on and on, and was ended"};
    if (during.thread.captured) return Failure{*during.thread.captured};
    return outcome;
}

// Called before pushed statements run, so that note_error no longer takes their errors. In a
// thread that looks back, HALTED returns as well. Evaluating restores `capturing` at the end.
void ProgramDebugger::let_reports_through(ExecContext& context) {
    Thread& thread = thread_of(context);
    thread.capturing = false;
    if (thread.looks_back) context.halted |= ExecContext::HALTED;
}

bool ProgramDebugger::note_error(ExecContext& context, std::string_view text) {
    const std::lock_guard hold(lock);
    // Searched for directly, because thread_of would take the lock that is already held. Of
    // several errors the first is kept, as later ones may follow from it.
    const auto found = threads.find(&context);
    if (found == threads.end() || !found->second.capturing) return false;
    if (!found->second.captured) found->second.captured = text;
    return true;
}

// False leaves the end to the caller. Otherwise the first failure is recorded with its position,
// and the thread is only halted until show_failure presents it; once a failure has been shown,
// there is nothing to wait for and the context is killed.
bool ProgramDebugger::defer_end(ExecContext& context, std::string_view text) {
    if (!driver->is_programmatic()) return false;
    if (!failed.exchange(true)) thread_of(context).failure.emplace(context.where(), text);
    if (has_shown_failure) {
        context.halt();
        context.kill();
    }
    context.halted |= ExecContext::HALTED;  // of several threads that fail, the first one ends the program
    return true;
}

void ProgramDebugger::show_failure(ExecContext& context, DebugEvaluator& view) {
    if (!failed) return;
    Thread& thread = thread_of(context);
    // During an evaluation the failure stays recorded, to be shown after the statement that asked
    // for it.
    if (thread.evaluating || !thread.failure) return;
    auto [at, text] = *std::exchange(thread.failure, {});
    // Must surround the stop: it makes GoingOn lift HALTED, so variables of the failed thread can
    // still be worked out.
    thread.looks_back = true;
    stop({*this, context, at, view}, StopReason::Exception{std::move(text)});
    thread.looks_back = false;
    has_shown_failure = true;
    context.halt();
    context.kill();
}

void ProgramDebugger::on_uncaught(ExecContext& context, const SourcePosition& at, std::string_view message,
                                  DebugEvaluator& view) {
    // `failed` is set last, so errors that are passed over do not use up the one showing.
    if (!driver->is_programmatic() || is_passed_over(context) || failed.exchange(true)) return;
    stop({*this, context, at, view}, StopReason::Exception{std::string(message)});
    has_shown_failure = true;
}

// ---- classic BASIC ----

void ProgramDebugger::before_statement(ExecContext& context, const SourcePosition& at) {
    // The view holds references to `at` and the context, so it is made for each statement and must
    // not outlive the call.
    ClassicView view(*this, *pushed, context, at);
    on_line(context, at, view);
}

void ProgramDebugger::after_statement(ExecContext& context, const SourcePosition& at) {
    ClassicView view(*this, *pushed, context, at);
    show_failure(context, view);
}

void ProgramDebugger::asked_to_stop(ExecContext& context, const SourcePosition& at) {
    ClassicView view(*this, *pushed, context, at);
    // Skips the breakpoint table, so no condition, ignore count or log message applies to a stop
    // that the program itself asks for.
    if (!is_passed_over(context)) stop_at_breakpoint({*this, context, at, view});
}

}  // namespace vorex::debug
