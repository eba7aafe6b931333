// Finds a program's shared variables before any code is written, since a function may read one that is set later.
#pragma once
#include <string>

#include "vorexbasic/front/declarations.h"

namespace vorex::basic2 {

/// By qualified names. Every ENUM member is a constant, and all are variables.
struct Globals {
    NameSet variables, atomic, constants, enum_members;
};

/// Where statements stand.
struct Surroundings {
    std::string path;  // in which names are looked for; inside a function it ends in that function's name
    std::string home;  // the namespace of a new variable
    bool in_function = false;
    NameSet locals = {};
    const Surroundings* outer = nullptr;  // whose locals can be captured

    bool has_local(const std::string& name) const { return locals.contains(name) || (outer && outer->has_local(name)); }
};

/// Adds the variables that the files assign. Answers those of them that take a name of the host's.
NameSet collect_globals(const ByName<Block>& files, const Surroundings& around, const Basic2Declarations& table,
                        Globals& globals);

}  // namespace vorex::basic2
