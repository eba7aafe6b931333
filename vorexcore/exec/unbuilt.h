// What the language has and this version of the server can't run yet. Such a statement or function has its row all the
// same, so that it is refused where it must be, and never taken for one that worked.
#pragma once
#include <string>
#include <string_view>

#include "vorexcore/exec/context.h"

namespace vorex {

inline void report_unbuilt(ExecContext& context, std::string_view name) {
    context.report(name, "This version of the server can't run " + std::string(name),
                   "Purchases aren't there yet on the server's side. What only the "
                   "player's own screen and speakers need can stand inside `IF ME.ISCLIENT THEN ... END IF`.");
}

}  // namespace vorex
