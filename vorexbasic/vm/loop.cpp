/*
 * Runs a thread's steps until it finishes, waits, is stopped or has used up its slice. Each step's
 * code picks a label, and the label's quick form works on a local copy of the position and the
 * register base. A quick form that can't deal with its operands answers `nothing`, and the general
 * function then does the same step from the beginning, so the operands must still be as they were.
 * The copied position is written back to the frame before a general step, a hook or a yield, and
 * the frame is read again after the first two.
 */
#include "vorexbasic/vm/loop.h"

#include <functional>

#include "vorexbasic/rules/walks.h"
#include "vorexbasic/vm/steps.h"

namespace vorex::basic2 {
namespace {

/// What the quick form of a step did. `nothing` leaves it to the general one.
enum class Did { it, nothing, last_step };

#define INLINE [[gnu::always_inline]]
using In = const Value&;

INLINE inline bool both(Kind kind, In left, In right) { return left.kind == kind && right.kind == kind; }

/// Coordinates of two numbers are added to and subtracted from each other, and multiplied by numbers.
template <class Apply>
[[gnu::noinline]] bool calculate_pairs(Value& into, In left, In right, Apply apply) {
    // A pair has two integers, and a real_pair has two reals.
    const auto is_pair = [](In value) { return value.is(Kind::pair) || value.is(Kind::real_pair); };
    const auto is_whole = [](In value) { return value.is(Kind::pair) || value.is(Kind::integer); };
    constexpr bool scales = std::same_as<Apply, std::multiplies<>>;
    // The pair has to be on the left. A number times a pair is left to the general step.
    if (!is_pair(left) || !(scales ? right.is_number() : is_pair(right))) return false;

    const bool whole = is_whole(left) && is_whole(right);
    const auto part = [&](Value::Word one, Value::Word other) -> Value::Word {
        // Going through unsigned numbers makes an overflow wrap round, where signed arithmetic
        // would be undefined.
        if (whole) return {std::int64_t(apply(std::uint64_t(one.integer), std::uint64_t(other.integer)))};
        return {.real = apply(is_whole(left) ? one.integer : one.real, is_whole(right) ? other.integer : other.real)};
    };
    // A number has its value in `first`, so scaling uses that word for both coordinates: (2, 3) *
    // 4 gives (8, 12). One real is enough to make the result real: (2, 3) + (0.5, 1.0) gives (2.5,
    // 4.0).
    into = Value(whole ? Kind::pair : Kind::real_pair, part(left.first, right.first),
                 part(left.second, scales ? right.first : right.second));
    return true;
}

/// The quick forms, a function each. All are inlined and `this` goes nowhere else, so the members stay in registers.
/// None of them fails or makes a cell.
struct Loop {
    VmThread& thread;
    // What is left of the slice. Backward jumps and calls count it down, and other steps cost
    // nothing. Calls may take it below zero.
    std::int64_t steps;
    const bool hooked;
    // The running copy of the frame's position. The frame's own `at` is behind while quick forms
    // run.
    const Step* at = nullptr;
    char* base = nullptr;
    // An operand for a static is one more than its distance in bytes from the start of the
    // statics. Taking the one off here saves doing so at each access.
    char* const statics = thread.statics - 1;
    const std::shared_ptr<const Routine>* routines = nullptr;

    // Has to follow whatever may have pushed or popped a frame, moved the registers or replaced
    // the routines, since all three pointers would be out of date.
    INLINE void take_up_frame() {
        at = thread.frame->at;
        base = reinterpret_cast<char*>(thread.frame->base);
        routines = thread.engine.code().routines.data();
    }

    // Operands are distances in bytes, so finding a register takes one addition and no
    // multiplication.
    INLINE Value& local(Operand place) { return *reinterpret_cast<Value*>(base + place); }
    template <int is_static>
    INLINE Value& operand(Operand place) {
        return is_static ? *reinterpret_cast<Value*>(statics + place) : local(place);
    }
    /// Clears those of these operands that are spent.
    template <int which>
    INLINE void release() {
        // `which` is known when compiling, and `spent` is a property of the step. This has to run
        // while `at` is still on that step. Only locals are cleared here.
        if (which & A && at->spent & A) local(at->a).clear();
        if (which & B && at->spent & B) local(at->b).clear();
        if (which & C && at->spent & C) local(at->c).clear();
    }

