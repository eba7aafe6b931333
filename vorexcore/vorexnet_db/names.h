// The names under which things are kept.
#pragma once
#include <string>
#include <string_view>

#include "vorexerror/result.h"

namespace vorex {

/// The one form of a path that a game gave: relative, with `/` between its names.
Result<std::string> normalize_storage_path(std::string_view path);

/// The same for all ways to write an account's name: in any case, and however a keyboard sends its accents.
std::string name_key(std::string_view username);

/// The prefix becomes part of the SQL, so only letters, digits and `_` pass.
Result<> validate_table_prefix(std::string_view prefix);

/// In the user's home folder; without one, in the folder where the server was started.
std::string default_db_path();

/// `:memory:` and `file:` addresses, which mean something to SQLite but are no paths.
bool is_sqlite_name(std::string_view path);
/// A path or such a name, so that it means the same file after the working folder has changed.
std::string absolute_sqlite_name(const std::string& name);

}  // namespace vorex
