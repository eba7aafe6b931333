#include "vorexcore/eval/load.h"

#include "vorexcore/eval/calls.h"
#include "vorexcore/eval/procedures.h"
#include "vorexcore/eval/trace.h"
#include "vorexcore/eval/types.h"

namespace vorex {

std::shared_ptr<const Code> build_program(Program& program, Pair parsed, std::string_view text,
                                          std::span<const LineOrigin> origins) {
    program.call_function = call_with_values;
    if (!program.types) program.types = std::make_shared<TypeTable>();
    if (program.signals & Program::TRACED) describe_statements(program);
    Builder builder(program, text, origins);
    auto code = std::make_shared<const Code>(Code{builder.main(parsed)});
    program.at_end([code] {});  // running calls and threads hold pointers into the tree
    return code;
}

void run_main(const Code& code, ExecContext& context) {
    context.open_base();
    define_procedures(code.main, context);
    run_top_level(code.main, context);
}

}  // namespace vorex