    INLINE Did go_on() {
        ++at;
        return Did::it;
    }
    INLINE Did give(Value& into, auto number) {
        into.set(number);
        return go_on();
    }
    INLINE void move_by(Operand bytes) {
        at = reinterpret_cast<const Step*>(reinterpret_cast<const char*>(at) + bytes);
    }
    INLINE Did jump() {
        // The distance is read first, because moving changes the step it is read from.
        const Operand by = at->c;
        move_by(by);
        // Forward jumps are free. Backward ones use up the slice, so no loop can run on without a
        // yield. On the last step `at` is already at the target, and the next run starts there.
        return by > 0 || --steps > 0 ? Did::it : Did::last_step;
    }
    INLINE Did jump_if(bool holds) { return holds ? jump() : go_on(); }

    INLINE Did copy(Value& into, In from) {
        into = from;
        return go_on();
    }
    INLINE Did move(Value& into, Value& from) {
        into = std::move(from);
        return go_on();
    }
    INLINE Did clear(Value& value) {
        value.clear();
        return go_on();
    }

    // ---- arithmetic ----

    INLINE Did calculate(Value& into, In left, In right, auto apply) {
        // Integers are calculated as unsigned, so that the largest one plus 1 wraps round to the
        // smallest instead of being undefined.
        if (both(Kind::integer, left, right)) [[likely]]
            return give(into, std::int64_t(apply(std::uint64_t(left.integer()), std::uint64_t(right.integer()))));
        if (both(Kind::real, left, right)) return give(into, apply(left.real(), right.real()));
        // An integer with a real ends up here, and the result is real.
        if (left.is_number() && right.is_number()) return give(into, apply(left.number(), right.number()));
        return calculate_pairs(into, left, right, apply) ? go_on() : Did::nothing;
    }
    INLINE Did add(Value& into, In left, In right) { return calculate(into, left, right, std::plus()); }
    INLINE Did subtract(Value& into, In left, In right) { return calculate(into, left, right, std::minus()); }
    INLINE Did multiply(Value& into, In left, In right) { return calculate(into, left, right, std::multiplies()); }
    INLINE Did divide(Value& into, In left, In right) {
        // Division by zero is left to the general step. Two integers are divided as reals too, so
        // 7 / 2 is 3.5.
        if (!left.is_number() || !right.is_number() || right.number() == 0) return Did::nothing;
        return give(into, left.number() / right.number());
    }
    // Many processors divide 32 bits several times faster than 64.
    INLINE Did divide_whole(Value& into, In left, In right, auto apply) {
        // Refusing divisors below 1 keeps out zero, and also the smallest integer divided by -1,
        // whose result doesn't fit.
        if (!both(Kind::integer, left, right) || right.integer() <= 0) [[unlikely]]
            return Did::nothing;
        // The bits above the low 32 are all zero only if both numbers lie between 0 and
        // 4294967295. A negative left side has its high bits set and so takes the 64-bit way.
        if ((left.integer() | right.integer()) >> 32) return give(into, apply(left.integer(), right.integer()));
        return give(into, std::int64_t(apply(std::uint32_t(left.integer()), std::uint32_t(right.integer()))));
    }
    INLINE Did int_divide(Value& into, In left, In right) { return divide_whole(into, left, right, std::divides()); }
    INLINE Did modulo(Value& into, In left, In right) { return divide_whole(into, left, right, std::modulus()); }
    INLINE Did make_pair(Value& into, In x, In y) {
        // Coordinates must be of the same kind, since their words are copied as they are. An
        // integer beside a real is left to the general step.
        if (!x.is_number() || x.kind != y.kind) return Did::nothing;
        into = Value(x.is(Kind::integer) ? Kind::pair : Kind::real_pair, x.first, y.first);
        return go_on();
    }

