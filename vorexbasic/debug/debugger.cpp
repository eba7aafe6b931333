#include "vorexbasic/debug/debugger.h"

#include <algorithm>
#include <set>
#include <utility>

#include "vorexbasic/debug/views.h"

namespace vorex::basic2 {
namespace {

DebuggedThread& state_of(VmThread& thread) {
    if (!thread.debugged) thread.debugged = std::make_shared<DebuggedThread>();
    return *thread.debugged;
}

DebugStop& stop(VmThread& thread, StopReason reason) {
    DebuggedThread& state = state_of(thread);
    const auto [file, line] = current_source_position(thread);
    state.step.reset();
    state.stopped_at = thread.frame->at;
    return state.stop.emplace(DebugStop{reason, std::string(file), line});
}

bool ends_with_path(std::string_view path, std::string_view end) {
    return path.size() > end.size() && path.ends_with(end) && path[path.size() - end.size() - 1] == '/';
}

std::optional<std::uint32_t> find_source_file(const std::vector<std::string>& names, std::string_view path) {
    auto found = std::ranges::find(names, path);
    if (found == names.end())
        found = std::ranges::find_if(
            names, [&](const auto& name) { return ends_with_path(name, path) || ends_with_path(path, name); });
    if (found == names.end()) return {};
    return found - names.begin();
}

bool step_ends(const DebuggedThread& state, std::size_t depth) {
    return state.step == StepMode::into || (state.step == StepMode::over && depth <= state.step_depth) ||
           (state.step == StepMode::out && depth < state.step_depth);
}

}  // namespace

Debugger::Debugger(RunningEngine& engine) : engine(engine) { engine.hook = this; }
Debugger::~Debugger() { engine.hook = nullptr; }

const std::vector<Debugger::Line>& Debugger::breakable_lines() {
    if (std::exchange(breakable_version, engine.version()) == engine.version()) return breakable;
    const Basic2Program& program = engine.program();
    std::set<Line> lines;
    for (std::size_t at = 0; at < program.code.size(); ++at)
        if (program.instruction_lines[at] != 0)
            lines.emplace(program.instruction_files[at], program.instruction_lines[at]);
    breakable.assign(lines.begin(), lines.end());
    return breakable;
}

std::optional<std::uint32_t> Debugger::set_breakpoint(std::string_view path, std::uint64_t line,
                                                      Breakpoint breakpoint) {
    const auto file = find_source_file(engine.program().file_names, path);
    if (!file || !std::in_range<std::uint32_t>(line)) return {};
    const auto& lines = breakable_lines();
    const auto next = std::ranges::lower_bound(lines, Line(*file, line));
    if (next == lines.end() || next->first != *file) return {};
    breakpoints[*next] = std::move(breakpoint);
    return next->second;
}

std::vector<std::string> Debugger::source_files() {
    std::vector<std::string> names;
    for (const auto& [file, line] : breakable_lines())
        if (const std::string& name = engine.program().file_names[file];
            name != debug_file && (names.empty() || names.back() != name))
            names.push_back(name);
    return names;
}

void Debugger::step(VmThread& thread, StepMode mode) {
    DebuggedThread& state = state_of(thread);
    state.step = mode;
    state.step_depth = thread.calls().size();
}

const DebugStop* Debugger::stop_of(const VmThread& thread) {
    return thread.debugged && thread.debugged->stop ? &*thread.debugged->stop : nullptr;
}

std::vector<DebugEvent> Debugger::take_events() {
    std::vector<DebugEvent> taken(std::make_move_iterator(events.begin()), std::make_move_iterator(events.end()));
    events.clear();
    return taken;
}

void Debugger::tell(const VmThread& thread, std::string text, bool is_error) {
    if (events.size() == most_events) events.pop_front();
    const auto [file, line] = current_source_position(thread);
    events.push_back({std::string(file), line, std::move(text), is_error});
}

bool Debugger::watches(VmThread& thread) {
    DebuggedThread& state = state_of(thread);
    state.stop.reset();
    state.stopped_at = nullptr;
    const bool needed = state.step || pause_requested || !breakpoints.empty();
    if (!needed) state.line_marks.clear();
    return needed;
}

bool Debugger::stops_before(VmThread& thread) {
    DebuggedThread& state = state_of(thread);
    const std::size_t depth = thread.calls().size();
    state.line_marks.resize(depth);
    const Routine& routine = *thread.frame->routine;
    const StepPlace& place = routine.place_of(thread.frame->at);
    const Line line(place.file, place.line);
    if (place.line == 0 || state.line_marks.back() == line) return false;

    // A step into a function ends on its first statement, not on the FUNCTION line, where defaults are filled in.
    const bool entering = std::exchange(state.line_marks.back(), line).second == 0 && routine.function &&
                          routine.function->line == place.line;
    if (pause_requested.exchange(false))
        stop(thread, StopReason::Pause);
    else if (!entering && step_ends(state, depth))
        stop(thread, StopReason::Step);
    else if (breakpoint_stops(thread, line))
        stop(thread, StopReason::Breakpoint);
    return state.stop.has_value();
}

bool Debugger::stops_after_error(VmThread& thread, const VorexError& error) {
    if (stop_on_error_values) stop(thread, StopReason::ErrorValue).error = error;
    return stop_on_error_values;
}

bool Debugger::breakpoint_stops(VmThread& thread, Line line) {
    const auto placed = breakpoints.find(line);
    if (placed == breakpoints.end()) return false;
    // Evaluated code may lend the lock, and the breakpoints may change meanwhile.
    const Breakpoint breakpoint = placed->second;
    const auto evaluate = [&](const std::string& text) {
        return oversee(thread, [&] { return debug_evaluate(thread, *thread.host, 0, "(" + text + ")", &cache); });
    };
    try {
        if (breakpoint.condition && !evaluate(*breakpoint.condition).is_true()) return false;
        if (++*breakpoint.hits <= breakpoint.hit_target) return false;
        if (!breakpoint.log_message) return true;
        tell(thread, value_to_text(evaluate(*breakpoint.log_message)), false);
        return false;
    } catch (const VorexError& error) {
        tell(thread, message_error_display(*engine.program().messages, error), true);
        return true;
    }
}

}  // namespace vorex::basic2
