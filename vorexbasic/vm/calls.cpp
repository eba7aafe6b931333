/*
 * Turns a callee and the arguments in a thread's registers into a pushed frame, or into a finished
 * result. A called value is first sorted by kind: bound calls and bound methods unpack what they
 * carry, and what is no function is read by indexes. Function calls then meet in call_by_number,
 * which enters the callee on this thread or sets up another thread for async and deferred calls.
 * The arguments are not copied to a new place: their registers become the callee's first ones, and
 * the result later lies in the first of them. The frame is pushed last, so a fault in binding is
 * met while the caller's frame is still on top.
 */
#include "vorexbasic/vm/calls.h"

#include <algorithm>

#include "vorexbasic/rules/parts.h"

namespace vorex::basic2 {
namespace {

// The span holds only as long as the registers stay put, so it must be taken again after room is
// made.
std::span<Value> values_of(VmThread& thread, CallArguments arguments) {
    return std::span(thread.registers).subspan(arguments.first, arguments.count);
}

[[noreturn]] void refuse_count(const Basic2Function& function, std::size_t given) {
    const auto& parameters = function.parameters;
    // A receiver or a piped value in front isn't something the program wrote between the brackets,
    // so it is left out of both numbers. A method with self and one more parameter that gets self
    // and two values reports 1 and 2.
    const bool first_is_hidden = !parameters.empty() && (parameters[0] == "self" || parameters[0] == " value");
    fail("too-many-arguments",
         {{"name", function.name}, {"count", parameters.size() - first_is_hidden}, {"given", given - first_is_hidden}});
}

[[noreturn]] void refuse_inside_atomic(const VmThread& thread, const Routine& callee) {
    const Routine& caller = *thread.frame->routine;
    // The position in the caller's frame tells which global's update is under way, so the frame's
    // `at` must be up to date here.
    const std::string& global = caller.program->global_names[caller.place_of(thread.frame->at).atomic_global];
    fail("atomic-update-calls-function", {{"name", global}, {"function", callee.function->name}});
}

Value new_bound_call(Heap& heap, std::uint32_t function, std::span<const Value> positional, const NamedArguments* named,
                     const Value& closure, const Value& future) {
    // The order of these four has to match the item numbers in FunctionCell, by which they are
    // read later.
    Value carried[] = {heap.new_array(), heap.new_map(), closure, future};
    array_of(carried[FunctionCell::positional]).append(positional);
    if (named)
        for (const auto& [name, value] : *named) map_of(carried[FunctionCell::named]).set(name, value);
    return heap.new_function(Kind::bound_call, function, carried);
}

// A deferred call is bound on a thread too, only to find its faults at once.
void start_async_call(VmThread& thread, std::uint32_t function, CallArguments arguments, CallMode mode,
                      const Value& closure) {
    const std::span<Value> given = values_of(thread, arguments);
    auto started = std::make_unique<VmThread>(thread.engine);
    // The caller and the new thread share one future: the caller gets it as the result, and the
    // thread keeps it as its own.
    Value result = started->future = thread.heap.new_future();
    // This copies the arguments into the bound call, so it has to come before they are moved to
    // the new thread.
    if (mode == CallMode::deferred)
        result = new_bound_call(thread.heap, function, given, arguments.named, closure, result);

    started->make_room(given.size());
    std::ranges::move(given, started->registers.begin());
    // Binding on the new thread starts at its register 0. A wrong count or name fails here, before
    // the caller's register is overwritten and before the host hears of the thread.
    enter(*started, *thread.engine.code().routines[function], {0, given.size(), arguments.named}, closure);
    thread.registers[arguments.first] = std::move(result);
    // The trial thread is destroyed here. Only the bound call, with its copies and its future,
    // remains.
    if (mode == CallMode::deferred) return;

    // The caller is still at the calling step, so this is the line that started the thread.
    const CodePosition here = current_source_position(thread);
    started->origin_file = here.file;
    started->origin_line = here.line;
    thread.host->start(std::move(started));
}

/// Puts other values in the place of the first argument.
void replace_first(VmThread& thread, CallArguments& arguments, std::span<const Value> values) {
    // Room comes first, because the pointers below would not survive a move of the registers.
    thread.make_room(arguments.first + arguments.count + values.size());
    Value *const first = &thread.registers[arguments.first], *const end = first + arguments.count;
    // With no values the rest slides down over the first place. With several it moves up, last one
    // first, because source and target overlap: three arguments and three values shift two
    // arguments by two places, and the count becomes 5.
    if (values.empty()) std::move(first + 1, end, first);
    if (values.size() > 1) std::move_backward(first + 1, end, end + values.size() - 1);
    std::ranges::copy(values, first);
    // For no values this adds the largest size_t, which wraps round to taking one away.
    arguments.count += values.size() - 1;
}

bool call_bound(VmThread& thread, const FunctionCell& bound, CallArguments arguments, CallMode mode) {
    GatheredArguments all;
    // Bound names go in first and the call's own names after them, so a name given in both has the
    // value from the call.
    all.merge(bound.items[FunctionCell::named]);
    if (arguments.named)
        for (const auto& [name, value] : *arguments.named) all.named[name] = value;
    arguments.named = &all.named;
    // The bound positional values take the callee's place and so stand in front of those given
    // now.
    replace_first(thread, arguments, array_of(bound.items[FunctionCell::positional]).values());
    return call_by_number(thread, bound.function, arguments, mode, bound.items[FunctionCell::closure]);
}

void read_by_indexes(VmThread& thread, CallArguments arguments, CallMode mode) {
    const std::span<Value> values = values_of(thread, arguments);
    // Reading an item enters no function, so there is nothing to run on another thread. Within an
    // atomic update it is allowed.
    if (mode == CallMode::async || mode == CallMode::deferred) refuse(values[0], "async-needs-function");
    if (arguments.named && !arguments.named->empty()) refuse(values[0], "named-arguments-need-function");
    values[0] = index_read_chain(thread.heap, values[0], values.subspan(1));
    // The result is in the first place. The indexes are cleared so that they keep no cells alive.
    for (Value& index : values.subspan(1)) index.clear();
}

}  // namespace

std::uint32_t function_number(const Value& callee) {
    // A plain function is its number and needs no cell. The other kinds of function keep the
    // number in theirs.
    return callee.is(Kind::function) ? callee.integer() : callee.cell<FunctionCell>().function;
}

void enter(VmThread& thread, const Routine& callee, CallArguments arguments, const Value& closure) {
    const auto rest = callee.function ? callee.function->rest_index : std::nullopt;
    if (!rest && arguments.count > callee.parameters) refuse_count(*callee.function, arguments.count);
    // All of the callee's registers are made available before `base` is taken, since that pointer
    // goes into the frame.
    thread.make_room(arguments.first + callee.registers);

    Value* const base = &thread.registers[arguments.first];
    // With the rest parameter at 2 and five arguments, two are placed and three go into the array.
    // With one argument, one is placed and the array is empty.
    const std::size_t placed = std::min<std::size_t>(arguments.count, rest.value_or(callee.parameters));
    // The surplus has to be saved before the next lines overwrite the places where it lies.
    Value left_over = rest ? thread.heap.new_array({base + placed, base + arguments.count}) : Value();
    for (Value& missing : std::span(base + placed, base + callee.parameters)) missing = Value::absent();
    for (Value& local : std::span(base + callee.parameters, base + callee.locals)) local.clear();
    if (rest) base[*rest] = std::move(left_over);

    // Pushed code may have replaced the function by one that captures less.
    if (closure.is(Kind::closure)) {
        // Captured values fill the first locals behind the parameters. The smaller of the two
        // counts is copied, so that nothing is written past the locals.
        const std::span<const Value> captured = closure.cell<FunctionCell>().values();
        std::copy_n(captured.begin(), std::min<std::size_t>(captured.size(), callee.locals - callee.parameters),
                    base + callee.parameters);
    }
    if (arguments.named) {
        for (const auto& [name, value] : *arguments.named) {
            Value& parameter = base[parameter_position(*callee.function, name)];
            // A place that is no longer absent was filled by position. That also refuses the rest
            // parameter by name, since it already holds its array.
            if (!parameter.is(Kind::absent)) refuse_second_argument(*callee.function, name);
            parameter = value;
        }
    }
    *++thread.frame = {&callee, callee.steps.data(), base};
}

bool call_by_number(VmThread& thread, std::uint32_t function, CallArguments arguments, CallMode mode,
                    const Value& closure) {
    const Routine& callee = *thread.engine.code().routines[function];
    if (mode == CallMode::inside_atomic) refuse_inside_atomic(thread, callee);
    // Async and deferred calls push no frame on this thread. Their result is already in the first
    // register, hence false.
    if (mode != CallMode::plain) {
        start_async_call(thread, function, arguments, mode, closure);
        return false;
    }
    enter(thread, callee, arguments, closure);
    return true;
}

bool call_value(VmThread& thread, CallArguments arguments, CallMode mode) {
    if (!thread.registers[arguments.first].is_function()) {
        read_by_indexes(thread, arguments, mode);
        return false;
    }
    // The callee is moved out because its register is about to be overwritten. This local keeps
    // its cell alive while the call reads from it.
    const Value callee = std::move(thread.registers[arguments.first]);
    if (callee.is(Kind::bound_call)) return call_bound(thread, callee.cell<FunctionCell>(), arguments, mode);

    const bool has_receiver = callee.is(Kind::bound_method);
    // A bound method puts its receiver in the callee's place. For other functions the arguments
    // slide down by one.
    replace_first(thread, arguments, has_receiver ? callee.cell<FunctionCell>().values() : std::span<Value>());
    // The callee goes along as the closure, and enter takes captured values from it only if it is
    // of that kind.
    return call_by_number(thread, function_number(callee), arguments, mode, callee);
}

}  // namespace vorex::basic2
