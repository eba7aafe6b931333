// The debugger for an editor: a line of JSON for each command, and one for each event.
#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "vorexcore/debug/debugger.h"
#include "vorexcore/debug/inbox.h"
#include "vorexcore/debug/variables.h"
#include "vorexcore/exec/context.h"

namespace vorex::debug {

// The answer to pushed code. `halted` tells a push that left the program ended from one that
// merely failed: the first may still carry output, the second carries an error alone.
struct PushResult {
    RECORD(PushResult)
    std::optional<record::Json> id;
    std::string output = {};
    std::optional<std::string> error = {};
    bool ok = false, halted = false;
};

using namespace record;

TABLE(PushResult, FIELD(id), FIELD(output), FIELD(error), FIELD(ok), FIELD(halted));
TABLE(LogMessage, FIELD(file), FIELD(line), FIELD(message), FIELD(problem));

namespace {

using Command = DebugCommand;
using Event = DebugEvent;
using Infos = std::vector<VariableInfo>;

// ---- the answers to questions ----

bool is_classic(const Standpoint& here) { return here.context.program.language == LanguageKind::VorexBasic; }

Infos in_scope(std::string_view scope, Infos variables) {
    for (VariableInfo& variable : variables) variable.scope = scope;
    return variables;
}

Infos locals(const Standpoint& here) { return in_scope("local", here.view.locals()); }

Infos globals(const Standpoint& here) {
    Infos variables = in_scope("global", here.view.globals());
    // Stable, so variables of the same name keep the order in which the view gave them.
    std::ranges::stable_sort(variables, {}, &VariableInfo::name);
    return variables;
}

Infos all_variables(const Standpoint& here) {
    Infos all;
    if (is_classic(here)) {
        for (const VariableRecord& variable : visible_variables(here))
            all.push_back(info_of(variable, scope_text(variable)));
    } else {
        all = globals(here);
        for (VariableInfo& variable : locals(here)) all.push_back(std::move(variable));
    }
    return all;
}

// The lookup goes through evaluate because showing a value may run code, which can fail or go on
// too long. That function hands back text alone, so the variable itself leaves the lambda by
// reference. A failure and a missing variable give the same answer: empty fields and false.
Event inspect(const Standpoint& here, const std::string& name) {
    std::optional<VariableInfo> variable;
    const auto outcome = here.debugger.evaluate(here.context, [&] {
        variable = here.view.inspect(name);
        return std::string();
    });
    if (!outcome || !variable) return Event::Variable{name, "", "", false};
    if (!is_classic(here)) return Event::Variable{name, variable->value, variable->var_type, true};
    const bool is_part = name.find_first_of(".(") != name.npos;  // any other name has a value, if only 0
    // In classic BASIC a misspelt SCROE still yields 0, so a plain name counts as found only if
    // some scope holds it. For a part such as A(3), the value that came back is proof enough.
    return Event::Variable{variable->name, variable->value, variable->var_type,
                           is_part || !find_variables(here, name).empty()};
}

// Only classic BASIC is searched across threads here; for other languages this is a plain inspect,
// with a single Variable event as its answer. A thread_id of 0 marks a shared global.
Event find(const Standpoint& here, const std::string& name) {
    if (!is_classic(here)) return inspect(here, name);
    Infos found;
    for (const VariableRecord& variable : find_variables(here, name))
        found.push_back(
            info_of(variable, variable.thread_id ? fmt::format("thread {}", variable.thread_id) : "global"));
    return Event::Variables{std::move(found)};
}

Event threads(const Standpoint& here) {
    Event::Threads listed;
    for (const ThreadSnapshot& thread : thread_snapshots(here)) {
        const std::string id = std::to_string(thread.thread_id);
        ThreadInfo info{id, thread.is_current ? "current" : "thread-" + id, thread.depth, thread.variables.size()};
        // Outside classic BASIC, the current thread's counts come from its view, so that they
        // agree with the stack and locals the editor is shown.
        if (thread.is_current && !is_classic(here)) {
            info.depth = here.view.call_stack().size();
            info.variable_count = here.view.locals().size();
        }
        listed.threads.push_back(std::move(info));
    }
    return listed;
}

Event breakpoints(const Standpoint& here) {
    Event::Breakpoints listed;
    // The loop's own variable holds the snapshot, which keeps the table alive while its entries
    // are read.
    for (const auto table = here.debugger.breakpoints.snapshot(); const auto& [key, breakpoint] : *table)
        listed.breakpoints.push_back({key.file, key.line});
    return listed;
}

// Runs pushed code in the current frame when the thread is stopped, and at the top level when the
// program is running, where the frame it happens to be in means nothing to the sender.
PushResult run_push(const Standpoint& here, const PushRequest& request, bool is_stopped) {
    // Where an error has ended the program, whatever needs no statement of it can still be worked out.
    const bool had_ended = here.context.stopped();
    const std::uint64_t statements = here.context.statements;
    const auto output = here.debugger.evaluate(here.context, [&] {
        return is_stopped ? here.view.evaluate_text(request.push) : here.view.run_code(request.push);
    });
    if (!output) return {.id = request.id, .error = output.error()};
    // A thread that had already ended counts as halted only if its statement count moved. With the
    // count at 500, an expression leaves it at 500, since ClassicView::value_of puts it back, and
    // the push is ok. Pushed statements that raise it to 501 are reported as halted.
    if (!here.context.stopped() || (had_ended && here.context.statements == statements))
        return {.id = request.id, .output = *output, .ok = true};
    return {request.id, *output, "submission halted the interpreter (BOOM or runtime error)", false, true};
}

// ---- one command ----

struct Serving {
    // One visitor for one command, with an overload for each kind. The order it returns goes back
    // through serve to the debugger's loop; `none` there means that nothing changes and the next
    // command can be read.
    DebugTerminal& terminal;
    const Standpoint& here;
    const BreakpointOptions& options;
    bool is_stopped;

