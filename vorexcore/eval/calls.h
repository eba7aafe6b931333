// Running blocks and calling SUBs, FUNCTIONs, builtins and methods.
#pragma once
#include <span>
#include <string_view>
#include <utility>
#include <vector>

#include "vorexcore/exec/callable.h"
#include "vorexcore/exec/context.h"
#include "vorexcore/syntax/tree.h"

namespace vorex {

/// Runs the block of a statement. A GOTO to a label that isn't in it leaves it and is still under way.
void run_block(const Block& block, ExecContext& context);
/// Runs a block that no GOTO can leave, such as the body of a SUB.
void run_body(const Block& body, ExecContext& context);

/// Runs a program's own statements: a RETURN or EXIT among them only leaves the statement that it stands in.
void run_top_level(const Block& program, ExecContext& context);

/// Whether the thread's stack has room for one more step of a recursion.
inline bool has_stack(const ExecContext& context) {
    return static_cast<char*>(__builtin_frame_address(0)) > context.stack_floor;
}

/// Ends a round of a loop. False: the loop ends, too, since the program stops or a statement has jumped away.
inline bool goes_on(ExecContext& context) {
    context.auto_frame();
    return context.quiet() || !context.should_stop();
}

/// A loop while it runs. It takes the EXITs of its kind, also those of the SUBs that it calls.
class Looping {
public:
    Looping(std::uint32_t kind, ExecContext& context)
        : kind(kind), control(context.control), outer(std::exchange(control.exits, control.exits | kind)) {}
    Looping(const Looping&) = delete;
    ~Looping() {
        control.exits = outer;
        control.flow &= ~kind;
    }

private:
    const std::uint32_t kind;
    ExecContext::Control& control;
    const std::uint32_t outer;
};

std::vector<GameValue> eval_all(std::span<const Expr> expressions, ExecContext& context);

/// Calls a SUB or FUNCTION with arguments still to be evaluated. `self` is the object of a method, or unset.
GameValue call(const Function& function, std::span<const Expr> arguments, const GameValue& self, ExecContext& context);
/// Program::call_function
GameValue call_with_values(ExecContext& context, const Function& function, std::vector<GameValue> arguments,
                           const CallWith& with);

/// Whether the variable of that name is a list or an object, so that parentheses behind it mean an element even if
/// there is a function of the same name.
bool holds_container(const Expr& name, const ExecContext& context);

/// A name with parentheses behind it: a call, or an element of the variable of that name.
PassedValue call_by_name(const Expr& call, ExecContext& context);
/// `LOOP UNTIL Done`: the name of a FUNCTION, where the program has no variable of that name; else 0.
GameValue call_without_brackets(const Expr& name, ExecContext& context);
/// The same where may_be_element() says so: most often an element.
PassedValue element_or_call(const Expr& element, ExecContext& context);
/// The same with a name that a text gives while the program runs, in the NAMESPACE that space_of() says.
GameValue call_by_text(std::string_view name, std::string_view space, std::span<const Expr> arguments,
                       ExecContext& context);
/// ASYNC: a promise of what the call gives.
PassedValue call_async(const Expr& call, ExecContext& context);

/// The same where no function has the name and a look at the variable's array has found nothing.
GameValue element_slowly(const Expr& element, std::span<const GameValue> indices, ExecContext& context);

bool is_callable(const Symbol& name);
GameValue call_symbol(const Symbol& name, std::span<const Expr> arguments, ExecContext& context);
/// What can be called under that name there, or null.
const Symbol* find_callable_name(std::string_view name, std::string_view space, const ExecContext& context);
/// "X.METHOD" where the variable X holds an object of a TYPE: the object, and its method or null.
std::pair<GameValue, const Function*> find_method_by_name(std::string_view name, std::string_view space,
                                                          ExecContext& context);
/// The method of an object's TYPE, or null.
const Function* find_method(const GameValue& object, std::string_view name, const ExecContext& context);

}  // namespace vorex
