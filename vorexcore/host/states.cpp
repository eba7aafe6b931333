// SET STATE: the function of a state's name runs, and can ask whether its state is still the current one.
#include "vorexcore/exec/callable.h"
#include "vorexcore/host/families.h"
#include "vorexcore/value/letters.h"

namespace vorex {
namespace {

void set_state(Call& call) {
    ExecContext& context = call.context;
    const std::string name = upper_case(call.text(Name::name));
    const Callable handler = find_callable(call.program, name);
    if (!handler)
        return context.report(handler.is_builtin ? Report::state_is_builtin : Report::state_sub_missing, {name});
    context.state = name;
    context.state_stack.push_back(name);
    handler(context, {}, {.fresh_budget = false});
    context.state_stack.pop_back();
}

constexpr Statement rows[] = {{"SET STATE", "set_state", set_state}};

}  // namespace

const std::span<const Statement> state_statements = rows;

}  // namespace vorex
