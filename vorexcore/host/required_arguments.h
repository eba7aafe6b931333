// What the grammar makes sure of for classic BASIC, and an Operation for all other languages.
#pragma once
#include <string_view>
#include <vector>

#include "vorexcore/syntax/names.h"

namespace vorex {

/// The arguments that the rows of an operation may take for granted.
std::vector<Name> required_arguments(std::string_view operation);

}  // namespace vorex
