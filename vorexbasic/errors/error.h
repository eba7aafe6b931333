// The one record of everything that can go wrong in Vorex BASIC 2. It carries no words: messages.txt has those.
//
// Errors are thrown inside the engine and caught at its edge; no program can catch one.
#pragma once
#include <concepts>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace vorex::basic2 {

/// What fills the placeholder of that name in a message.
struct ErrorValue {
    ErrorValue(std::string_view name, std::string_view text) : name(name), text(text) {}
    ErrorValue(std::string_view name, std::integral auto number) : name(name), text(std::to_string(number)) {}
    bool operator==(const ErrorValue&) const = default;

    std::string name, text;
};
using ErrorValues = std::vector<ErrorValue>;

struct VorexError {
    std::string code;  // a key of Messages, such as "type-mismatch"
    ErrorValues params;
    std::string file;        // empty while nobody knew it
    std::uint64_t line = 0;  // from 1; 0 while nobody knew it

    bool operator==(const VorexError&) const = default;
    /// Names the file unless one is named already: the innermost knowledge wins.
    VorexError& with_file(std::string_view name);
    /// The first value of that name, or the empty text.
    std::string_view param(std::string_view name) const;
};

/// Throws an error that gets its place on the way out: `fail("cannot-negate", {{"type", "a map"}})`.
[[noreturn, gnu::cold]] void fail(std::string_view code, ErrorValues params = {});
[[noreturn, gnu::cold]] void fail_at(std::uint64_t line, std::string_view code, ErrorValues params = {});

/// Does some work on a file: what it throws names that file, unless it names another.
template <class Work>
decltype(auto) in_file(std::string_view file, Work&& work) {
    try {
        return work();
    } catch (VorexError& error) {
        error.with_file(file);
        throw;
    }
}

/// All fields of an error, for a fault of the engine's own or a failed test.
std::string debug_text(const VorexError& error);
/// `[("name", "value"), ...]`, which also stands in for a message that no table has.
std::string debug_text(const ErrorValues& params);

}  // namespace vorex::basic2
