// The grammar reads an expression as a flat run of atoms; here it gets its shape.
#pragma once
#include <functional>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "vorexbasic/front/tree.h"
#include "vorexbasic/read/parse.h"

namespace vorex::basic2 {

using Atoms = std::span<const Pair>;

/// Whether there is an atom at that place, and it is this operator or this name, given in small letters.
bool has_operator(Atoms atoms, std::size_t at, std::string_view sign);
bool has_word(Atoms atoms, std::size_t at, std::string_view word);
bool has_rule(Atoms atoms, std::size_t at, RuleNumber rule);
/// The comparison that an atom writes, if it is one.
std::optional<Basic2BinaryOp> comparison_of(Pair atom);

class ExpressionBuilder {
public:
    /// Resolves the lines of a FUNCTION written in place. Without it, such a function is refused.
    using ReadBody = std::function<Block(Pair body)>;
    explicit ExpressionBuilder(const ParsedSource& source, ReadBody read_body = {})
        : source(source), read_body(std::move(read_body)) {}

    /// There must be at least one atom.
    Basic2Expr expression(Atoms atoms);
    Basic2Expr expression(Pair holder) { return expression(children_of(holder)); }
    /// The same, where `**` may stand in front.
    Basic2Expr argument(Atoms atoms);
    /// Of a `paren`; none for an empty pair.
    Arguments arguments(Pair paren);
    /// The left side of an assignment.
    Basic2Expr target(Pair pair);

    /// Of a `params`; none for an empty pair.
    std::vector<Parameter> parameters(Pair params) const;
    /// Of a parameter or a field.
    std::optional<Basic2Expr> default_value(Pair holder) const;

private:
    class Reader;

    const ParsedSource& source;
    const ReadBody read_body;
    std::size_t nesting = 0;    // of the calls that read prefixes, arrows and brackets
    std::uint16_t deepest = 0;  // of what was built since the innermost FUNCTION began
};

}  // namespace vorex::basic2
