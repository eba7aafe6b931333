// Luau text in, Lua 5.2 text out. Every token stays on its line, so that Lua's positions are the author's.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

namespace vorex::lua {

/// Why a text is no Luau.
struct Slip {
    std::uint32_t line = 0;
    std::string message;
};

enum class Lines : std::uint8_t {
    plain,
    /// For a debugger: a helper is called before each line that begins a statement, and in each round of a loop. No
    /// call takes the place of its caller, and the main function has `file_parameter` as its first local.
    marked
};

/// The Lua text is a chunk that takes the helpers of `helper_names` and gives back the file's main function. Types are
/// read and left out.
std::variant<std::string, Slip> translate(std::string_view source, Lines lines = Lines::plain);

/// The texts that a file gives to `require` as they are.
std::vector<std::string> required_names(std::string_view source);

/// What a translated file calls where Lua has no such syntax, or means something else by it.
inline constexpr std::string_view helper_names =
    "_LUAU_concat,_LUAU_join,_LUAU_divide,_LUAU_iterate,_LUAU_method,_LUAU_results,_LUAU_line";
inline constexpr std::string_view file_parameter = "_LUAU_file";
/// The newest local while a field gets a sum or a longer text that begins with what it held: `host.hits += 1`.
inline constexpr std::string_view adding_local = "_LUAU_adding";

/// A variable's name as the author wrote it; empty for one that is only the translation's or Lua's own.
std::string_view written_name(std::string_view name_in_lua);

}  // namespace vorex::lua
