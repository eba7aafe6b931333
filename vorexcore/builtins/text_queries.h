// The text functions that match patterns, and those that read and write JSON.
#pragma once
#include "vorexcore/builtins/builtin.h"

namespace vorex {

/// Whether a whole text fits a pattern, in which * stands for any characters and ? for one.
bool glob_match(std::string_view text, std::string_view pattern);

GameValue match(const BuiltinCall& call);
GameValue regex(const BuiltinCall& call);
GameValue serialize_text(const BuiltinCall& call);
GameValue deserialize(const BuiltinCall& call);
GameValue query(const BuiltinCall& call);

}  // namespace vorex
