// The games that the README starts.
#include <regex>

#include "running_server.h"
#include "tests/support/folders.h"
#include "tests/support/scratch.h"
#include "vorexgfx-protocol/events.h"

namespace vorex {
namespace {

Files example(const std::string& name) {
    Files files;
    const std::filesystem::path folder = source_folder() + "/examples/" + name;
    for (const auto& file : std::filesystem::recursive_directory_iterator(folder))
        if (file.is_regular_file()) files[file.path().lexically_relative(folder)] = file_content(file);
    return files;
}

class Bounce : public testing::TestWithParam<const char*> {};
INSTANTIATE_TEST_SUITE_P(InEachLanguage, Bounce,
                         testing::Values("bounce", "bounce-basic2", "bounce-python", "bounce-luau",
                                         "bounce-javascript"));

TEST_P(Bounce, letsEachPlayerSteerTheirOwnSpriteUpToTheWall) {
    RunningServer server(example(GetParam()));
    Player ann(server, "Ann"), bob(server, "Bob");
    ann.await(R"("id":1002,"x":128.0,"y":400.0)");
    ann.send(GfxEvent::KeyDown{"ArrowLeft", 37, 0});

    const std::regex bob_has_moved(R"("id":1002,"x":(?!128\.0|0\.0,"y":0\.0))");  // there his program first made it
    for (const std::string& message : bob.up_to(R"("id":1001,"x":0.0,"y":400.0)"))
        EXPECT_FALSE(std::regex_search(message, bob_has_moved)) << message;
    bob.await(R"("id":1,"x":)");  // the ball flies
}

TEST(Platformer, letsTwoPlayersLandBlockEachOtherCollectAndJump) {
    RunningServer server(example("platformer"));
    Player ann(server, "Ann");
    ann.await("CreateTilemap");
    ann.await(R"("id":1001,"x":76.0,"y":192.0)");
    Player bob(server, "Bob");
    ann.await(R"("id":1002,"x":56.0,"y":192.0)");

    bob.send(GfxEvent::KeyDown{"ArrowRight", 39, 0});
    ann.await(R"("id":1002,"x":60.0,"y":192.0)");  // up to her, and she stays
    bob.send(GfxEvent::KeyUp{"ArrowRight", 39, 0});
    ann.send(GfxEvent::KeyDown{"ArrowRight", 39, 0});
    ann.await(R"("SCORE":1)");
    ann.await(R"("id":1001,"x":300.0,"y":160.0)");  // up the ramp
    ann.await(R"("id":1001,"x":384.0,"y":192.0)");  // and down to the wall
    ann.send(GfxEvent::KeyDown{" ", 32, 0});
    ann.await(R"("id":1001,"x":440.0)");  // over it
    EXPECT_THAT(server.log(), testing::Not(testing::HasSubstr(" error at ")));
}

}  // namespace
}  // namespace vorex
