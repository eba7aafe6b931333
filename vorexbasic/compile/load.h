// From text to code: what the host declares, a whole game, and code for a program that runs.
//
// Everything here throws VorexError, with its file and line, and stops at the first.
#pragma once
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "vorexbasic/code/program.h"
#include "vorexbasic/read/imports.h"

namespace vorex::basic2 {

struct Basic2Declarations;

/// The code behind a function of the host's. Numbers are the engine's own, and become the operand of `Op::Host`.
struct Attachment {
    std::uint32_t number;
    std::optional<std::uint32_t> setter = {};  // called for `name(...) = value`, with the value first
    /// For a record whose parts are read and written one by one: `name(...).part` calls the first with the part's name
    /// in front, and goes on with the map that it answers; `name(...).part = value` calls the second, with the value
    /// before that. Behind the name it gets 1 if the value is what the part held and something more, -1 if that holds
    /// for numbers alone, since something was taken away as well, and otherwise 0.
    std::optional<std::uint32_t> part = {}, part_setter = {};
    /// Of a modifier that does nothing but answer a map with its one argument: the key. The compiler then fills that
    /// parameter itself where it can; elsewhere the function is called.
    std::string option = {};
};

/// FUNCTION lines without bodies, TYPEs, NAMESPACEs and BIND lines, in any order. They are read once: any number of
/// threads may then compile with them, and only the functions that a game names become part of its program.
class HostDeclarations {
public:
    HostDeclarations();
    HostDeclarations(HostDeclarations&&) noexcept;
    ~HostDeclarations();

    /// Reads any number of declarations. Answers the functions among them, by their full names in small letters.
    std::vector<std::string> declare(std::string_view text, const std::string& source = "host");
    /// Gives a declared function its code. A game that names one without gets "host-function-unattached". If its
    /// parameters all have defaults, it can be read without brackets.
    void attach(std::string_view name, Attachment code);

    /// The words for the errors of a load that failed.
    Messages messages() const;
    const Basic2Declarations& declarations() const { return *table; }

private:
    std::unique_ptr<Basic2Declarations> table;
};

/// Reads and compiles a game. The program keeps nothing of `host` or `files`.
std::shared_ptr<const Basic2Program> compile_program(const HostDeclarations& host, const HostFiles& files,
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
