// Passwords are kept as hashes only.
#pragma once
#include <string>
#include <string_view>

#include "vorexerror/result.h"

namespace vorex {

/// A hash with a salt of its own, as a text that says how it was made. Slow on purpose: never call it under a lock. It
/// is the same password however a keyboard sends an é.
Result<std::string> hash_password(std::string_view password);
/// False, too, for a text that is no hash.
bool verify_password(std::string_view password, const std::string& hash);

}  // namespace vorex
