// Code as the machine runs it. Like the program that it is made from, it never changes and holds no values.
#pragma once
#include <memory>
#include <vector>

#include "vorexbasic/code/program.h"
#include "vorexbasic/lower/step.h"

namespace vorex::basic2 {

struct StepPlace {
    std::uint32_t file = 0, line = 0;  // among the program's `file_names`; line 0: nobody wrote it
    std::uint32_t atomic_global = 0;   // of a call inside an ATOMIC update
};

/// The steps of a function or of the main program. Its registers are its locals, then the cells of its stack.
struct Routine {
    /// A call with so many arguments needs no binding; -1 if every call does.
    std::int32_t plain_count = -1;
    std::uint32_t parameters = 0, locals = 0, registers = 0;  // each count holds those before it
    const Step* starts[2] = {};                               // behind the code for defaults, and before it
    std::vector<Step> steps;
    std::vector<StepPlace> places;  // beside `steps`

    std::shared_ptr<const Basic2Program> program;
    const Basic2Function* function = nullptr;  // null for the main program
    std::vector<Constant> late_constants;      // of code that came when the statics had been made

    const StepPlace& place_of(const Step* step) const { return places[step - steps.data()]; }
    const std::vector<std::string>& local_names() const {
        return function ? function->local_names : program->main_local_names;
    }
};

struct Executable {
    std::shared_ptr<const Basic2Program> program;
    std::shared_ptr<const Routine> main;
    std::vector<std::shared_ptr<const Routine>> routines;  // by function number
    std::vector<Constant> constants;                       // that become statics, each once
    std::vector<Operand> member_names;                     // the constants that are their texts
};

/// Without folds each instruction becomes a step of its own, which is plainly right: tests compare the two.
enum class Folds : bool { off, on };

std::shared_ptr<const Executable> lower(std::shared_ptr<const Basic2Program> program, Folds folds = Folds::on);
/// For a program that grew out of one that runs: what is unchanged is shared, and no new static is needed but globals.
std::shared_ptr<const Executable> lower_again(std::shared_ptr<const Basic2Program> program, const Executable& running);
/// One function of such a program.
std::shared_ptr<const Routine> lower_late(std::shared_ptr<const Basic2Program> program, std::uint32_t function);

}  // namespace vorex::basic2
