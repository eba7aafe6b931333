#include "vorexbasic/lower/routine.h"

#include "vorexbasic/lower/lowering.h"

namespace vorex::basic2 {

static bool has_code(const Basic2Function& function) { return function.entry < function.end; }

std::shared_ptr<const Executable> lower(std::shared_ptr<const Basic2Program> program, Folds folds) {
    auto code = std::make_shared<Executable>();
    ConstantPool pool(code->constants);
    code->main = lower_routine(program, nullptr, &pool, folds);
    for (const Basic2Function& function : program->functions)
        code->routines.push_back(has_code(function) ? lower_routine(program, &function, &pool, folds) : nullptr);
    for (const std::string& name : program->member_names)
        code->member_names.push_back(pool.operand_of({.kind = Constant::Kind::text, .text = name}));
    code->program = std::move(program);
    return code;
}

std::shared_ptr<const Executable> lower_again(std::shared_ptr<const Basic2Program> program, const Executable& running) {
    auto code = std::make_shared<Executable>(Executable{program, running.main, running.routines});
    code->routines.resize(program->functions.size());
    for (std::uint32_t number = 0; number < program->functions.size(); ++number) {
        const Basic2Function& function = program->functions[number];
        std::shared_ptr<const Routine>& routine = code->routines[number];
        if (has_code(function) && (!routine || routine->function->entry != function.entry))
            routine = lower_late(program, number);
    }
    return code;
}

std::shared_ptr<const Routine> lower_late(std::shared_ptr<const Basic2Program> program, std::uint32_t function) {
    return lower_routine(program, &program->functions[function], nullptr, Folds::on);
}

}  // namespace vorex::basic2
