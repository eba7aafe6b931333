// Places and SUBs that a text names while the program runs, as "SQUAD(2).NAME": what stands behind an &.
#pragma once
#include <string>
#include <string_view>

#include "vorexcore/exec/context.h"
#include "vorexcore/syntax/tree.h"

namespace vorex {

/// The text that a variable holds, in capitals.
std::string name_behind(const Expr& variable, ExecContext& context);
/// The NAMESPACE that a name stands in, with a dot behind it; empty outside of any.
std::string_view space_of(const Expr& name);
/// The value of a variable, as if its name stood in that NAMESPACE.
GameValue read_name(std::string_view name, std::string_view space, ExecContext& context);

/// The value of a Deref; INTEGER 0 where there is nothing.
PassedValue read_behind(const Expr& dereferenced, ExecContext& context);
/// The place that a Deref stands for, its indices settled.
Expr place_behind(const Expr& dereferenced, ExecContext& context);

}  // namespace vorex
