// From the lines of a file to its statements: pairs the blocks, and finds what each word at a line's start means.
#pragma once
#include <string>

#include "vorexbasic/front/declarations.h"
#include "vorexbasic/front/tree.h"
#include "vorexbasic/read/parse.h"

namespace vorex::basic2 {

/// `path` is the namespace in which code runs that is given to a stopped program.
Block resolve_statements(const ParsedSource& source, const Basic2Declarations& table, const std::string& path = {});

}  // namespace vorex::basic2
