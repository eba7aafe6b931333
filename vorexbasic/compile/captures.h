// A function inside another gets copies of the outer one's locals that it uses. This finds out which.
#pragma once
#include <span>
#include <string>
#include <vector>

#include "vorexbasic/front/declarations.h"

namespace vorex::basic2 {

/// What a function's body does with names.
struct NameUses {
    NameSet used;                                   // read, assigned or called, here or in a function written in place
    NameSet own;                                    // its parameters and locals
    std::vector<const Basic2Statement*> functions;  // declared inside it
    bool self = false;
};
NameUses scan_body(std::span<const Parameter> parameters, const Block& body);

/// By the qualified name of a function: the locals that it captures, sorted. Most have no entry.
using Captures = ByName<std::vector<std::string>>;

/// Works out the captures of all named functions in the files, and answers their bodies.
ByName<const Block*> analyse_captures(const ByName<Block>& files, const Basic2Declarations& table, Captures& captures);

}  // namespace vorex::basic2
