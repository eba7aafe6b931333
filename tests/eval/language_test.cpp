#include "running.h"

namespace vorex {
namespace {

TEST(Try, Runs) {
    Played run(R"(
s = 0
FOR i = 1 TO 10
  s = s + i
NEXT
t$ = "a" + 1.5
FUNCTION Sq(v)
  Sq = v * v
END FUNCTION
q = Sq(7)
x = 1/0
)");
    EXPECT_EQ(run["S"], "FLOAT 55");
    EXPECT_EQ(run["I"], "FLOAT 11");
    EXPECT_EQ(run["T$"], "STRING a1.5");
    EXPECT_EQ(run["Q"], "FLOAT 49");
    EXPECT_EQ(run.fault(), "11:1 Division by zero");
}

}  // namespace
}  // namespace vorex
