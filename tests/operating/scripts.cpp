// What operators do, done to the real server from Node: api/ speaks HTTP, pages/ uses every control in Chromium.
// With SCREENSHOTS set to a folder, the pages leave their pictures there.
#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <string>
#include <vector>

#include "tests/support/folders.h"

namespace vorex {
namespace {

namespace fs = std::filesystem;

std::vector<fs::path> scripts() {
    std::vector<fs::path> found;
    for (const auto folder : {"api", "pages"})
        for (const auto& file : fs::directory_iterator(source_folder() + "/tests/operating/" + folder))
            found.push_back(file.path());
    std::ranges::sort(found);
    return found;
}

using Script = testing::TestWithParam<fs::path>;

TEST_P(Script, passes) {
    const auto command = "NODE_PATH='" + npm_folder() + "' VOREXNET_SERVER='" + program_folder() +
                         "/vorexnet-server' node '" + GetParam().string() + "'";
    EXPECT_EQ(std::system(command.c_str()), 0);
}

INSTANTIATE_TEST_SUITE_P(, Script, testing::ValuesIn(scripts()), [](const auto& test) {
    return test.param.parent_path().filename().string() + "_" + test.param.stem().string();
});

}  // namespace
}  // namespace vorex
