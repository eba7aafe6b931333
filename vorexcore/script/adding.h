// Whether a line of a game's code adds to a field: `host.hits += 1`.
#pragma once
#include <functional>
#include <string>
#include <string_view>

#include "vorexcore/syntax/symbol.h"

namespace vorex::script {

/// The text of a file of the game's code, by the name that positions have; null if there is none.
using FindText = std::function<const std::string*(const std::string& file)>;

/// Whether a statement that stands there, or goes on there, changes a field of that name by adding to it: a number,
/// more text, or entries of a list. Whose field it is shows only when the code runs, so it is asked for a place where
/// that field of a shared record is being written.
bool adds_to_field(const FindText& find_text, const SourcePosition& place, std::string_view field);

}  // namespace vorex::script
