// From the text of a Vorex BASIC program to its run.
#pragma once
#include <filesystem>
#include <memory>
#include <span>
#include <string_view>

#include "vorexcore/eval/builder.h"
#include "vorexcore/exec/context.h"
#include "vorexcore/exec/language.h"
#include "vorexerror/result.h"

namespace vorex {

/// Reads and parses a game, with all that its main file imports. A failure is the report for the game's author.
Result<std::shared_ptr<const LoadedProgram>> load_basic(const std::filesystem::path& folder,
                                                        std::string_view main_file = "main.bas");

/// Lets a program of any language call SUBs and work out the expressions of saved patterns. Before it has threads.
void equip_basic(Program& program);

/// Builds a program from what the grammar found in its text. The program keeps the tree until it has ended.
std::shared_ptr<const Code> build_program(Program& program, Pair parsed, std::string_view text,
                                          std::span<const SourceLine> origins = {}, Ways ways = Ways::fast);

/// Runs it on the thread of the context, from the first statement to the last.
void run_main(const Code& code, ExecContext& context);

}  // namespace vorex
