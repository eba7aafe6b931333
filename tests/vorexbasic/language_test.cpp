// Runs the programs in cases/, and those of docs/basic2.md.
//
// A case begins with "== " and its title. Then come the lines of main.vorex, and after "@ path" those of another file.
// Lines that begin with "? ", "> " or "! " are its outcome, as `outcome_of` writes it.
#include <gtest/gtest.h>

#include <fstream>
#include <string>
#include <vector>

#include "tests/support/folders.h"
#include "tests/vorexbasic/small_host.h"

namespace vorex::basic2 {
namespace {

struct Case {
    std::string title;
    Files files{{"main.vorex", ""}};
    std::string outcome = {};
};

std::vector<Case> read_cases(const std::string& topic) {
    std::ifstream file(source_folder() + "/tests/vorexbasic/cases/" + topic + ".txt");
    std::vector<Case> cases;
    std::string path;
    for (std::string line; std::getline(file, line);) {
        if (line.starts_with("== ")) {
            cases.push_back({line.substr(3)});
            path = "main.vorex";
        } else if (line.starts_with("@ ")) {
            path = line.substr(2);
        } else if (line.starts_with("? ") || line.starts_with("> ") || line.starts_with("! ")) {
            cases.back().outcome += line + "\n";
        } else {
            std::string& text = cases.back().files[path];
            text += line + "\n";
        }
    }
    for (Case& read : cases)
        if (std::string& text = read.files["main.vorex"]; !text.empty()) text.pop_back();
    return cases;
}

/// Each ```vorex block with the ```text block after it, which holds what it prints.
std::vector<Case> read_examples() {
    std::ifstream file(source_folder() + "/docs/basic2.md");
    std::vector<Case> cases;
    std::string block;
    int number = 0;
    for (std::string line; ++number, std::getline(file, line);) {
        if (line.starts_with("```")) {
            block = line.substr(3);
            if (block == "vorex") cases.push_back({"line " + std::to_string(number)});
        } else if (block == "vorex") {
            cases.back().files["main.vorex"] += line + "\n";
        } else if (block == "text") {
            cases.back().outcome += "> " + line + "\n";
        }
    }
    return cases;
}

void check(const std::vector<Case>& cases) {
    ASSERT_FALSE(cases.empty());
    for (const Case& one : cases) {
        const std::string outcome = outcome_of(one.files);
        EXPECT_EQ(outcome, one.outcome) << one.title;
        EXPECT_EQ(outcome_of(one.files, Folds::off), outcome) << one.title << ", without folds";
    }
}

const std::string topics[] = {"reading", "expressions", "blocks",  "variables", "functions",
                              "types",   "keywords",    "threads", "values"};

class Language : public testing::TestWithParam<std::string> {};
TEST_P(Language, Cases) { check(read_cases(GetParam())); }
INSTANTIATE_TEST_SUITE_P(Topics, Language, testing::ValuesIn(topics), [](const auto& topic) { return topic.param; });

TEST(Guide, ExamplesPrintWhatItSays) { check(read_examples()); }

TEST(Messages, EveryCodeIsRaisedByATest) {
    std::string raised =
        // loading_test.cpp and debugger_test.cpp
        " file-not-read\n host-only-declarations\n host-declaration-shape\n nested-too-deep\n push-type-changed\n"
        " push-too-many-variables\n push-import-unknown\n evaluate-waits\n evaluate-too-long\n evaluate-no-call\n"
        // Retired: they keep their words so that no program takes their names.
        " host-closure-arity\n wire-loop\n wire-cannot-carry\n wire-too-deep\n wire-unreadable\n wire-other-script\n";
    for (const std::string& topic : topics)
        for (const Case& one : read_cases(topic)) raised += one.outcome;

    std::ifstream table(source_folder() + "/vorexbasic/errors/messages.txt");
    int codes = 0;
    for (std::string line; std::getline(table, line);) {
        const MessageLine read = read_message_line(line);
        if (read.kind != MessageLine::Kind::message) continue;
        ++codes;
        const std::string code = " " + std::string(read.code);
        EXPECT_TRUE(raised.find(code + " ") != raised.npos || raised.find(code + "\n") != raised.npos) << code;
    }
    EXPECT_EQ(codes, 178);
}

}  // namespace
}  // namespace vorex::basic2
