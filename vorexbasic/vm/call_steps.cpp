// The steps that gather arguments and call.
#include "vorexbasic/vm/calls.h"
#include "vorexbasic/vm/steps.h"

namespace vorex::basic2::steps {
namespace {

// True means a frame was pushed, so the loop goes on in the callee. False means the result already
// lies in its register and the next step can run.
Then after_call(bool entered) { return entered ? Then::called : Then::next; }
CallMode mode_of(const Step& step) { return CallMode(step.detail); }

// Operands are places in the registers, but a call takes an index, which still holds when making
// room moves the registers' storage.
CallArguments arguments_at(VmThread& thread, Operand first, std::size_t count) {
    return {std::size_t(&thread.operand(first) - thread.registers.data()), count};
}

/// Lays what was gathered behind the `before` values from register a on.
CallArguments lay_out(VmThread& thread, const Step& step, std::size_t before, GatheredArguments& gathered) {
    // With `before` 1, register a at index 10 and three gathered values, the count is 4 and the
    // values go to 11, 12 and 13. Register 10 keeps its callee or receiver.
    CallArguments arguments = arguments_at(thread, step.a, before + gathered.positional.size());
    thread.make_room(arguments.first + arguments.count);
    std::ranges::move(gathered.positional, thread.registers.begin() + arguments.first + before);
    // This points into the caller's `gathered`, which therefore has to live until the call has
    // bound its arguments.
    arguments.named = &gathered.named;
    return arguments;
}

/// The first argument is the receiver. If it has no such method, its member of that name is called without it.
Then call_member_with(VmThread& thread, const Step& step, CallArguments arguments) {
    Value& receiver = thread.registers[arguments.first];
    // The receiver stays where it is and so becomes the method's first parameter.
    if (const auto method = method_of_value(thread.engine.program(), receiver, step.b))
        return after_call(call_by_number(thread, *method, arguments, mode_of(step)));
    // The member's value overwrites the receiver, which puts the callee in the first place, where
    // call_value looks for it.
    receiver = read_member(thread, receiver, step.b);
    return after_call(basic2::call_value(thread, arguments, mode_of(step)));
}

/// `b(c)`, with the result in a register that has another behind it.
Then read_or_call(VmThread& thread, const Step& step, Operand result) {
    const Value &from = thread.operand(step.b), &index = thread.operand(step.c);
    if (!from.is_function()) {
        // The item is read before the release, since releasing can clear the very registers that
        // `from` and `index` refer to.
        Value item = index_read(thread.heap, from, index);
        release(thread, step);
        thread.operand(result) = std::move(item);
        return Then::next;
    }
    // Copies are needed because the result's two registers may overlap those of b and c, and
    // because the release may clear these. The callee then lies in the first register and its one
    // argument behind it.
    Value both[] = {from, index};
    release(thread, step);
    std::ranges::move(both, &thread.operand(result));
    return after_call(basic2::call_value(thread, arguments_at(thread, result, 2), CallMode::plain));
}

}  // namespace

Then get_item(VmThread& thread, const Step& step) { return read_or_call(thread, step, step.a); }
// The result goes to the register that the next step has as its operand b. That step still runs
// after this one, or after the called function has returned, and takes the value from there.
Then get_item_and_store(VmThread& thread, const Step& step) { return read_or_call(thread, step, (&step + 1)->b); }

Then call_function(VmThread& thread, const Step& step) {
    return after_call(call_by_number(thread, step.b, arguments_at(thread, step.a, step.c), mode_of(step)));
}

Then call_value(VmThread& thread, const Step& step) {
    // The callee itself lies in register a, in front of the c arguments, so it is counted too.
    return after_call(basic2::call_value(thread, arguments_at(thread, step.a, step.c + 1), mode_of(step)));
}

Then call_member(VmThread& thread, const Step& step) {
    // Here c already counts the receiver, unlike the count for call_value.
    return call_member_with(thread, step, arguments_at(thread, step.a, step.c));
}

Then adopt(VmThread& thread, const Step& step) {
    // A map is handed to the function as an argument, and the function's result replaces it. Any
    // other value stays as it is.
    return thread.operand(step.a).is(Kind::map) ? call_function(thread, step) : Then::next;
}

// A bound call made by a deferred call carries its future among its items. For anything else the
// answer is an empty Value.
Then task_future(VmThread& thread, const Step& step) {
    const Value& task = thread.operand(step.b);
    return give(thread, step,
                task.is(Kind::bound_call) ? task.cell<FunctionCell>().items[FunctionCell::future] : Value());
}

// ---- arguments that are gathered ----

GatheredArguments take_gathered(VmThread& thread) {
    // The lists form a stack, because an argument being gathered may contain a gathered call of
    // its own. The innermost list is taken off before its call is made, so the outer one is on top
    // again.
    GatheredArguments gathered = std::move(thread.gathering.back());
    thread.gathering.pop_back();
    return gathered;
}

// Opens a list that the following gather steps fill, until one of the gathered calls takes it
// away.
Then gather(VmThread& thread, const Step&) {
    thread.gathering.emplace_back();
    return Then::next;
}

Then gather_one(VmThread& thread, const Step& step) {
    // The value is copied into the list before its register is released.
    thread.gathering.back().positional.push_back(thread.operand(step.a));
    return release(thread, step);
}

Then gather_spread(VmThread& thread, const Step& step) {
    thread.gathering.back().spread(thread.operand(step.a));
    return release(thread, step);
}

Then gather_map(VmThread& thread, const Step& step) {
    thread.gathering.back().merge(thread.operand(step.a));
    return release(thread, step);
}

Then call_gathered(VmThread& thread, const Step& step) {
    GatheredArguments gathered = take_gathered(thread);
    // Remapping reads from register a on, so it has to be done before lay_out writes the arguments
    // over those same registers.
    if (const std::uint32_t remap = step.c; remap != no_remap) {
        const Basic2Program& program = program_of(thread);
        gathered.positional = remap_arguments(program.functions[step.b], program.remap_table[remap],
                                              &thread.operand(step.a), std::move(gathered.positional));
    }
    return after_call(call_by_number(thread, step.b, lay_out(thread, step, 0, gathered), mode_of(step)));
}

Then call_value_gathered(VmThread& thread, const Step& step) {
    GatheredArguments gathered = take_gathered(thread);
    // The callee is already in register a, so the gathered values start one register behind it.
    return after_call(basic2::call_value(thread, lay_out(thread, step, 1, gathered), mode_of(step)));
}

Then call_member_gathered(VmThread& thread, const Step& step) {
    GatheredArguments gathered = take_gathered(thread);
    return call_member_with(thread, step, lay_out(thread, step, 1, gathered));
}

// ---- arguments that go straight to their parameters ----

Then reserve(VmThread& thread, const Step& step) {
    // Absent marks a parameter that nobody has given yet. The steps that fill in defaults or
    // demand an argument test for that mark.
    for (Value& place : std::span(&thread.operand(step.a), step.c)) place = Value::absent();
    return Then::next;
}

// The map lies in register a, right behind the reserved places.
Then merge_to(VmThread& thread, const Step& step) {
    const Basic2Program& program = program_of(thread);
    const Basic2Function& function = program.functions[step.b];
    Value* const map = &thread.operand(step.a);
    // The parameters' places start as many registers before the map as the function has
    // parameters. With three of them and the map in register 8, the first place is register 5.
    apply_call_modifiers(function, program.fixed_flags_table[step.c], *map, map - function.parameters.size());
    // The map was only a carrier. Clearing it leaves nothing alive above the arguments, as a call
    // requires.
    map->clear();
    return Then::next;
}

Then screen(VmThread& thread, const Step& step) {
    require_plain(thread.operand(step.a));
    return Then::next;
}

Then require(VmThread& thread, const Step& step) {
    // The function has to be fetched before the frame is dropped, since it belongs to the callee.
    const Basic2Function& function = *thread.frame->routine->function;
    --thread.frame;  // it is the caller's fault
    // Operand a is a distance in bytes, so dividing by the size of a Value gives the parameter's
    // number: a distance of two Values names parameters[2].
    fail("missing-argument", {{"name", function.name}, {"param", function.parameters[step.a / sizeof(Value)]}});
}

}  // namespace vorex::basic2::steps
