// The pieces that both kinds of report are made of.
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace vorex {

/// An empty place is left out.
std::string markdown_report(std::string_view place, std::string_view message, std::string_view tip);
std::string report_place(std::optional<std::string_view> file, std::uint64_t line, std::string_view column);

}  // namespace vorex
