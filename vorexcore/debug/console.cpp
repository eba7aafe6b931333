// The debugger for a person at a terminal.
#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <ranges>
#include <utility>

#include "vorexcore/builtins/pseudo_variables.h"
#include "vorexcore/debug/debugger.h"
#include "vorexcore/debug/variables.h"
#include "vorexcore/exec/context.h"
#include "vorexcore/value/letters.h"
#include "vorexcore/value/views.h"

namespace vorex::debug {
namespace {

// ---- variables ----

std::string described(const VariableInfo& variable) {
    return fmt::format("{} = {} ({})", variable.name, variable.value, variable.var_type);
}
std::string plainly(const VariableRecord& variable) { return described(info_of(variable)); }

/// A line for each under the heading, in which `{}` is their count; `none` in place of all that.
template <class Items, class Line>
std::string listing(const Items& items, std::string_view heading, std::string_view none, Line line) {
    if (items.empty()) return fmt::format("{}\n", none);
    // The heading is a parameter, so fmt can check it only at run time. Three items under "All
    // variables ({} total):" give "All variables (3 total):"; a heading without `{}` is valid too,
    // as fmt ignores the spare argument.
    std::string text = fmt::format(fmt::runtime(heading), items.size()) + '\n';
    for (const auto& item : items) text += fmt::format("  {}\n", line(item));
    return text;
}

// Accepts any expression that the view can inspect, not just names. Both steps run inside one
// evaluate, so errors raised by the code become its outcome.
std::string print(const Standpoint& here, std::string_view name) {
    std::optional<VariableInfo> variable;
    const auto outcome = here.debugger.evaluate(here.context, [&]() -> Result<std::string> {
        variable = here.view.inspect(name);
        // inspect drops the reason for a failure, so the same text is worked out once more for the
        // sake of its error.
        return variable ? "" : here.view.evaluate_expression(name);  // which says what is wrong
    });
    if (!outcome || !variable) return fmt::format("{}: {}\n", upper_case(name), outcome.error());
    // Looked up by the name the view gives back, which is in upper case, not by what was typed.
    const Symbol* const symbol = here.context.program.find(variable->name);
    return fmt::format("{}{}\n", described(*variable), symbol && symbol->pseudo ? " [pseudo]" : "");
}

// Reports every scope that holds the name. A thread_id of 0 stands for the shared globals, which
// belong to no thread.
std::string find(const Standpoint& here, std::string_view name) {
    const VariableRecords found = find_variables(here, name);
    if (found.empty()) return fmt::format("Variable '{}' not found in any scope\n", upper_case(name));
    std::string text = fmt::format("Found {} occurrence(s) of '{}':\n", found.size(), upper_case(name));
    for (const VariableRecord& variable : found)
        text += fmt::format("  {} [{}]\n", plainly(variable),
                            variable.thread_id ? fmt::format("thread {}, {}", variable.thread_id, scope_text(variable))
                                               : "shared global");
    return text;
}

// The unnamed argument is there because all answers share the function type that ConsoleCommand
// holds.
std::string locals(const Standpoint& here, std::string_view) {
    return listing(here.view.locals(), "Local variables:", "No local variables in current scope", described);
}

std::string globals(const Standpoint& here, std::string_view) {
    return listing(here.view.globals(), "Global variables:", "No global variables", described);
}

std::string all(const Standpoint& here, std::string_view) {
    return listing(
        visible_variables(here), "All variables ({} total):", "No variables defined",
        [](const auto& variable) { return fmt::format("{} [{}]", plainly(variable), scope_text(variable)); });
}

std::string mutations(const Standpoint& here, std::string_view) {
    VariableRecords variables = visible_variables(here);
    // The filter comes before listing, so the count in the heading is that of the mutations alone.
    // What remains is shown by its display text and without a type.
    std::erase_if(variables, [](const auto& variable) { return variable.value.kind() != Kind::MUTATION; });
    return listing(variables, "Mutation variables ({}):", "No mutation variables defined", [](const auto& variable) {
        return fmt::format("{} = {} [{}]", variable.name, value_display_text(variable.value), scope_text(variable));
    });
}

std::string pseudo(const Standpoint& here, std::string_view) {
    // A look at these would take a key or a random number away from the game.
    constexpr std::string_view of_a_thread[] = {"RND", "INKEY$", "MOUSEX", "MOUSEY", "TYPING", "INSTATE$", "PURCHASE"};
    std::vector<std::string_view> names;
    // The names are sifted before listing asks the view for values, so the excluded ones are never
    // read. Adding a pseudo-variable whose reading uses something up means adding it to the list
    // above.
    for (const PseudoVariable* variable : all_pseudo_variables())
        if (!std::ranges::count(of_a_thread, variable->name)) names.push_back(variable->name);
    std::ranges::sort(names);
    return listing(names, "Pseudo-variables ({}):", "No pseudo-variables registered",
                   [&](std::string_view name) { return described(*here.view.inspect(name)); });
}

// ---- calls and threads ----

std::string stack(const Standpoint& here, std::string_view) {
    std::vector<std::string> calls = here.context.call_stack();
    // Reversed so that number 0 is the last entry of the context's call stack. With A and then B
    // in it, the lines read "0: B" and "1: A".
    std::ranges::reverse(calls);
    return listing(calls, "Call stack:", "Call stack: (empty - at top level)",
                   [index = 0](const std::string& name) mutable { return fmt::format("{}: {}", index++, name); });
}

std::string threads(const Standpoint& here, std::string_view) {
    return listing(thread_snapshots(here), "Active threads ({}):", "", [](const ThreadSnapshot& thread) {
        return fmt::format("{}: depth={}, vars={}{}", thread.thread_id, thread.depth, thread.variables.size(),
                           thread.is_current ? " <-- current" : "");
    });
}

// Shows the shared globals and the stopped thread's own scopes; for the other threads there is
// `threads`, which gives their counts. The first heading is left out when nothing is shared, but
// the thread's line is always written.
std::string dump(const Standpoint& here, std::string_view) {
    std::string text;
    const VariableRecords shared = shared_globals(here.context.program);
    if (!shared.empty()) text = fmt::format("SHARED GLOBALS ({} vars):\n", shared.size());
    for (const VariableRecord& variable : shared)
        text += fmt::format("  {} = {}\n", variable.name, display(variable.value));

    const ThreadSnapshot own = own_snapshot(here.debugger, here.context);
    text += fmt::format("Thread ThreadId({}) (depth={}, vars={})\n", own.thread_id, own.depth, own.variables.size());
    for (const VariableRecord& variable : own.variables)
        text += fmt::format("  [Scope {}] {} = {}\n", variable.scope_index, variable.name, display(variable.value));
    return text + '\n';
}

// ---- breakpoints ----

std::string add_breakpoint(const Standpoint& here, std::string_view location) {
    const auto key = parse_breakpoint_location(location);
    if (!key) return fmt::format("Invalid breakpoint format: {}\n", location);
    here.debugger.breakpoints.add(*key);
    return fmt::format("Breakpoint added: {}\n", location);
}

std::string clear_breakpoint(const Standpoint& here, std::string_view location) {
    const auto key = parse_breakpoint_location(location);
    // A location that cannot be parsed is reported as not found, just like one without a
    // breakpoint. The test of `key` must come first, as remove dereferences it.
    return fmt::format("Breakpoint {}: {}\n", key && here.debugger.breakpoints.remove(*key) ? "removed" : "not found",
                       location);
}

std::string list_breakpoints(const Standpoint& here, std::string_view) {
    // The snapshot is a temporary that lives until listing has returned, so its entries can be
    // passed by reference. A breakpoint without a file is shown by its line number alone.
    return listing(*here.debugger.breakpoints.snapshot(), "Breakpoints:", "No breakpoints set", [](const auto& entry) {
        const BreakpointKey& key = entry.first;
        return key.file ? fmt::format("{}:{}", *key.file, key.line) : std::to_string(key.line);
    });
}

// ---- the commands ----

std::string help(const Standpoint&, std::string_view) {
    return R"(Debug commands:

Execution:
  c, continue     Resume execution until next breakpoint
  s, step         Step into next statement
  n, next         Step over (same call depth)
  o, out          Step out (return to caller)
  q, quit         Stop execution

Variables:
  p, print <var>  Inspect a variable (current scope)
  f, find <var>   Find variable across all scopes/threads
  l, locals       Show local variables
  g, globals      Show global variables
  a, all          Show all variables (globals + locals)
  m, mutations    Show all mutation variables
  pseudo          Show pseudo-variables (RND, TIME$, etc.)

State:
  stack, bt       Show call stack
  t, threads      Show active threads
  dump            Show full state snapshot

Breakpoints:
  b, break <loc>  Add breakpoint (e.g., '15' or 'file.vorex:15')
  clear <loc>     Remove breakpoint
  list            List all breakpoints

  h, help         Show this help
)";
}

// One row of the command table. A row with an `answer` prints something; a row without one only
// gives an order that ends the stop.
struct ConsoleCommand {
    // Rows with fewer words leave empty views here. These match no input, since serve_stopped
    // returns on an empty line before it searches.
    std::array<std::string_view, 3> words;
    std::string (*answer)(const Standpoint& here, std::string_view argument) = nullptr;
    // Left empty where the command works without an argument; otherwise it is printed when the
    // argument is missing.
    std::string_view without_argument = {};  // what is wrong then
    // `none` keeps the thread stopped, and the debugger's loop prompts again.
    Order order = Order::none;
};
// Searched from the top, so a word listed in two rows would reach only the first of them.
constexpr ConsoleCommand commands[] = {
    {.words = {"c", "continue"}, .order = Order::go_on},
    {.words = {"s", "step"}, .order = Order::step_into},
    {.words = {"n", "next"}, .order = Order::step_over},
    {.words = {"o", "out"}, .order = Order::step_out},
    {.words = {"q", "quit", "exit"}, .order = Order::kill},
    {{"p", "print", "inspect"}, print, "print requires a variable name"},
    {{"f", "find"}, find, "find requires a variable name"},
    {{"bt", "stack", "backtrace"}, stack},
    {{"l", "locals"}, locals},
    {{"g", "globals"}, globals},
    {{"a", "all", "vars"}, all},
    {{"t", "threads"}, threads},
    {{"dump", "snapshot"}, dump},
    {{"m", "mutations"}, mutations},
    {{"pseudo", "getters"}, pseudo},
    {{"b", "break", "breakpoint"}, add_breakpoint, "breakpoint requires a location"},
    {{"d", "clear", "delete"}, clear_breakpoint, "clear requires a location"},
    {{"list"}, list_breakpoints},
    {{"h", "?", "help"}, help},
};

/// Up to the first white space of any script.
std::string_view first_word(std::string_view line) {
    // The prefix grows by one byte until trimming shortens it, which happens once a whole space is
    // at its end, even one of several bytes. For "p score" the prefix "p " trims to "p". For
    // "list" the loop runs out at 5, and substr cuts that back to 4. The line must be trimmed
    // already: a leading space would give an empty word.
    std::size_t end = 1;
    while (end <= line.size() && trim(line.substr(0, end)).size() == end) ++end;
    return trim(line.substr(0, end));
}

// Reads commands at a stop and at no other time: nothing is ever pending, and a running program is
// not served. Not being programmatic also means that the debugger starts no overseer for it and
// does not hold back the end after an error.
class Console final : public Driver {
public:
    explicit Console(std::shared_ptr<DebugTerminal> terminal) : terminal(std::move(terminal)) {}

