// What the statements that name a SUB have in common.
#pragma once
#include <optional>
#include <string>

#include "vorexcore/eval/builder.h"
#include "vorexcore/exec/roles.h"

namespace vorex {

/// The SUB behind CALL, CALL TIMER and their kin.
struct CallTarget {
    std::string name;                   // of the SUB or method; "GEO.AREA" stays one name
    std::string space;                  // the NAMESPACE that the statement stands in, as space_of() says it
    std::optional<Expr> receiver = {};  // whose method it is
    std::optional<Expr> holder = {};    // &name: the variable whose text names the SUB

    std::string name_now(ExecContext& context) const;
};
CallTarget call_target(Pair call_basic_target, Builder& builder);

/// The GUARD of a CALL statement, if it has one.
std::optional<Guard> guard_of(Pair statement);

/// Defines the SUBs and FUNCTIONs that stand in a program, so that it can call them above their definition.
void define_procedures(const Block& program, ExecContext& context);

}  // namespace vorex
