#include "vorexcore/exec/context.h"

#include <fmt/format.h>
#include <pthread.h>
#include <sys/mman.h>

#include <algorithm>

#include "vorexchannel/turns.h"
#include "vorexcore/exec/debugger.h"
#include "vorexcore/exec/memory_buffer.h"
#include "vorexcore/exec/reports.h"
#include "vorexcore/exec/system.h"
#include "vorexcore/exec/threads.h"
#include "vorexcore/syntax/tree.h"
#include "vorexerror/log.h"
#include "vorexerror/report.h"

namespace vorex {
namespace {

constexpr std::size_t stack_slots = std::size_t(1) << 18;  // memory is taken as it is first used
constexpr std::size_t stack_reserve = 1024 * 1024;         // what one call and all that it does may need

char* lowest_stack_address() {
    pthread_attr_t attributes;
    void* lowest = nullptr;
    std::size_t size = 0;
    if (pthread_getattr_np(pthread_self(), &attributes) != 0) return nullptr;
    pthread_attr_getstack(&attributes, &lowest, &size);
    pthread_attr_destroy(&attributes);
    return static_cast<char*>(lowest);
}

/// Otherwise the system may give 2 MiB at the first use of a byte, and each thread has a stack.
void refuse_huge_pages(std::byte* memory, std::size_t size) {
    constexpr std::uintptr_t page = 4096;
    const auto start = (reinterpret_cast<std::uintptr_t>(memory) + page - 1) & ~(page - 1);
    const auto end = reinterpret_cast<std::uintptr_t>(memory + size) & ~(page - 1);
    ::madvise(reinterpret_cast<void*>(start), end - start, MADV_NOHUGEPAGE);
}

GameValue* find_other(const Frame& frame, const Symbol& name) {
    if (frame.others)
        for (auto& [other, value] : *frame.others)
            if (other == &name) return &value;
    return nullptr;
}

}  // namespace

ExecContext::ExecContext(Program& program, std::string thread_name)
    : program(program), thread_name(std::move(thread_name)), stopping(program.stop.token()) {
    control.frame = &control.base;
}

ExecContext::~ExecContext() { give_back(reinterpret_cast<GameValue*>(stack.get())); }

std::shared_ptr<ExecContext> ExecContext::make(Program& program, const ExecContext* parent, std::string thread_name) {
    std::shared_ptr<ExecContext> made(new ExecContext(program, std::move(thread_name)));
    made->begin_errand();
    if (parent) {
        made->drawing.screen_width = parent->drawing.screen_width;
        made->drawing.screen_height = parent->drawing.screen_height;
        made->drawing.current_layer = parent->drawing.current_layer;
        made->drawing.saved_layer = parent->drawing.saved_layer;
        made->drawing.text = parent->drawing.text;
        made->parents_base_size = parent->base_size;
        made->started_in = parent->scene;
    } else {
        made->open_base();  // the others may wait for a thread in their thousands, and need no slots till then
    }
    return made;
}

void ExecContext::begin_errand() {
    static std::atomic<std::uint64_t> begun{0};
    errand = ++begun;
}

void ExecContext::open_stack() {
    stack = std::make_unique_for_overwrite<std::byte[]>(stack_slots * sizeof(GameValue));
    refuse_huge_pages(stack.get(), stack_slots * sizeof(GameValue));
    control.base.slots = control.slots = stack_top = reinterpret_cast<GameValue*>(stack.get());
    stack_end = stack_top + stack_slots;
    take(base_size = parents_base_size);
}

void ExecContext::open_base() {
    if (!stack) open_stack();
    const std::vector<Symbol*>& names = program.main_names.list;
    if (names.size() <= base_size) return;
    if (!take(names.size() - base_size)) return report("", "The program has too many variables");
    for (; base_size < names.size(); ++base_size)  // only the first context writes: later ones have company
        if (names[base_size]->base_slot < 0) names[base_size]->base_slot = static_cast<int>(base_size);
}

// ---- running ----

char* stack_floor_of_this_thread() {
    thread_local char* const floor = lowest_stack_address() + stack_reserve;
    return floor;
}

ExecContext::Running::Running(ExecContext& context) : context(context) {
    if (!context.stack) context.open_stack();
    context.own.lock();
    context.stack_floor = stack_floor_of_this_thread();
    context.look_anew();
    TurnTaker::here = {};
}
ExecContext::Running::~Running() {
    context.own.unlock();
    if (context.program.debugger) context.program.debugger->thread_ended(context);
}
void ExecContext::Running::lend() noexcept {
    if (const auto flag = std::exchange(context.set_at_wait, nullptr)) *flag = true;
    context.own.unlock();
}

ExecContext::Aside::Aside(ExecContext& context)
    : context(context), outer(std::exchange(context.stopping.innermost, &signal)), signal(outer->token()) {}
ExecContext::Aside::~Aside() {
    context.stopping.innermost = outer;
    if (ended) context.halted.fetch_and(~std::uint32_t(ASIDE_ENDED));
}

void ExecContext::Aside::end() {
    ended = true;
    context.halted.fetch_or(ASIDE_ENDED);
    signal.stop();
}

void ExecContext::wait_while_visited() {
    own.unlock();
    for (std::uint32_t now; (now = halted.load()) & VISITED;) halted.wait(now);
    own.lock();
}

bool ExecContext::enter_slowly(const SourcePosition& at) {
    if (halted & VISITED) wait_while_visited();
    if (should_stop()) return false;
    const std::uint64_t count = statements.load(std::memory_order_relaxed);
    if (count > refuse_after) {
        report(Report::no_yield, {count - (refuse_after - budget)});
        return false;
    }
    wait_while_paused();
    if (stopped()) return false;
    if (program.signals & Program::TRACED) trace(at);
    if ((program.signals & Program::DEBUGGED) && program.debugger) {
        program.debugger->before_statement(*this, at);
        return !should_stop();
    }
    return true;
}

void ExecContext::wait_while_paused() {
    while ((program.signals & Program::PAUSED) && channel_wait(std::chrono::milliseconds(50), stopping)) {}
}

bool ExecContext::relies_on_the_departed() {
    constexpr int often = 100;
    static thread_local int times_met;
    const auto now = std::chrono::steady_clock::now();
    if (met_departed < last_look) met_departed = now, times_met = 0;
    return ++times_met < often || now - met_departed <= std::chrono::seconds(1);
}

bool ExecContext::wait(std::chrono::nanoseconds time) {
    end_turn(*this);
    const bool goes_on = channel_wait(time, stopping);
    look_anew();
    return goes_on;
}

void ExecContext::after_statement(const SourcePosition& at) {
    if (program.debugger) program.debugger->after_statement(*this, at);
}

void ExecContext::trace(const SourcePosition& at) const {
    std::string calls;
    for (const auto& name : call_stack()) calls += " > " + name;
    warn("[{}] {}{}{}", thread_name,
         at.file ? fmt::format("{}:{},{}", *at.file, at.line, at.column)
                 : fmt::format("line {}, column {}", at.line, at.column),
         calls, program.describe ? program.describe(at) : "");
}

void ExecContext::reset_budget() {
    const std::uint64_t count = statements.load(std::memory_order_relaxed);
    refuse_after = count + budget;
    frame_due = count + frame_after;
    commands_at_frame = program.commands_posted.load(std::memory_order_relaxed);
}

void ExecContext::end_frame_if_due() {
    constexpr std::uint64_t commands_a_frame = 64;
    if (statements.load(std::memory_order_relaxed) < frame_due &&
        (program.server_side || program.frame_open || program.commands_posted - commands_at_frame < commands_a_frame))
        return;
    take_breath();
}

void ExecContext::take_breath() {
    reset_budget();
    if (frame_time_ms) channel_wait(std::chrono::milliseconds(1), stopping);
}

void ExecContext::yield(std::uint64_t longest_ms) {
    reset_budget();
    if (frame_time_ms) wait(std::chrono::milliseconds(std::min(frame_time_ms, longest_ms)));
}

void ExecContext::stop() {
    halted.fetch_or(HALTED);
    stopping.stop();
}

static void log_end(const char* what, const SourcePosition& at) {
    std::string name = "None";
    if (at.file) {
        name = "Some(\"";
        for (const char c : *at.file) {
            if (c == '"' || c == '\\') name += '\\';
            name += c;
        }
        name += "\")";
    }
    warn("[exec.{}] line={} col={} file={}", what, at.line, at.column, name);
}

void ExecContext::halt() {
    log_end("halt", where());
    stop();
}

void ExecContext::kill() {
    log_end("kill", where());
    program.kill();
}

// ---- reports ----

SourcePosition ExecContext::where() const {
    if (locator)
        if (const SourcePosition told = locator->position(); told.line > 0) return told;
    return position ? *position : SourcePosition{};
}

void ExecContext::report(std::string_view statement, std::string_view message, std::optional<std::string_view> hint) {
    const std::string heard = statement.empty() ? std::string(message) : fmt::format("{}: {}", statement, message);
    if (program.debugger && program.debugger->note_error(*this, heard)) return;
    if (stopped()) return;  // what a stopped thread leaves undone is no fault of the game

    ProgramError error{.message = std::string(message)};
    if (!statement.empty()) error.statement = statement;
    if (hint)
        error.hint = hint;
    else if (program.language == LanguageKind::Python)
        error.hint = language_note(statement, message);
    const SourcePosition at = where();
    if (at.file) error.file = *at.file;
    error.line = at.line;
    error.column = at.column;
    error.report = format_report(statement, message, error.hint, error.file, error.line, error.column);
    if (program.system) program.system->send(error);
    if (program.debugger && program.debugger->defer_end(*this, heard)) return;
    halt();
    kill();
    if (program.system) program.system->send_end(1);
}

void ExecContext::report_resource(std::string_view statement, std::string_view error) {
    report(statement, Report::graphics_error, {statement, error, resource_message(statement, error)});
}

void ExecContext::report(std::string_view statement, Report report, ReportValues values, std::size_t tip) {
    const Wording words = worded(report, values, tip, program.language);
    this->report(statement, words.message, words.tip);
}

void ExecContext::report(Report report, ReportValues values, std::size_t tip) {
    const Wording words = worded(report, values, tip, program.language);
    this->report(words.statement == "*" ? "" : words.statement, words.message, words.tip);
}

// ---- pacing and the call stack ----

bool ExecContext::pace_due(const SourcePosition& at, double seconds) {
    return pace_due(fmt::format("{}:{}:{}", at.file ? *at.file : "", at.line, at.column), seconds);
}

bool ExecContext::pace_due(std::string_view place, double seconds) {
    using namespace std::chrono;
    constexpr auto latest = milliseconds(250);  // beyond this a new rhythm begins
    // Each ASYNC call has a thread of its own name, in Vorex BASIC 2 with "thread:" before it.
    const bool is_async = thread_name.starts_with("async:") || thread_name.starts_with("thread:async:");
    const std::string_view thread = is_async ? std::string_view("async") : thread_name;
    const std::string key = fmt::format("{}#{}", thread, place);
    const auto interval = duration_cast<nanoseconds>(duration<double>(seconds > 0 ? std::min(seconds, 1e9) : 0));
    const auto now = steady_clock::now();
    std::lock_guard hold(program.pacing.lock);
    const auto [last, is_first] = program.pacing.last.try_emplace(key, now);
    if (is_first) return true;
    const auto due = last->second + interval;
    if (now < due) return false;
    last->second = now - due <= latest ? due : now;
    return true;
}

ExecContext::Labelled::Labelled(ExecContext& context, std::string label) : context(context) {
    frame.slots = context.control.slots;
    frame.caller = context.control.frame;
    frame.called_from = context.position;
    frame.label = std::move(label);
    context.control.frame = &frame;
}

std::optional<std::string> ExecContext::with_room() const {
    for (auto with = drawing.with_stack.rbegin(); with != drawing.with_stack.rend(); ++with)
        if (with->is_room) return display(with->value);
    return {};
}

std::vector<std::string> ExecContext::call_stack() const {
    std::vector<std::string> names;
    for (const Frame* call = control.frame; call != &control.base; call = call->caller)
        if (call->function || call->label) names.push_back(call->function ? call->function->name->name : *call->label);
    std::ranges::reverse(names);
    return names;
}

// ---- variables ----

GameValue* ExecContext::in_base(const Symbol& name) const {
    if (control.base.text) [[unlikely]] {
        const std::vector<Symbol*>& names = control.base.text->list;
        const auto found = std::ranges::find(names, &name);
        GameValue* value = found == names.end() ? nullptr : &control.base.slots[found - names.begin()];
        return value && value->is_set() ? value : nullptr;
    }
    if (name.base_slot < 0 || static_cast<std::size_t>(name.base_slot) >= base_size) return nullptr;
    GameValue& value = control.base.slots[name.base_slot];
    return value.is_set() ? &value : nullptr;
}

GameValue ExecContext::read_outer(const Symbol& name) const {
    if (name.in_base.load(std::memory_order_relaxed))
        if (const GameValue* value = in_base(name)) return *value;
    GameValue value = name.global.load();
    return value.is_set() ? value : GameValue();
}

void ExecContext::assign_outer(GameValue* frame_slots, int slot, Symbol& name, GameValue value) {
    GameValue* there = name.in_base.load(std::memory_order_relaxed) ? in_base(name) : nullptr;
    if (there)
        *there = std::move(value);
    else if (frame_slots == control.base.slots || name.global.is_set())
        name.global.store(std::move(value));
    else
        frame_slots[slot] = std::move(value);
}

bool ExecContext::is_constant(const Symbol& name, const Frame& in) {
    const Symbol::Constant where = name.constant.load(std::memory_order_relaxed);
    return where == Symbol::EVERYWHERE || (where == Symbol::IN_CALLS && std::ranges::count(in.constants, &name));
}

bool ExecContext::refuse_constant(const Symbol& name, const Frame& in) {
    if (!is_constant(name, in)) return false;
    report(Report::constant_assigned, {name.name});
    return true;
}

const Names& ExecContext::names() const {
    const Frame& frame = *control.frame;
    return frame.function ? frame.function->names : frame.text ? *frame.text : program.main_names;
}

GameValue* ExecContext::local(const Symbol& name) const {
    const bool of_top_level = name.base_slot >= 0 && static_cast<std::size_t>(name.base_slot) < base_size;
    const Frame& frame = *control.frame;
    const Names* const names = frame.function ? &frame.function->names : frame.text;
    if (!names && !frame.label && of_top_level) return &frame.slots[name.base_slot];
    if (names)
        for (std::size_t i = 0; i < names->list.size(); ++i)
            if (names->list[i] == &name) return &frame.slots[i];
    return find_other(*control.frame, name);
}

GameValue ExecContext::read_by_name(std::string_view name) {
    const Symbol* symbol = program.find(name);
    if (!symbol) return {};
    if (symbol->pseudo) return symbol->pseudo(*this);
    const GameValue* value = local(*symbol);
    return value && value->is_set() ? *value : read_outer(*symbol);
}

bool ExecContext::has_variable(std::string_view name) {
    const Symbol* symbol = program.find(name);
    if (!symbol) return false;
    const GameValue* value = local(*symbol);
    return (value && value->is_set()) || has_outer(*symbol);
}

void ExecContext::assign_by_name(std::string_view name, GameValue value) {
    Symbol& symbol = *program.intern(name);
    symbol.stored = true;
    if (refuse_constant(symbol, *control.frame)) return;
    GameValue* there = local(symbol);
    if (there && there->is_set()) {
        *there = std::move(value);
    } else if (there) {
        assign_outer(control.slots, static_cast<int>(there - control.slots), symbol, std::move(value));
    } else if (GameValue* outer = in_base(symbol)) {
        *outer = std::move(value);
    } else if (control.frame == &control.base || symbol.global.is_set()) {
        symbol.global.store(std::move(value));
    } else {
        if (!control.frame->others)
            control.frame->others = std::make_unique<std::vector<std::pair<Symbol*, GameValue>>>();
        control.frame->others->emplace_back(&symbol, std::move(value));
    }
}

}  // namespace vorex
