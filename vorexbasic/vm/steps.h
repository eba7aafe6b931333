// Each step in full, for any values. The loop comes here for all that it doesn't do itself.
#pragma once
#include "vorexbasic/rules/parts.h"
#include "vorexbasic/vm/thread.h"

namespace vorex::basic2::steps {

/// How the loop goes on from the step at which the thread's innermost frame then stands.
enum class Then { next, jump, called, wait, stop, finish };
using General = Then(VmThread& thread, const Step& step);

#define VOREX_DECLARE(name, operands) General name;
VOREX_GENERAL_STEPS(VOREX_DECLARE)
#undef VOREX_DECLARE
General never, make_pair, start_walk, if_compared, unless_compared, if_next, unless_next, get_item, get_item_and_store,
    get_member, get_field, set_item, set_member, set_field, require, screen;

/// Clears the operands that a step has used up, as its last act.
inline Then release(VmThread& thread, const Step& step) {
    if (step.spent & A) thread.operand(step.a).clear();
    if (step.spent & B) thread.operand(step.b).clear();
    if (step.spent & C) thread.operand(step.c).clear();
    return Then::next;
}

/// Ends a step that has a result.
inline Then give(VmThread& thread, const Step& step, Value result) {
    release(thread, step);
    thread.operand(step.a) = std::move(result);
    return Then::next;
}

/// What the numbers in the running code refer to.
inline const Basic2Program& program_of(const VmThread& thread) { return *thread.frame->routine->program; }

Value read_member(VmThread& thread, const Value& from, std::uint32_t name);
GatheredArguments take_gathered(VmThread& thread);

}  // namespace vorex::basic2::steps
