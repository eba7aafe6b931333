// VOREXCORE_TRACE: what each statement is about, for whoever follows a program line by line.
#pragma once
#include "vorexcore/exec/program.h"

namespace vorex {

/// Lets a traced program show the names and the text of its statements.
void describe_statements(Program& program);

}  // namespace vorex