    INLINE Did make_range(Value& into, In first, In last) {
        if (!both(Kind::integer, first, last)) return Did::nothing;
        into = Value(Kind::range, first.first, last.first);
        return go_on();
    }

    // ---- tests ----

    INLINE bool truth_of(In value) {
        // An integer holds no cell, so it may stay in its register even if it is spent.
        if (value.is(Kind::integer)) [[likely]]
            return value.integer();
        // The truth is found before the release, which may clear the value.
        const bool truth = value.is_true();
        release<A>();
        return truth;
    }
    INLINE Did if_true(In value) { return jump_if(truth_of(value)); }
    INLINE Did unless_true(In value) { return jump_if(!truth_of(value)); }
    INLINE Did if_present() { return jump_if(!local(at->a).is(Kind::absent)); }

    // Comparing with `wanted` lets one test serve both the if and the unless steps. `unless_less`
    // can't be replaced by `if_at_least`: if one side is not a number, both comparisons are false,
    // so the first jumps and the second doesn't.
    INLINE Did test(bool wanted, In left, In right, auto holds) {
        if (both(Kind::integer, left, right)) [[likely]]
            return jump_if(holds(left.integer(), right.integer()) == wanted);
        if (left.is_number() && right.is_number()) return jump_if(holds(left.number(), right.number()) == wanted);
        return Did::nothing;
    }
    INLINE Did if_equal(In left, In right) { return test(true, left, right, std::equal_to()); }
    INLINE Did unless_equal(In left, In right) { return test(false, left, right, std::equal_to()); }
    INLINE Did if_less(In left, In right) { return test(true, left, right, std::less()); }
    INLINE Did unless_less(In left, In right) { return test(false, left, right, std::less()); }
    INLINE Did if_greater(In left, In right) { return test(true, left, right, std::greater()); }
    INLINE Did unless_greater(In left, In right) { return test(false, left, right, std::greater()); }
    INLINE Did if_at_most(In left, In right) { return test(true, left, right, std::less_equal()); }
    INLINE Did unless_at_most(In left, In right) { return test(false, left, right, std::less_equal()); }
    INLINE Did if_at_least(In left, In right) { return test(true, left, right, std::greater_equal()); }
    INLINE Did unless_at_least(In left, In right) { return test(false, left, right, std::greater_equal()); }

    INLINE Did start_walk(In walked) {
        // The walk's state occupies the registers from a on. Here only ranges are started, and
        // other values go to the general step.
        Walk& walk = reinterpret_cast<Walk&>(local(at->a));
        return walked.is(Kind::range) && walk.start_range(walked) ? go_on() : Did::nothing;
    }
    /// False also at the walk's end, which the general form then finds again.
    INLINE bool walk_on(Value& item) {
        // The walk's three values are the source, the position in an array, and the amount that a
        // range advances by.
        auto& [source, position, beside] = reinterpret_cast<Walk&>(local(at->b));
        if (at->detail) [[unlikely]]
            return false;
        // The end is tested before advancing. If `first` is 1, `second` is 3 and `beside` is 1,
        // the items are 2 and 3, and the third time the answer is false. The range in the walk is
        // changed itself, so it needs no separate position.
        if (source.is(Kind::range) && source.first.integer != source.second.integer) [[likely]] {
            item.set(source.first.integer = std::uint64_t(source.first.integer) + beside.integer());
            return true;
        }
        // The size is looked at each time, so an array that shrinks during the walk isn't read
        // past its end.
        if (!source.is(Kind::array) || position.integer() >= array_of(source).size) return false;
        item = array_of(source).items[position.first.integer++];
        return true;
    }
    // Jumps back to the loop's body while there are items. `unless_next` instead falls into the
    // body, and its jump out of the loop is left to the general step.
    INLINE Did if_next(Value& item) { return walk_on(item) ? jump() : Did::nothing; }
    INLINE Did unless_next(Value& item) { return walk_on(item) ? go_on() : Did::nothing; }

    // ---- items and fields ----