    bool is_programmatic() const override { return false; }
    bool has_pending() override { return false; }
    Order serve_running(const Standpoint&) override { return Order::none; }

    // The heading is the same for each reason to stop, so the end of a step looks like a
    // breakpoint. The source line appears only if it can be read, and the stack only if there are
    // calls.
    void show_stop(const Standpoint& here, const StopReason&) override {
        const SourcePosition& at = here.at;
        std::string text = fmt::format("\n=== BREAKPOINT at {} ===\n",
                                       at.file ? fmt::format("{}:{},{}", *at.file, at.line, at.column)
                                               : fmt::format("line {}, column {}", at.line, at.column));
        if (const auto source = here.debugger.source_line(at))
            text += fmt::format("{:>4} | {}\n", at.line, trim(*source));
        if (const auto calls = here.context.call_stack(); !calls.empty())
            text += fmt::format("Stack: {}\n", fmt::join(calls, " > "));
        terminal->write(text + '\n');
    }

    // Handles one typed line. "B 15" becomes the word "b" and the argument "15", runs
    // add_breakpoint and returns `none`, so the prompt comes back.
    Order serve_stopped(const Standpoint& here, const std::stop_token& ended) override {
        terminal->write("(debug) > ");
        const auto typed = terminal->read_line(ended);
        // With no line to read, the thread leaves the stop; breakpoints and any step under way
        // stay as they are.
        if (!typed) return Order::leave;
        const std::string_view line = trim(*typed);
        if (line.empty()) return Order::none;

        // Both are views into `typed`, which has to outlive them. Only the command word is
        // lowered; the argument keeps its letters, which matters for file names.
        const std::string_view written = first_word(line), argument = trim(line.substr(written.size()));
        const std::string word = lower_case(written);
        const auto command =
            std::ranges::find_if(commands, [&](const auto& row) { return std::ranges::count(row.words, word) > 0; });
        if (command == std::end(commands)) return refuse(word);
        // Checked before the answer is called, so print, find and the two breakpoint commands
        // never see an empty argument.
        if (argument.empty() && !command->without_argument.empty()) return refuse(command->without_argument);
        if (command->answer) terminal->write(command->answer(here, argument));
        return command->order;
    }

    void log(const LogMessage& told) override {
        terminal->write_line(fmt::format("[{}:{}] {}", told.file.value_or("?"), told.line, told.message));
    }

private:
    // Returning `none` keeps the thread at its stop after a mistyped command.
    Order refuse(std::string_view what) {
        terminal->write(fmt::format("Unknown command: {}. Type 'help' for available commands.\n", what));
        return Order::none;
    }

    const std::shared_ptr<DebugTerminal> terminal;
};

}  // namespace

std::unique_ptr<Driver> make_debug_console(std::shared_ptr<DebugTerminal> terminal) {
    return std::make_unique<Console>(std::move(terminal));
}

}  // namespace vorex::debug
