// From the text of a Vorex BASIC program to its run.
#pragma once
#include <memory>
#include <span>
#include <string_view>

#include "vorexcore/eval/builder.h"
#include "vorexcore/exec/context.h"

namespace vorex {

/// Builds a program from what the grammar found in its text. The program keeps the tree until it has ended.
std::shared_ptr<const Code> build_program(Program& program, Pair parsed, std::string_view text,
                                          std::span<const LineOrigin> origins = {});

/// Runs it on the thread of the context, from the first statement to the last.
void run_main(const Code& code, ExecContext& context);

}  // namespace vorex
