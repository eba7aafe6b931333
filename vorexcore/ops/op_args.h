// The values of one call, matched to the parameters of an operation or a behaviour command.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "vorexcore/host/operand.h"
#include "vorexcore/ops/signature.h"
#include "vorexerror/result.h"

namespace vorex::ops {

/// A caller adds the positional values first, then the named ones. Adding never fails: what is wrong with a call is
/// told by check(), which call_op() asks. An unset value counts as not given; by position it still takes up its place.
class OpArgs {
public:
    explicit OpArgs(const Signature& signature) : signature(signature) {}

    /// The next value by position.
    void add(GameValue value);
    /// A value by name, for a caller that has found the index of that name in `signature.parameters` before.
    void set(std::size_t parameter, GameValue value);
    /// The same, searching for the name, which may be one that there isn't.
    void set_named(std::string_view name, GameValue value);

    /// Refuses too many, unknown, doubled and missing arguments, then those of a wrong kind, and words that
    /// are none of those allowed.
    Result<> check() const;

    bool given(std::size_t parameter) const { return filled >> parameter & 1; }
    const OpParam& parameter_of(const Operand& operand) const { return signature.parameters[operand.index]; }

    const Signature& signature;
    /// What was given, as a statement reads it, in the order of the parameters. The `index` of each is that of its
    /// parameter.
    std::vector<Operand> operands;

private:
    void put(std::size_t parameter, GameValue&& value);

    std::uint64_t filled = 0;  // a bit for each parameter
    std::size_t next_index = 0;
    std::size_t by_position = 0;  // up to the last that is set
    std::string misnamed;         // what is wrong with the first name that can't be used
};

}  // namespace vorex::ops