    Order answer(const Event& event) const {
        terminal.write_line(to_json(event));
        return Order::none;
    }
    // Confirmations are written only at a stop. In a running program the command still takes
    // effect, but without an event.
    Order confirm(const Event& event) const { return is_stopped ? answer(event) : Order::none; }
    // Going on and stepping make sense only from a stop, so a running program ignores them.
    Order resume(Order how) const {
        confirm(Event::Resumed{});
        return is_stopped ? how : Order::none;
    }

    Order operator()(const Command::SetBreakpoint& at) const {
        // Condition, log message and ignore count come from the same input as the command. Without
        // a count it is 0, so the first hit already matters; with 2, the first two are let pass.
        here.debugger.breakpoints.add({at.file, at.line},
                                      std::shared_ptr<Breakpoint>(new Breakpoint{options.condition, options.log_message,
                                                                                 options.ignore_count.value_or(0)}));
        return confirm(Event::BreakpointSet{at.file, at.line, true});
    }
    Order operator()(const Command::ClearBreakpoint& at) const {
        here.debugger.breakpoints.remove({at.file, at.line});
        return confirm(Event::BreakpointCleared{at.file, at.line});
    }
    Order operator()(Command::ListBreakpoints) const { return answer(breakpoints(here)); }

    Order operator()(Command::Continue) const { return resume(Order::go_on); }
    Order operator()(Command::StepInto) const { return resume(Order::step_into); }
    Order operator()(Command::StepOver) const { return resume(Order::step_over); }
    Order operator()(Command::StepOut) const { return resume(Order::step_out); }
    // The reverse of resume: a thread that is already stopped has nothing to pause.
    Order operator()(Command::Pause) const { return is_stopped ? Order::none : Order::pause; }
    // Unlike the other orders, this one is passed on whether the thread is stopped or running.
    Order operator()(Command::Kill) const {
        confirm(Event::Terminated{"User terminated"});
        return Order::kill;
    }

