// Patterns as scripts write them: steps whose values may be functions of the sprite.
#pragma once
#include <memory>
#include <string_view>
#include <variant>

#include "vorexcore/exec/program.h"
#include "vorexcore/world/patterns.h"
#include "vorexerror/result.h"

namespace vorex::script {

using vorex::StepValue;

/// A value that a script's function works out from the sprite's number, each time the step needs it.
DeferredPointer ask_for_each_sprite(std::shared_ptr<HostFunction> function);

/// `kind` is "run", "show", "waitfor" and so on; `first` and `second` are that helper's parameters beside `when`.
/// An unset value is not given.
Result<PatternRunStep> make_step(std::string_view kind, const StepValue& first, const StepValue& second,
                                 const StepValue& when);

}  // namespace vorex::script
