// Regular expressions that know the letters and digits of all scripts, in time linear in the text.
#pragma once
#include <string_view>

#include "vorexerror/result.h"

namespace vorex {

/// Whether the pattern matches somewhere in the text. A failure says what is wrong with the pattern.
Result<bool> regex_search(std::string_view text, std::string_view pattern);

}  // namespace vorex
