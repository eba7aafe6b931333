// The examples of docs/basic.md do what it says of them.
#include <sstream>

#include "running_server.h"
#include "tests/support/folders.h"
#include "tests/support/scratch.h"

namespace vorex {
namespace {

using namespace testing;

struct Example {
    std::string kind, text;
};

std::vector<Example> examples() {
    std::istringstream page(file_content(source_folder() + "/docs/basic.md"));
    std::vector<Example> all;
    bool inside = false;
    for (std::string line; std::getline(page, line);) {
        const bool fence = line.starts_with("```");
        if (fence && !inside) all.push_back({line.substr(3)});
        if (!fence && inside) all.back().text += line + '\n';
        inside ^= fence;
    }
    return all;
}

/// Without the commands for the screen and the speakers.
std::string printed(const std::string& output) {
    std::istringstream lines(output);
    std::string text;
    for (std::string line; std::getline(lines, line);)
        if (!line.starts_with(R"({"cmd":)") && !line.starts_with("What the game saves ")) text += line + '\n';
    return text;
}

TEST(BasicGuide, printsWhatItShows) {
    const auto all = examples();
    ASSERT_THAT(all, Contains(Field(&Example::kind, "basic")));
    for (std::size_t i = 0; i < all.size(); ++i) {
        if (all[i].kind != "basic") continue;
        const auto game = make_folder_with({{"main.bas", all[i].text}});
        Process alone("play-alone", {game.path()});
        EXPECT_EQ(alone.status(), 0);
        EXPECT_EQ(printed(alone.output()), all.at(i + 1).text);
    }
}

TEST(BasicGuide, hasGamesThatRunToTheirEndForAPlayer) {
    const auto all = examples();
    ASSERT_THAT(all, Contains(Field(&Example::kind, "basic server")));
    for (const auto& [kind, text] : all) {
        if (kind != "basic server") continue;
        SCOPED_TRACE(text);
        RunningServer server(text + R"(IF NOT ME.ISHOST THEN EVENT CLIENT ME.SLOT "Say" ("done"))" + stay);
        Player ann(server, "Ann");
        EXPECT_EQ(ann.hear(), "done");
        EXPECT_THAT(server.log(), Not(HasSubstr("error")));
    }
}

}  // namespace
}  // namespace vorex
