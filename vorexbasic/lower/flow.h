// The instructions of one function with their jumps straightened.
#pragma once
#include <span>
#include <vector>

#include "vorexbasic/lower/routine.h"

namespace vorex::basic2 {

/// Targets count from the function's first instruction.
struct Flow {
    Flow(const Basic2Program& program, std::uint32_t entry, std::uint32_t end, Folds folds);

    std::vector<Instr> code;
    std::vector<bool> dropped;    // does nothing any more
    std::vector<bool> is_target;  // has one more, for the end
    std::uint32_t body = 0;       // behind the code for defaults

private:
    void join_conditions();
    void shorten_jumps();
    std::uint32_t first_kept(std::uint32_t from) const;
};

}  // namespace vorex::basic2
