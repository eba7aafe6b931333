/*
 * Builds, throws and prints the engine's error record. Failing without a line stores 0, and
 * in_file adds the file name as the error passes outwards.
 */
#include "vorexbasic/errors/error.h"

#include <fmt/format.h>

#include <algorithm>

namespace vorex::basic2 {

VorexError& VorexError::with_file(std::string_view name) {
    // Nested in_file calls meet the error from the inside out, so the first name given stays.
    if (file.empty()) file = name;
    return *this;
}

std::string_view VorexError::param(std::string_view name) const {
    const auto found = std::ranges::find(params, name, &ErrorValue::name);
    return found == params.end() ? std::string_view() : found->text;
}

void fail(std::string_view code, ErrorValues params) { fail_at(0, code, std::move(params)); }

void fail_at(std::uint64_t line, std::string_view code, ErrorValues params) {
    throw VorexError{.code = std::string(code), .params = std::move(params), .line = line};
}

std::string debug_text(const ErrorValues& params) {
    std::vector<std::string> pairs;
    // The `?` format quotes and escapes, so a quote or line break inside a value can't be taken
    // for its end.
    for (const ErrorValue& value : params) pairs.push_back(fmt::format("({:?}, {:?})", value.name, value.text));
    return fmt::format("[{}]", fmt::join(pairs, ", "));
}

std::string debug_text(const VorexError& error) {
    return fmt::format("VorexError {{ code: {:?}, file: {:?}, line: {}, values: {} }}", error.code, error.file,
                       error.line, debug_text(error.params));
}

}  // namespace vorex::basic2
