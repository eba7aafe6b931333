// The game that the README starts.
#include <regex>

#include "running_server.h"
#include "tests/support/folders.h"
#include "tests/support/scratch.h"

namespace vorex {
namespace {

Files example(const std::string& name) {
    Files files;
    for (const auto& file : std::filesystem::directory_iterator(source_folder() + "/examples/" + name))
        files[file.path().filename()] = file_content(file);
    return files;
}

TEST(Bounce, letsEachPlayerSteerTheirOwnSpriteUpToTheWall) {
    RunningServer server(example("bounce"));
    Player ann(server, "Ann"), bob(server, "Bob");
    ann.await(R"("id":12,"x":128.0,"y":400.0)");
    ann.send(GfxEvent::KeyDown{"ArrowLeft", 37, 0});

    const std::regex bob_has_moved(R"("id":12,"x":(?!128\.0))");
    for (const std::string& message : bob.up_to(R"("id":11,"x":0.0,"y":400.0)"))
        EXPECT_FALSE(std::regex_search(message, bob_has_moved)) << message;
    bob.await(R"("id":1,"x":)");  // the ball flies
}

}  // namespace
}  // namespace vorex
