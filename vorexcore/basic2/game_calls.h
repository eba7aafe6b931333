// How natives reach the operations and helpers that all languages share. A failure there refuses the call.
#pragma once
#include <initializer_list>
#include <string_view>
#include <utility>

#include "vorexbasic/vm/host_call.h"
#include "vorexcore/basic2/values.h"
#include "vorexcore/ops/operation.h"

namespace vorex::basic2 {

/// A copy for the runtime, or the refusal "{what} must be ...".
GameValue converted(const Value& value, std::string_view what, Wanted wanted = Wanted::anything);
/// The same, but unset for NULL.
GameValue converted_if_given(const Value& value, std::string_view what);
/// The same with a reason of the caller's own, whatever is wrong.
GameValue converted_or(const Value& value, std::string_view reason);
/// How a value is read for a parameter of that kind.
Wanted wanted_for(ops::ParamKind kind);

/// The operation's value; unset if it has none. Ends the thread after a report.
GameValue run_operation(HostCall& call, const ops::OpSpec& operation, ops::OpArgs& arguments);

/// The same for a helper of script/. Unset values are not given.
GameValue run_helper(HostCall& call, std::string_view name, std::initializer_list<GameValue> positional = {},
                     std::initializer_list<std::pair<std::string_view, GameValue>> options = {});

/// Inside a MEMORYBUFFER block, reports the statement and ends the thread.
void refuse_in_memory_buffer(HostCall& call, std::string_view statement);

}  // namespace vorex::basic2
