// The one pass that makes steps of instructions.
#pragma once
#include <map>
#include <tuple>

#include "vorexbasic/lower/routine.h"

namespace vorex::basic2 {

/// Gives each different constant a place among the statics.
class ConstantPool {
public:
    explicit ConstantPool(std::vector<Constant>& constants) : constants(constants) {}
    Operand operand_of(const Constant& constant);

private:
    std::vector<Constant>& constants;
    std::map<std::tuple<Constant::Kind, std::int64_t, std::string>, Operand> known;
};

/// No function: the main program. No pool: the steps make their constants themselves, each time.
std::shared_ptr<const Routine> lower_routine(const std::shared_ptr<const Basic2Program>& program,
                                             const Basic2Function* function, ConstantPool* pool, Folds folds);

}  // namespace vorex::basic2
