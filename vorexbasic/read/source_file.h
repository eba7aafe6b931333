// A file of a program on its way to the parser. No step changes the number of its lines.
#pragma once
#include <cstdint>
#include <map>
#include <string>

#include "vorexbasic/errors/error.h"

namespace vorex::basic2 {

struct SourceFile {
    std::string path;  // inside the game's folder
    std::string text;
    std::map<std::uint32_t, std::string> text_blocks = {};  // cut out of the text, by the line of their keyword
};

/// Expressions, blocks and imports nest this deep at most, so that walking them needs little stack.
constexpr std::size_t deepest_nesting = 1000;

inline void check_nesting(std::size_t depth, std::uint32_t line) {
    if (depth > deepest_nesting) fail_at(line, "nested-too-deep", {{"limit", deepest_nesting}});
}

}  // namespace vorex::basic2
