// What the runtime holds of a program is let go when nothing needs it any more.
#include "tests/basic2/playing.h"

namespace vorex::basic2 {
namespace {

int hidden_names(const Program& program, const std::string& prefix) {
    int count = 0;
    for (int number = 0; number < 5000; ++number) count += program.find(prefix + std::to_string(number)) != nullptr;
    return count;
}

TEST(Keeping, ABehaviorDefinedAgainLetsGoOfItsHandlersButNotOfThoseThatRun) {
    TestGame game;
    EXPECT_EQ(game.play("main.vorex", R"(
heard = NULL
FUNCTION Define(name, n)
  BEHAVIOR name
    ONCOLLISION
      PUSH heard, n
    END ONCOLLISION
  END BEHAVIOR
END FUNCTION
heard = []
NEWIMAGE 8, 8, 1, "dot"
FOR id = 1 TO 3
  ENABLE SPRITE id
  SET SPRITE id !! x(100 * id) y(0) image("dot") solid
  SHOW SPRITE id
NEXT
Define "hit", "runs"
SET SPRITE 1 !! behavior("hit")
Define "hit", "included"
BEHAVIOR "more" !! includes("hit")
END BEHAVIOR
FOR n = 1 TO 3000
  Define "hit", n
NEXT
SET SPRITE 2 !! behavior("more")
SET SPRITE 2 !! x(104)
WHILE len(heard) < 2
  DELAY 1
WEND
PRINT heard(0), heard(1))"),
              "");
    EXPECT_EQ(printed_by(game), "runs included\n");
    EXPECT_THAT(hidden_names(game.program, "__BASIC2_C"), testing::AllOf(testing::Gt(0), testing::Lt(100)));
}

TEST(Keeping, ARefusedBehaviorLeavesNoHandler) {
    TestGame game;
    EXPECT_EQ(game.play("main.vorex", R"(
FUNCTION Define()
  BEHAVIOR "b"
    GRAVITY "much"
    ONCOLLISION
    END ONCOLLISION
  END BEHAVIOR
END FUNCTION
FOR 1 TO 100
  attempt = ASYNC Define()
  failed = ISERROR(RESOLVE(attempt))
NEXT
PRINT failed)"),
              "");
    EXPECT_EQ(printed_by(game), "1\n");
    EXPECT_EQ(hidden_names(game.program, "__BASIC2_C"), 1);
}

}  // namespace
}  // namespace vorex::basic2
