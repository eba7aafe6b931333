// The script languages, as the tests that are alike for all of them see them. A further language is one more row in
// languages.cpp, and one more text in each scenario of scenarios.cpp.
#pragma once
#include <gtest/gtest.h>

#include <ostream>
#include <span>
#include <string_view>

namespace vorex {

struct ScriptLanguage {
    std::string_view name;  // "Python"; the scenarios know it by this
    std::string_view main_file;
    /// One line that comes before every program: it gives it `vorex`, and `save(x)`, which writes x to out.txt.
    std::string_view preamble;
    /// Calls everything that plan.txt lists, and saves how many calls that were; see everything.cpp.
    std::string_view call_everything;
};
std::span<const ScriptLanguage> script_languages();

inline void PrintTo(const ScriptLanguage& language, std::ostream* out) { *out << language.name; }

class EveryLanguage : public testing::TestWithParam<ScriptLanguage> {};

}  // namespace vorex
