// Expressions that outlive the statement they stand in: those of pattern steps, written in a program or read from a
// file.
#pragma once
#include "vorexcore/syntax/tree.h"
#include "vorexcore/world/patterns.h"

namespace vorex {

class Program;

/// It runs like a FUNCTION without parameters: it sees the program's variables, not those of the SUB around it.
class Formula : public Deferred {
public:
    /// Its faults are reported at that place.
    Formula(Expr expression, SourcePosition at, Program& program);
    Formula(const saved::Expr& expression, SourcePosition at, Program& program);

    GameValue value(ExecContext& context) const;
    /// With THISSPRITE, also for the FUNCTIONs that it calls.
    GameValue value(ExecContext& context, SpriteId sprite) const override;
    std::optional<saved::Expr> saved() const override;

    /// It stands in the game itself. What it calls, expressions from saves may call as well.
    void vouch() const;
    /// A function that no pattern of the game itself calls; null if there is none, or only built-in ones that work
    /// something out.
    const Symbol* foreign_call() const;

private:
    Function function;
    Symbol& this_sprite;
};

}  // namespace vorex
