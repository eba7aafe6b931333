// REWRITE rules: a line of a given shape becomes another line before it is parsed.
#pragma once
#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "vorexbasic/read/line_tokens.h"

namespace vorex::basic2 {

constexpr std::size_t longest_rewritten_line = 64 << 10;
constexpr std::size_t longest_rewritten_file = 64 << 20;

struct RewriteRule {
    /// Some text as it stands, or a capture by its place among those of the shape.
    struct Piece {
        std::string text;
        std::optional<std::size_t> capture = {};

        bool operator==(const Piece&) const = default;
    };

    std::string shape_text;    // as it was written
    std::vector<Piece> shape;  // a token each, in small letters unless it is quoted
    std::vector<Piece> form;
    std::size_t captures = 0;
};

class RewriteRules {
public:
    /// Adds the rules of a file and answers how many it has. One with the shape of an earlier one takes its place.
    std::size_t read(std::string_view text);

    /// The text with all rules applied and its own REWRITE lines emptied; nothing where there is nothing to do.
    std::optional<std::string> apply(std::string_view text) const;

private:
    std::string rewrite_line(std::string_view code, std::uint32_t line) const;
    std::string settle(std::string_view code, std::uint32_t line) const;

    std::vector<RewriteRule> rules;
};

}  // namespace vorex::basic2
