// Assignments of the form `place = place + a + b`, whose text is not copied to be made longer.
#pragma once
#include "vorexcore/exec/context.h"
#include "vorexcore/syntax/tree.h"

namespace vorex {

bool is_sum(const Expr& expression);
/// Whether the value is a sum that begins with what looks like the place.
bool adds_to(const Expr& place, const Expr& value);

/// A sum as it is evaluated from left to right. From the first text on, what follows is kept apart from it.
class Sum {
public:
    Sum(const Expr& sum, ExecContext& context) { take(sum, context); }

    GameValue first;
    GameValue more = GameValue::unset();  // unset: `first` is the whole sum

private:
    void take(const Expr& sum, ExecContext& context);
    void add(GameValue term, ExecContext& context);
};

}  // namespace vorex