    INLINE Value* item_of(In array, In index) {
        if (!array.is(Kind::array) || !index.is(Kind::integer)) [[unlikely]]
            return nullptr;
        // As an unsigned number, -1 is huge, so one comparison refuses negative indexes as well as
        // those past the end.
        return std::uint64_t(index.integer()) < array_of(array).size ? item_at(array, index.integer()) : nullptr;
    }
    INLINE Value* field_of(In object, std::uint32_t position) {
        // The position is fixed in the step, but the object it meets may have fewer fields, hence
        // the check.
        return object.is(Kind::object) && position < object_of(object).size ? item_at(object, position) : nullptr;
    }
    INLINE Value* member_of(In object, std::uint32_t name) {
        if (!object.is(Kind::object)) return nullptr;
        // The object's type tells where the name lies. A negative position means that it has no
        // such field.
        const std::int32_t position = look_up_member(object_of(object).type->field_of, name);
        return position < 0 ? nullptr : item_at(object, position);
    }
    INLINE Value* item_at(In container, std::size_t place) {
        Value* const item = container.cell<Container>().items + place;
        // Tells the compiler that an item found is not null, so that after inlining the null test
        // in `read` and `write` can fall away on this path.
        if (!item) __builtin_unreachable();
        return item;
    }

    INLINE Did read(Value& into, const Value* part, int steps_taken = 1) {
        if (!part) [[unlikely]]
            return Did::nothing;
        // The copy comes before the release, because the container may be held by register b alone
        // and take the part with it.
        into = *part;
        release<B>();
        at += steps_taken;
        return Did::it;
    }
    INLINE Did get_item(Value& into, In array, In index) { return read(into, item_of(array, index)); }
    // Writes straight to the final place and skips the store step behind it, hence 2.
    INLINE Did get_item_and_store(Value& into, In array, In index) { return read(into, item_of(array, index), 2); }
    INLINE Did get_field(Value& into, In object) { return read(into, field_of(object, at->c)); }
    INLINE Did get_member(Value& into, In from) {
        if (from.is(Kind::object)) [[likely]]
            return read(into, member_of(from, at->c));
        // A detail of 0 means that the name is no coordinate, 1 picks the first, and any other
        // picks the second. The part is an integer for a pair and a real for a real_pair.
        if (!at->detail || (!from.is(Kind::pair) && !from.is(Kind::real_pair))) return Did::nothing;
        into = Value(from.is(Kind::pair) ? Kind::integer : Kind::real, at->detail == 1 ? from.first : from.second);
        return go_on();
    }

    INLINE bool write(Value* part, In item) {
        if (!part) [[unlikely]]
            return false;
        *part = item;
        // Operand b needs no release here: it is an integer index, a name or a position.
        if (at->spent) release<A | C>();
        ++at;
        return true;
    }
    // `write` has already moved to the next step, so it is that step's c that says how far to go.
    // The steps skipped are those that would store the changed container back, which isn't needed
    // after a change in place.
    INLINE Did skip_storing() {
        move_by(at->c);
        return Did::it;
    }
    INLINE Did set_item(In array, In index, In item) {
        return write(item_of(array, index), item) ? skip_storing() : Did::nothing;
    }
    INLINE Did set_member(In object, In item) {
        return write(member_of(object, at->b), item) ? skip_storing() : Did::nothing;
    }
    // Has no storing steps behind it to skip, so it just goes on.
    INLINE Did set_field(In object, In item) { return write(field_of(object, at->b), item) ? Did::it : Did::nothing; }

    // ---- calls ----

    /// A slice should end with a loop round, where a game has drawn a whole picture: so calls may overdraw.
    INLINE Did count_call() { return --steps > -slice_steps ? Did::it : Did::last_step; }

