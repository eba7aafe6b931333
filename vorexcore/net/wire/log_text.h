// Texts from outside, for a line of the log.
#pragma once
#include <optional>
#include <string>
#include <string_view>

namespace vorex {

/// Control characters and bytes that are no UTF-8 are escaped, and the end is cut off after `most` bytes: nobody
/// can forge a line or flood the log with one message.
std::string log_text(std::string_view text, std::size_t most = 200);
/// The same as `Some("text")`, or `None`.
std::string log_optional(const std::optional<std::string>& text);

}  // namespace vorex
