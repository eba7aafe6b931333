// What the statements of sound share. Most hand their first failure back, and it is reported in one place.
#pragma once
#include <cstdint>
#include <limits>
#include <string_view>
#include <utility>
#include <vector>

#include "vorexcore/host/statement.h"

namespace vorex {

/// Reports a failure under the statement's name, and answers whether all went well.
inline bool succeeded(Call& call, const Result<>& result) { return result || call.refuse(result.error()); }

/// The handler of a row whose failures need no hint.
template <Result<> (*handler)(Call&)>
void reported(Call& call) {
    succeeded(call, handler(call));
}

/// Cut to 32 bits, a larger number would mean something else.
inline Result<std::uint32_t> within_32_bits(std::int64_t number, std::string_view what) {
    if (std::in_range<std::uint32_t>(number)) return static_cast<std::uint32_t>(number);
    return failure(Report::number_out_of_range, {what, number, std::numeric_limits<std::uint32_t>::max()});
}

inline std::optional<std::string> optional_text(Call& call, Name name) {
    return call.given(name) ? std::optional(call.text(name)) : std::nullopt;
}

/// The two values of an argument such as SECTION(start, end); 0 for one that a script left out.
inline std::pair<GameValue, GameValue> two_values(Call& call, Name name) {
    std::vector<GameValue> values = call.list(name);
    values.resize(2, 0);
    return {std::move(values[0]), std::move(values[1])};
}

}  // namespace vorex