    // The arguments lie where the callee's first registers will be.
    INLINE Did enter(const Routine& callee) {
        Value* const first = &local(at->a);
        CallFrame* const caller = thread.frame;
        // The quick way needs exactly the plain number of arguments, a free frame and enough
        // registers. Otherwise the general step binds the arguments and makes room.
        if (callee.plain_count != at->c || caller + 1 == std::to_address(thread.frames.end()) ||
            first + callee.registers > std::to_address(thread.registers.end())) [[unlikely]]
            return Did::nothing;
        // The caller stays at its calling step, and the return moves past it.
        caller->at = at;
        thread.frame = caller + 1;
        caller[1].routine = &callee;
        caller[1].base = first;
        base = reinterpret_cast<char*>(first);
        // A routine has two starting points, and `hooked` picks the one for a watched thread.
        at = callee.starts[hooked];
        // Parameters are already in place. The locals behind them may hold leftovers from earlier
        // calls.
        for (std::uint32_t local = callee.parameters; local < callee.locals; ++local) first[local].clear();
        return count_call();
    }
    INLINE Did call() { return enter(*routines[at->b]); }
    INLINE Did call_method() {
        In receiver = local(at->a);
        if (!receiver.is(Kind::object)) return Did::nothing;
        const std::int32_t method = look_up_member(object_of(receiver).type->method_of, at->b);
        // Without a method of that name the general step looks for a member to call.
        return method < 0 ? Did::nothing : enter(*routines[method]);
    }
    INLINE Did give_back(Value& result) {
        Value* const locals = &local(0);
        // The count has to be read before the frame is dropped.
        const std::uint32_t count = thread.frame->routine->locals;
        // The callee's first register is the one where the caller expects the result. If the
        // result is already there, copying and releasing it would only destroy it.
        if (&result != locals) {
            locals[0] = result;
            release<A>();
        }
        // Lets go of the cells that the locals held, so that nothing stays alive above the
        // caller's result.
        for (std::uint32_t local = 1; local < count; ++local) locals[local].clear();
        const CallFrame* const caller = --thread.frame;
        base = reinterpret_cast<char*>(caller->base);
        at = caller->at;
        // The caller's `at` is still the calling step, so this moves to the one behind it.
        return go_on();
    }

    INLINE Did require() { return local(at->a).is(Kind::absent) ? Did::nothing : go_on(); }
    INLINE Did screen() { return local(at->a).is_plain() ? go_on() : Did::nothing; }
    // The default is copied only if nothing was given, but it is released in both cases.
    INLINE Did fill_default(In value) {
        if (local(at->a).is(Kind::absent)) local(at->a) = value;
        release<B>();
        return go_on();
    }

    /// Hands a step those of its operands that are values. `form` says which of them are statics.
    template <auto step, int values, int form>
    INLINE Did perform() {
        // clang-format off
        if constexpr (form & ~values) __builtin_unreachable();
        else if constexpr (values == 0) return (this->*step)();
        else if constexpr (values == A) return (this->*step)(operand<form & A>(at->a));
        else if constexpr (values == B) return (this->*step)(operand<form & B>(at->b));
        else if constexpr (values == (A | B)) return (this->*step)(operand<form & A>(at->a), operand<form & B>(at->b));
        else if constexpr (values == (A | C)) return (this->*step)(operand<form & A>(at->a), operand<form & C>(at->c));
        else return (this->*step)(operand<form & A>(at->a), operand<form & B>(at->b), operand<form & C>(at->c));
        // clang-format on
    }

