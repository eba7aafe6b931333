// What a report is made of, without the list of them all: that changes often, and most who report need none of it.
#pragma once
#include <concepts>
#include <cstdint>
#include <initializer_list>
#include <string>
#include <string_view>
#include <vector>

#include "vorexcore/value/value.h"

namespace vorex {

/// The names stand in reports.h.
enum class Report : std::uint16_t;

/// What fills a place of a text: a text, a number, any game value, or names that are joined with commas.
class ReportValue {
public:
    ReportValue(std::string text) : text(std::move(text)) {}
    ReportValue(std::string_view text) : text(text) {}
    ReportValue(const char* text) : text(text) {}
    template <std::integral Number>
    ReportValue(Number number) : text(std::to_string(number)) {}
    ReportValue(double number) : text(display(number)) {}
    ReportValue(const GameValue& value) : text(display(value)) {}
    ReportValue(const std::vector<std::string>& names);

    std::string text;
};
using ReportValues = std::initializer_list<ReportValue>;

}  // namespace vorex