    Order operator()(const Command::Inspect& asked) const { return answer(inspect(here, asked.name)); }
    Order operator()(const Command::Find& asked) const { return answer(find(here, asked.name)); }
    Order operator()(Command::GetLocals) const { return answer(Event::Variables{locals(here)}); }
    Order operator()(Command::GetGlobals) const { return answer(Event::Variables{globals(here)}); }
    Order operator()(Command::GetAllVariables) const { return answer(Event::Variables{all_variables(here)}); }
    Order operator()(Command::GetCallStack) const { return answer(Event::CallStack{here.view.call_stack()}); }
    Order operator()(Command::GetThreads) const { return answer(threads(here)); }
};

class DebugClient final : public Driver {
public:
    // `terminal` is declared before `inbox` and so is initialized first: the pointer is copied
    // before the parameter is moved away. Swapping the two members would leave `terminal` null.
    explicit DebugClient(std::shared_ptr<DebugTerminal> terminal) : terminal(terminal), inbox(std::move(terminal)) {}

    bool is_programmatic() const override { return true; }

    bool has_pending() override { return inbox.has_any(); }
    Order serve_running(const Standpoint& here) override { return serve(here, here.context.stopping, false); }
    Order interruption() override { return inbox.interruption(); }

    void show_stop(const Standpoint& here, const StopReason& reason) override {
        // The name is left empty because only the file, line and column are used, in the form that
        // stack frames give them.
        const StackFrameInfo place = frame_at("", here.at);
        send(Event::Stopped{reason, place.file, place.line, place.column, here.debugger.source_line(here.at)});
    }
    Order serve_stopped(const Standpoint& here, const std::stop_token& ended) override {
        return serve(here, ended, true);
    }

    // The wrapper key sets messages apart from events, which are written bare, and from the
    // results of pushes, which come under "pushed".
    void log(const LogMessage& message) override {
        terminal->write_line(fmt::format(R"({{"log":{}}})", to_json(message)));
    }

private:
    void send(const Event& event) { terminal->write_line(to_json(event)); }

    // Takes one input and answers it. Both the running and the stopped case come through here, and
    // `is_stopped` decides what is confirmed and which orders count.
    Order serve(const Standpoint& here, const std::stop_token& ended, bool is_stopped) {
        const auto line = inbox.next(ended);
        // Two reasons for no line: the thread was told to stop, which needs no order, or the input
        // is over, which detaches the debugger.
        if (!line) return ended.stop_requested() ? Order::none : Order::detach;
        const Result<DebugInput>& input = *line;
        Order order = Order::none;
        if (!input) {
            // Input that could not be read as a request is answered with an error and leaves the
            // order at `none`, so a stopped thread stays stopped.
            send(Event::Error{input.error()});
        } else if (const auto* push = std::get_if<PushRequest>(&input->request)) {
            terminal->write_line(fmt::format(R"({{"pushed":{}}})", to_json(run_push(here, *push, is_stopped))));
        } else {
            // A value that is shown may run code of the game, too.
            (void)here.debugger.evaluate(here.context, [&] {
                // The order is carried out by reference, as evaluate returns text. If evaluate
                // refuses to run the work, it stays `none`. Commands such as inspect call evaluate
                // again inside this one, which the same thread may do.
                order =
                    std::get<Command>(input->request).value.visit(Serving{*terminal, here, input->options, is_stopped});
                return std::string();
            });
        }
        return order;
    }

    const std::shared_ptr<DebugTerminal> terminal;
    Inbox inbox;
};

}  // namespace

std::unique_ptr<Driver> make_debug_client(std::shared_ptr<DebugTerminal> terminal) {
    return std::make_unique<DebugClient>(std::move(terminal));
}

}  // namespace vorex::debug
