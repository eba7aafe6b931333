// Runs the programs in cases/, and those of docs/basic2.md. Outcomes are written as `outcome_of` writes them.
#include <gtest/gtest.h>

#include <fstream>
#include <string>
#include <vector>

#include "tests/support/case_files.h"
#include "tests/vorexbasic/small_host.h"

namespace vorex::basic2 {
namespace {

std::vector<WrittenCase> cases_of(const std::string& topic) {
    return read_cases("tests/vorexbasic/cases/" + topic + ".txt");
}

// Each program runs twice, with folds and without. The second run is compared with the first and
// not with the written outcome, so a difference between the two shows by itself. An empty list
// fails, because a file without cases would otherwise pass.
void check(const std::vector<WrittenCase>& cases) {
    ASSERT_FALSE(cases.empty());
    for (const WrittenCase& one : cases) {
        const std::string outcome = outcome_of(one.files);
        EXPECT_EQ(outcome, one.outcome) << one.title;
        EXPECT_EQ(outcome_of(one.files, Folds::off), outcome) << one.title << ", without folds";
    }
}

// Each topic is the name of a case file and also of a test, so it may contain only letters, digits
// and underscores.
const std::string topics[] = {"reading", "expressions", "blocks",  "variables", "functions",
                              "types",   "keywords",    "threads", "values"};

class Language : public testing::TestWithParam<std::string> {};
TEST_P(Language, Cases) { check(cases_of(GetParam())); }
INSTANTIATE_TEST_SUITE_P(Topics, Language, testing::ValuesIn(topics), [](const auto& topic) { return topic.param; });

TEST(Guide, ExamplesPrintWhatItSays) { check(read_examples("docs/basic2.md")); }

TEST(Messages, EveryCodeIsRaisedByATest) {
    // Codes that no case file raises are listed by hand. Each stands between a blank and a line
    // end, as in an outcome, because the search below looks for both borders.
    std::string raised =
        // loading_test.cpp and debugger_test.cpp
        " file-not-read\n host-only-declarations\n host-declaration-shape\n nested-too-deep\n push-type-changed\n"
        " push-too-many-variables\n push-import-unknown\n evaluate-waits\n evaluate-too-long\n evaluate-no-call\n"
        // Retired: they keep their words so that no program takes their names.
        " host-closure-arity\n wire-loop\n wire-cannot-carry\n wire-too-deep\n wire-unreadable\n wire-other-script\n";
    for (const std::string& topic : topics)
        for (const WrittenCase& one : cases_of(topic)) raised += one.outcome;

    std::ifstream table(source_folder() + "/vorexbasic/errors/messages.txt");
    int codes = 0;
    for (std::string line; std::getline(table, line);) {
        const MessageLine read = read_message_line(line);
        if (read.kind != MessageLine::Kind::message) continue;
        ++codes;
        const std::string code = " " + std::string(read.code);
        // The borders keep a code from matching inside a longer one. A blank follows when the
        // message has details, a line end when it has none.
        EXPECT_TRUE(raised.find(code + " ") != raised.npos || raised.find(code + "\n") != raised.npos) << code;
    }
    // Without this a table that couldn't be opened would pass, since the loop would check nothing.
    // A new message means raising the number.
    EXPECT_EQ(codes, 180);
}

}  // namespace
}  // namespace vorex::basic2
