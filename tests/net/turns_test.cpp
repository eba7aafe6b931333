// Behaviours and patterns in a running game: the world's thread steps, and each program takes its turns.
#include <gmock/gmock.h>

#include "party.h"
#include "vorexcore/world/sprite.h"

namespace vorex {
namespace {

TEST(Turns, aSpriteMovesOnceATickForAllAndItsHandlerRunsInItsOwnProgram) {
    Party party(R"(
        BEHAVIOR "go"
            BVELOCITY 2, 0
            ONCOLLISION
                EVENT CLIENTS "hit" (THISSPRITE, TAG_B$)
            END ONCOLLISION
        END BEHAVIOR
        PATTERN "walk"
            "go" DURATION 3
        END PATTERN)",
                {R"(
        BOUNDARY ADD "door", (37, 0)-(50, 50)
        ENABLE SPRITE 5
        SET SPRITE 5 SYNC
        SET SPRITE 5 PATTERN "walk")"});
    const int players[] = {party.join("Ann"), party.join("Bob")};
    party.run(0, 0);
    for (const int slot : players) {
        using testing::HasSubstr;
        std::string heard = party.client(slot).until("hit");
        // The third move may be heard before or after the hit, so the test reads on only if it
        // hasn't come yet; without the check it could wait for a message that was already taken.
        if (heard.find("(6, 0)") == std::string::npos) heard += party.client(slot).until("SpriteStateUpdate 5 (6");
        for (const char* each : {"SpriteStateUpdate 5 (2, 0)", "SpriteStateUpdate 5 (4, 0)", "\"door\")"})
            EXPECT_THAT(heard, HasSubstr(each));
    }
    // Velocity 2 for 3 ticks gives x = 2, 4 and 6. If the programs of both players moved the
    // sprite as well, it would go beyond 6.
    EXPECT_EQ(party.state().world->sprite_state(5)->x, 6);
}

}  // namespace
}  // namespace vorex