    /// One general step can be any amount of work, so a slice of them may have to end early.
    INLINE void after_general_step() {
        halt_if_stopped();
        // With nothing left of the slice, the next backward jump yields. What was left is kept in
        // steps_spared, and the test for more than zero keeps a second general step from
        // overwriting that with nothing.
        if (thread.should_yield || thread.heap.collection_is_due() || thread.engine.lock.is_wanted()) [[unlikely]]
            if (steps > 0) thread.steps_spared = std::exchange(steps, 0);
    }
};

}  // namespace

// clang-format off
#define FORMS(X, name, values) \
    X(name, values, 0) X(name, values, 1) X(name, values, 2) X(name, values, 3) \
    X(name, values, 4) X(name, values, 5) X(name, values, 6) X(name, values, 7)
// Each name gets eight labels in a row, one for each combination of operands that are statics. A
// step's code is therefore its name's number times 8 plus the form.
#define OWN_LABEL(name, values, form) &&name##form,
// General steps take up eight entries too, although all lead to one label, so that the numbering
// stays even.
#define GENERAL_LABEL(name, values, form) &&general,
#define HOOK_LABEL(name, values, form) &&hook,
#define OWN_LABELS(name, values, ...) FORMS(OWN_LABEL, name, values)
#define GENERAL_LABELS(name, values) FORMS(GENERAL_LABEL, name, values)
#define HOOK_LABELS(name, values, ...) FORMS(HOOK_LABEL, name, values)
// The table of general functions has one entry for each name, in the same order as the labels.
// Changing the order in one table only would run the wrong steps.
#define FALLBACK(name, values, general) steps::general,
#define ITSELF(name, values) steps::name,
// Each form ends with its own jump to the next step's label, without returning to a common switch.
// A form that marks an operand as static which isn't a value can't occur.
#define BODY(name, values, form)                                                       \
    name##form: switch (loop.perform<&Loop::name, (values) & (A | B | C), form>()) {   \
        case Did::it: goto* labels[loop.at->code];                                     \
        case Did::nothing: goto general;                                               \
        case Did::last_step: goto yield;                                               \
    }
#define BODIES(name, values, ...) FORMS(BODY, name, values)

// A debugger gets the same loop with another table of labels, so it costs nothing while there is none.
RunOutcome vm_execute(VmThread& thread, std::int64_t steps) {
    static void* const plain_labels[] = {VOREX_QUICK_STEPS(OWN_LABELS) VOREX_GENERAL_STEPS(GENERAL_LABELS)};
    static void* const hook_labels[] = {VOREX_QUICK_STEPS(HOOK_LABELS) VOREX_GENERAL_STEPS(HOOK_LABELS)};
    static constexpr steps::General* generals[] = {VOREX_QUICK_STEPS(FALLBACK) VOREX_GENERAL_STEPS(ITSELF)};

    // The hook is asked once, at the start of a run, whether it watches this thread. The choice of
    // labels holds until the run ends.
    Loop loop{thread, steps, thread.engine.hook && !thread.plain_only && thread.engine.hook->watches(thread)};
    void* const* const labels = loop.hooked ? hook_labels : plain_labels;
    loop.take_up_frame();
    goto* labels[loop.at->code];

    VOREX_QUICK_STEPS(BODIES)

general: {
    // General steps take the current position from the frame, for instance to tell where an async
    // call was started, and a pushed callee returns to it.
    thread.frame->at = loop.at;
    // Dividing by 8 drops the form: code 43 is form 3 of name 5.
    const steps::Then then = generals[loop.at->code / 8](thread, *loop.at);
    // The step may have pushed or popped a frame, so from here on `at` is that of the frame now on
    // top.
    loop.take_up_frame();
    loop.after_general_step();
    if (then == steps::Then::next) [[likely]] {
        ++loop.at;
        goto* labels[loop.at->code];
    }
    // The position stays on this step, so the next run does it again.
    if (then == steps::Then::wait) return RunOutcome::Waiting;
    if (then == steps::Then::finish) return RunOutcome::Finished;
    // This step is done, so the position moves past it before the run stops.
    if (then == steps::Then::stop) return ++thread.frame->at, RunOutcome::Stopped;
    // After a call `at` is already the callee's first step, so only the slice is counted. A jump
    // is made here, with the distance in the step's c.
    if ((then == steps::Then::jump ? loop.jump() : loop.count_call()) == Did::it) goto* labels[loop.at->code];
}
yield:
    // The position is that of the next step to run, so a later run picks up there without
    // repeating anything.
    thread.frame->at = loop.at;
    return RunOutcome::Yielded;

hook:
    // The hook sees the position through the frame. If it stops the run, this step has not been
    // done yet.
    thread.frame->at = loop.at;
    if (thread.engine.hook && thread.engine.hook->stops_before(thread)) return RunOutcome::Stopped;
    loop.take_up_frame();
    // The plain table is used for this one jump, so that the step itself runs. The jump after it
    // goes through `labels` again and so comes back to the hook.
    goto* plain_labels[loop.at->code];
}
// clang-format on

}  // namespace vorex::basic2
