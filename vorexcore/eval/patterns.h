// Patterns from files hold expressions of Vorex BASIC, whatever language loads them.
#pragma once
#include <vector>

#include "vorexcore/world/patterns.h"

namespace vorex {

/// Program::load_steps: IF and SELECT steps are decided now, as in a PATTERN block.
std::vector<PatternRunStep> load_steps(const SavedPattern& pattern, bool is_save, ExecContext& context);

}  // namespace vorex
