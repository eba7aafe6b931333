#include "running.h"

namespace vorex {
namespace {

std::string sorted(const std::string& list, const std::string& comparison) {
    return "BEGIN SORT " + list + " AS a, b\n" + comparison + "\nEND SORT\n";
}

TEST(Sort, OrdersByTheWholeNumberThatAComparisonReturns) {
    check(
        {
            {sorted("r", "RETURN a - b"), "ARRAY [1, 2, 3, 4, 5]"},
            {sorted("r", "RETURN b - a"), "ARRAY [5, 4, 3, 2, 1]"},
            {sorted("r", "RETURN a MOD 2 - b MOD 2"), "ARRAY [4, 2, 3, 1, 5]"},
            {sorted("r", "RETURN 0.5"), "ARRAY [3, 1, 4, 5, 2]"},
            {sorted("r", "' nothing"), "ARRAY [3, 1, 4, 5, 2]"},
            {sorted("r", "r(0) = 99\nRETURN a - b"), "ARRAY [1, 2, 3, 4, 5]"},
            {"r = [1]\n" + sorted("r", "RETURN Never()"), "ARRAY [1]"},
            {"g = [[2, 9], [1, 8]] AS INTEGER\n" + sorted("g(1)", "RETURN a - b") + "r = [g(0), g(1)]",
             "ARRAY [[2, 1], [8, 9]]"},
            {sorted("5", "RETURN 0"), "1:1 BEGIN SORT: expected an array to sort, got FLOAT"},
            {"DIM g(2, 2) AS INTEGER\n" + sorted("g", "RETURN 0"),
             "2:1 BEGIN SORT: expected a one-dimensional array, got 2 dimensions"},
            {sorted("r", "GOTO out") + "out:", "2:1 GOTO: GOTO target 'OUT' not found in current scope"},
        },
        "r = [3, 1, 4, 5, 2]\n");
}

TEST(Sort, AComparisonSeesWhatIsAroundItAndLeavesNothingNew) {
    const std::string counting = "n = n + 1\nfresh = fresh + 1\nmost = MAX(most, fresh)\nRETURN a - b";
    const std::string all = "a = 7\nn = 0\nmost = 0\n" + sorted("list", counting) + "r = [list, a, n, most, fresh]\n";
    check(
        {
            {all, "ARRAY [[1, 2, 3], 7, 3, 1, 0]"},
            {"SUB S()\n" + all + "END SUB\nCALL S()", "ARRAY [[1, 2, 3], 7, 3, 1, 0]"},
            {"SUB S(n)\n" + sorted("list", "n = n + 1") + "END SUB\nCALL S(r)", "FLOAT 3"},
            {"FUNCTION Key(v)\na = -v\nRETURN a\nEND FUNCTION\n" + sorted("list", "RETURN Key(b) - Key(a)") +
                 "r = list",
             "ARRAY [1, 2, 3]"},
            {"p$ = \"a\"\n" + sorted("list", "RETURN &p$ - b") + "r = list", "ARRAY [1, 2, 3]"},
            {sorted("list", "r = [1, 2]\nBEGIN SORT r AS x, y\nRETURN a\nEND SORT"), "ARRAY [2, 1]"},
        },
        "r = 0\nlist = [3, 1, 2]\n");
}

TEST(Sort, ALongListNeedsNoYield) {
    check({{"FOR i = 1 TO 12000\nPUSH list, (i * 7919) MOD 12000\nNEXT\n" + sorted("list", "RETURN a - b") +
                "r = [list(0), list(5000), list(11999)]",
            "ARRAY [0, 5000, 11999]"}});
}

TEST(States, AStateRunsAtOnceAndLearnsWhenItIsOver) {
    check(
        {
            {"r = r + INSTATE$\nSET STATE \"menu\"\nr = r + \" top\" + INSTATE$", "STRING 1 menu1 play1 menu0 top0"},
            {"SET STATE \"nowhere\"", "1:1 SET STATE: No SUB named 'NOWHERE' found for SET STATE"},
            {"SET STATE \"len\"", "1:1 SET STATE: SET STATE requires a BASIC SUB, not native function: 'LEN'"},
        },
        R"(r = ""
SUB Menu()
  WHILE INSTATE$
    r = r + " menu" + INSTATE$
    SET STATE "Level"
    r = r + " menu" + INSTATE$
  WEND
END SUB
SUB Level()
  r = r + " play" + INSTATE$
END SUB
)");
}

TEST(With, ALayerOrRoomHoldsUntilItsBlockIsLeft) {
    const auto where = [](ExecContext& context) -> GameValue {
        return std::to_string(context.drawing.current_layer) + context.with_room().value_or("") + " ";
    };
    Played run(R"(
WITH LAYER 300
  r = WHERE
  WITH ROOM "cave"
    WITH LAYER -4
      r = r + WHERE
    END WITH
    r = r + WHERE
    GOTO out
  END WITH
END WITH
out:
r = r + WHERE
)",
               {}, [&](Program& program) { program.intern("WHERE")->pseudo = where; });
    EXPECT_EQ(run.outcome(), "STRING 255 0cave 255cave 0 ");
}

}  // namespace
}  // namespace vorex
