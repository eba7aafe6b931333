// A program of the rig that runs classic BASIC, text after text, without the other languages being linked.
#pragma once
#include <string>

#include "tests/support/program.h"

namespace vorex {

class TestBasic : public TestProgram {
public:
    explicit TestBasic(Side side = alone, RoomConfig config = {});
    TestBasic(TestBasic& host, const std::string& player) : TestProgram(host, player) {}

    using TestProgram::run;
    /// Variables and SUBs stay for the next text. Answers what was reported, or why the text doesn't parse.
    std::string run(std::string text);

    bool assigns_plainly = false;  // and in none of the fast ways
};

}  // namespace vorex
