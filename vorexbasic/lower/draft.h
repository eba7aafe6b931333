// A routine while it is being written: its steps so far, its labels, and the stack as it will be at that point.
//
// The stack's cell n is the register after the locals and n others. A load writes no step: it only notes in the cell
// where the value lies, and the step that uses it reads it there. A note is *settled*, by copying the value into the
// cell's own register, before anything could make it wrong.
#pragma once
#include <optional>
#include <vector>

#include "vorexbasic/lower/routine.h"

namespace vorex::basic2 {

class Draft {
public:
    /// The first labels are the function's instructions, by their number.
    using Label = std::uint32_t;
    Draft(std::size_t locals, std::size_t instructions, Folds folds);

    // ---- the stack ----
    std::size_t height() const { return stack.size(); }
    Operand cell(std::size_t number) const { return register_at(locals + number); }
    void note(Operand operand);
    /// Adds a cell whose value a step will write, and answers its register.
    Operand push();
    Operand pop();
    /// Takes the top cells off, settled, and answers the register of the lowest.
    Operand pop_settled(std::size_t count);
    void drop();
    /// Before a call, which may change any global. Locals are safe there, since closures copy.
    void settle_globals();
    /// Before a variable is written.
    void settle_notes_of(Operand variable);
    /// Takes the top cell into a variable or a register.
    void store(Operand target);

    // ---- steps ----
    /// Steps from here on belong to that line. The line before it keeps at least one, for breakpoints.
    void move_to(StepPlace next);
    void emit(StepOp op, Operand a = 0, Operand b = 0, Operand c = 0, std::uint8_t detail = 0);
    /// Nothing follows the last step.
    void close() { reachable = false; }

    // ---- jumps ----
    bool is_reachable() const { return reachable; }
    void mark(Label label);
    /// Settles the stack, for a step that is about to jump there.
    Operand leading_to(Label label);
    void jump(Label label);
    /// Takes the top cell, and jumps if its truth is that.
    void jump_if(bool truth, Label label);

    /// Fills in the steps, their places and the count of registers. `body` is where the code for defaults ends.
    void finish(Routine& routine, Label body) const;

private:
    struct Written {
        StepOp op;
        Operand a, b, c;
        std::uint8_t detail;
        StepPlace place;
    };
    struct Landing {
        std::optional<std::size_t> step, height;
    };
    bool is_cell(Operand operand) const { return !is_static(operand) && operand >= cell(0); }
    void settle(std::size_t number);
    void settle_all();
    /// The last step, if it wrote that cell and nothing can jump in behind it.
    Written* maker_of(Operand operand);
    void keep_line();
    bool repeat_test(Label start);
    Step encode(std::size_t number) const;

    const std::size_t locals;
    const Folds folds;
    std::vector<Operand> stack;
    std::size_t highest = 0, settled = 0, without_globals = 0;  // the last two: so many cells from the bottom are

    std::vector<Written> steps;
    std::vector<Landing> labels;
    std::size_t last_landing = 0;
    bool reachable = true;
    StepPlace place;
    bool line_has_step = true;
};

}  // namespace vorex::basic2
