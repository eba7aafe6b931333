// The blocks of TEXTBIND keywords hold plain text, such as SQL or a shader, which the parser must never see.
#pragma once
#include <set>
#include <string>
#include <string_view>

#include "vorexbasic/read/source_file.h"

namespace vorex::basic2 {

/// Each in small letters, with one blank between its words.
using TextKeywords = std::set<std::string, std::less<>>;

/// Adds the keywords that a text's TEXTBIND lines declare.
void scan_textbind_lines(std::string_view text, TextKeywords& keywords);

/// Moves every block into the file's `text_blocks`. Its opening line stays; the others become empty.
void extract_text_blocks(SourceFile& file, const TextKeywords& keywords);

}  // namespace vorex::basic2
