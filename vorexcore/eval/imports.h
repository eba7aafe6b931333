// Puts a program together from the files that it names with IMPORT.
#pragma once
#include <cstdint>
#include <filesystem>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "vorexerror/result.h"

namespace vorex {

/// Where a line of the text that runs was written.
struct SourceLine {
    const std::string* file;
    std::uint32_t line;
};

/// The lines of all files in one text, each in place of the IMPORT line that names it. It can't be copied, since the
/// lines point to the names of their files.
struct ProgramText {
    ProgramText() = default;
    ProgramText(ProgramText&&) = default;

    std::string text;               // every line ends in one \n
    std::vector<SourceLine> lines;  // one for each line of the text
    std::set<std::string> files;    // their paths from the game's folder
    std::vector<SourceLine> ends;   // the last line of each file, in the order in which the files end
};

/// Reads only files inside the folder; links count for where they lead. A failure is the report for the game's author.
Result<ProgramText> read_program(const std::filesystem::path& folder, std::string_view main_file);

}  // namespace vorex
