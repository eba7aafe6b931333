// The operations through which Python, Luau, JavaScript and Vorex BASIC 2 run the statements of host/.
//
//     const OpSpec& operation = *find_op("set_sprite");       // once
//     const std::size_t alpha = *operation.find("alpha");     // once
//
//     OpArgs arguments(operation);                            // for each call
//     arguments.add(5);
//     arguments.set(alpha, 0.5);
//     Result<GameValue> result = call_op(context, operation, arguments);
#pragma once
#include <span>
#include <string>
#include <string_view>

#include "vorexcore/ops/op_args.h"

namespace vorex {
class ExecContext;
class Program;
}  // namespace vorex

namespace vorex::ops {

class StatementRows;

struct OpSpec : Signature {
    bool in_memorybuffer = false;  // may run inside a MEMORYBUFFER block
    std::string_view gives = {};   // what it answers, in a sentence; empty: nothing

    // Found by name when the table is first asked for.
    const StatementRows* rows = nullptr;
    bool (*reshape)(OpArgs&, const Program&) = nullptr;

    /// The statement of Vorex BASIC that it mirrors bears its name: "SET SPRITE".
    std::string statement() const;
};

/// All 149, in the order in which languages register them. They never move.
std::span<const OpSpec> op_table();
/// By exactly that name, or null. It searches.
const OpSpec* find_op(std::string_view name);

/// Checks the arguments, which it uses up, and runs the operation's statement. Answers its value: unset if it has none.
///
/// A failure is the caller's to raise in its language; nothing has happened then. What the statement itself refuses is
/// reported and stops the program, and the call answers as if all were well: look at `context.stopped()` afterwards.
Result<GameValue> call_op(ExecContext& context, const OpSpec& operation, OpArgs& arguments);

}  // namespace vorex::ops
