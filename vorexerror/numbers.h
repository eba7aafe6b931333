// Numbers as people write them.
#pragma once
#include <charconv>
#include <optional>
#include <string_view>

namespace vorex {

/// A whole number is an optional `+`, then digits only. Nothing when it doesn't fit.
template <class Number>
std::optional<Number> parse_number(std::string_view text) {
    if (text.starts_with('+')) text.remove_prefix(1);
    Number number{};
    const auto [end, fault] = std::from_chars(text.data(), text.data() + text.size(), number);
    if (fault != std::errc() || end != text.data() + text.size()) return std::nullopt;
    return number;
}

}  // namespace vorex
