// From text to code: a whole game, and code for a program that runs.
//
// Everything here throws VorexError, with its file and line, and stops at the first.
#pragma once
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "vorexbasic/code/program.h"
#include "vorexbasic/read/imports.h"

namespace vorex::basic2 {

struct Basic2Declarations;

/// Reads and compiles a game. The program keeps nothing of `host` or `files`.
std::shared_ptr<const Basic2Program> compile_program(const Basic2Declarations& host, const HostFiles& files,
                                                     const std::string& main_path);

/// Where new code runs: in a stopped call, or, left empty, on its own.
struct SnippetContext {
    std::vector<std::string> locals;  // by slot; the snippet's parameters, which `Op::Evaluated` hands back
    std::string namespace_path;
    bool in_function = false;
    bool evaluate = false;  // a lone expression is returned
};

struct CompiledSnippet {
    std::shared_ptr<const Basic2Program> program;  // a copy of the running one with more in it
    std::uint32_t function;                        // holds the text's statements
    bool changes_program;                          // it brought more than that function, and so must be installed
};

/// Compiles code that is pushed into a program or evaluated in it. The running program is only read.
CompiledSnippet compile_snippet(const Basic2Program& running, SourceFile file, const SnippetContext& context = {});

}  // namespace vorex::basic2
