// Tells the names of a program from keywords: `wordsLeft` isn't the option WORDS if the program has such a variable.
#pragma once
#include <string_view>

#include "vorexgrammar/classic_rules.h"
#include "vorexgrammar/grammar.h"

namespace vorex {

class Program;

/// Parses Vorex BASIC. A word that is longer than the keyword it begins with is a name wherever one may stand, if the
/// text makes it anywhere (a variable, constant, parameter, SUB, FUNCTION, TYPE, or a label that a GOTO names), or the
/// language has a function of that name, or the given program knows it.
ParsedText parse_basic(RuleNumber start, std::string_view text, const Program* program = nullptr);

}  // namespace vorex
