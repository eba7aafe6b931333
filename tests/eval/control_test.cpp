#include "running.h"

namespace vorex {
namespace {

const std::string empty_text = "r = \"\"\n";

TEST(Control, IfRunsTheFirstBranchThatHolds) {
    const std::string branches = R"(
IF n = 1 THEN
  r = "one"
ELSEIF n = 2 THEN
  r = "two"
ELSEIF 1 / (n - 2) > 0 THEN
ELSE
  r = "less"
END IF)";
    check({
        {"n = 1" + branches, "STRING one"},
        {"n = 2" + branches, "STRING two"},
        {"n = 3" + branches, "INTEGER 0"},
        {"n = 0" + branches, "STRING less"},
        {"IF \"\" THEN r = 1 ELSE r = 2", "FLOAT 2"},
        {"IF 0 THEN r = 1 : r = r + 5", "FLOAT 5"},
        {"FOR i = 0 TO 1\nIF i THEN RANDOMIZE ELSE r = r + 4\nNEXT", "FLOAT 4"},  // ELSE is no seed
        {"ELSE = 2\nIF 1 THEN r = ELSE + 1 ELSE r = 9", "FLOAT 3"},
    });
}

TEST(Control, ForCountsInFloats) {
    check(
        {
            {"FOR i = 1 TO 3\nr = r + i\nNEXT other\nr = r + \":\" + i", "STRING 123:4"},
            {"FOR i = 5 TO 1\nr = r + i\nNEXT\nr = r + \":\" + i", "STRING :5"},
            {"FOR i = 5 TO 1 STEP -2\nr = r + i\nNEXT", "STRING 531"},
            {"FOR i = 1 TO 10\ni = 10\nNEXT\nr = i", "FLOAT 11"},
            {"FOR i = INT(1) TO \"0\"\nNEXT\nr = i", "FLOAT 1"},
            {"n = 2\nFOR i = 1 TO n\nn = 9\nr = r + i\nNEXT", "STRING 12"},
            {"FOR i = 1 TO 2 STEP 0\nr = r + i\nIF LEN(r) = 3 THEN i = 3\nNEXT", "STRING 111"},
            {"FOR i = 1 TO 2\ni = \"\" + i\nr = r + i\nNEXT", "STRING 12"},
        },
        empty_text);
}

TEST(Control, ForEachVisitsWhatWasThereAtItsStart) {
    check(
        {
            {"a = [5, 6]\nFOR EACH i, v IN a\nPUSH a, 7\na(1) = 0\nr = r + i + v\nNEXT", "STRING 0516"},
            {"FOR EACH k, v IN {a: 1, b: 2}\nr = r + k + v\nNEXT", "STRING A1B2"},
            {"a = [{n: 1}]\nFOR EACH v IN a\nv.n = 2\nNEXT\nr = a", "ARRAY [{N: 2}]"},
            {"FOR EACH v IN [1, 2, 3]\nIF v = 2 THEN EXIT FOR\nNEXT\nr = v", "FLOAT 2"},
            {"FOR EACH v IN 5\nNEXT", "1:1 FOR EACH: Expected an array or object, got FLOAT"},
        },
        empty_text);
}

TEST(Control, WhileAndDo) {
    check({
        {"WHILE r < 3\nr = r + 1\nWEND", "FLOAT 3"},
        {"DO WHILE 0\nr = 1\nLOOP", "INTEGER 0"},
        {"DO UNTIL r = 2\nr = r + 1\nLOOP", "FLOAT 2"},
        {"DO\nr = r + 1\nLOOP UNTIL 1", "FLOAT 1"},
        {"DO\nr = r + 1\nLOOP WHILE r < 4", "FLOAT 4"},
        {"DO WHILE r < 9\nr = r + 1\nLOOP UNTIL r = 5", "FLOAT 5"},
        {"DO\nr = r + 1\nIF r = 3 THEN EXIT DO\nLOOP", "FLOAT 3"},
    });
}

TEST(Control, AnExitLeavesAllUpToItsOwnKindOfLoop) {
    check(
        {
            {"FOR i = 1 TO 3\nWHILE 1\nEXIT FOR\nWEND\nr = \"no\"\nNEXT\nr = r + i", "STRING 1"},
            {"FOR i = 1 TO 2\nFOR j = 1 TO 5\nEXIT FOR\nNEXT\nr = r + i\nNEXT", "STRING 12"},
            {"WHILE 1\nDO\nSELECT CASE 1\nCASE 1\nEXIT WHILE\nEND SELECT\nLOOP\nWEND\nr = \"out\"", "STRING out"},
            {"SUB Stray()\nEXIT FOR\nr = \"no\"\nEND SUB\nFOR i = 1 TO 3\nr = r + i\nCALL Stray()\nNEXT", "STRING 1"},
            {"SUB Stray()\nEXIT FOR\nr = \"no\"\nEND SUB\nDO UNTIL i = 3\ni = i + 1\nCALL Stray()\nr = r + i\nLOOP",
             "STRING 123"},
            {"FOR i = 1 TO 2\nDO WHILE 1\nEXIT WHILE\nLOOP\nr = r + i\nNEXT", "STRING 12"},
            {"EXIT DO\nIF 1 THEN r = \"on\"", "STRING on"},
        },
        empty_text);
}

TEST(Control, SelectCaseTakesTheFirstClauseThatFits) {
    const auto chosen = [](const std::string& subject) {
        return "SELECT CASE " + subject + R"(
CASE 2, "two"
  r = "value"
CASE "a" TO "f"
  r = "letters"
CASE 1 TO 3, 9 TO 8:
  r = "range"
CASE IS > 8
  r = "large"
CASE ELSE
  r = "else"
END SELECT)";
    };
    check({
        {chosen("INT(2)"), "STRING value"},
        {chosen("\"two\""), "STRING value"},
        {chosen("\"Two\""), "STRING else"},
        {chosen("\"2\""), "STRING value"},
        {chosen("3"), "STRING range"},
        {chosen("8.5"), "STRING large"},
        {chosen("\"cat\""), "STRING letters"},
        {chosen("\"g\""), "STRING else"},
        {"SELECT CASE 2\nCASE 1 : r = 1\nCASE 2 : r = 2\nr = r + 1\nCASE ELSE : r = 9\nEND SELECT", "FLOAT 3"},
        {"SELECT CASE 0.1 + 0.2\nCASE 0.3, Never()\nr = 1\nEND SELECT", "FLOAT 1"},
        {"SELECT CASE [1]\nCASE IS <> [1]\nr = 2\nCASE [1]\nr = 1\nEND SELECT", "FLOAT 1"},
        {"SELECT CASE \"b\"\nCASE IS < \"a\"\nr = 1\nCASE IS < \"c\"\nr = 2\nEND SELECT", "FLOAT 2"},
    });
}

TEST(Control, SelectCaseLooksAtAVariableOrElement) {
    const auto chosen = [](const std::string& subject) {
        return "SELECT CASE " + subject + "\nCASE \"run\", 7\nr = 1\nCASE \"idle\"\nr = 2\nCASE 0\nr = 3\nEND SELECT";
    };
    check({
        {"mood$ = \"run\"\n" + chosen("mood$"), "FLOAT 1"},
        {"SUB S(mood$)\n" + chosen("mood$") + "\nEND SUB\nr = 0\nCALL S(\"idle\")", "FLOAT 2"},
        {"moods = [\"run\", \"idle\", 7, [7]]\n" + chosen("moods(1)"), "FLOAT 2"},
        {"moods = [\"run\", \"idle\", 7, [7]]\n" + chosen("moods(1 + 1)"), "FLOAT 1"},
        {"moods = [\"run\", \"idle\", 7, [7]]\n" + chosen("moods(3)"), "INTEGER 0"},
        {"foe = {mood: \"idle\"}\n" + chosen("foe(\"mood\")"), "FLOAT 2"},
        {"DIM board(2, 2) AS INTEGER\nboard(1, 1) = 7\n" + chosen("board(1, 1)"), "FLOAT 1"},
        {chosen("nothing"), "FLOAT 3"},
        {"FUNCTION Mood(n)\nRETURN \"idle\"\nEND FUNCTION\n" + chosen("Mood(1)"), "FLOAT 2"},
        {"moods = [1]\n" + chosen("moods(9)"), "2:1 Array index out of bounds: MOODS(9) - valid bounds are (0-0)"},
    });
}

TEST(Control, GotoFindsItsLabelFromTheInsideOut) {
    const std::string missing = " GOTO: GOTO target 'THERE' not found in current scope";
    check({
        {"Again:\nr = r + 1\nIF r < 3 THEN\nGOTO again\nEND IF", "FLOAT 3"},
        {"GOTO there\nthere:\nr = r + 1\nthere:\nr = r + 10", "FLOAT 10"},
        {"FOR i = 1 TO 9\nDO\nGOTO there\nLOOP\nNEXT\nr = 50\nthere:\nr = r + i", "FLOAT 1"},
        {"FOR i = 1 TO 3\nGOTO there\nr = 50\nthere:\nr = r + 1\nNEXT", "FLOAT 3"},
        {"SUB S()\nIF 1 THEN\nGOTO there\nEND IF\nRETURN\nthere:\nr = 2\nEND SUB\nr = 1\nCALL S()", "FLOAT 2"},
        {"GOTO there\nIF 1 THEN\nthere:\nEND IF", "1:1" + missing},
        {"SUB S()\n  GOTO there\nEND SUB\nCALL S()\nthere:", "2:3" + missing},
    });
}

TEST(Control, OnlyLoopsRunWithoutYielding) {
    check({
        {"FOR i = 1 TO 120000\nr = i\nNEXT", "FLOAT 120000"},
        {"again:\nr = r + 1\nYIELD\nIF r < 30000 THEN\nGOTO again\nEND IF", "FLOAT 30000"},
        {"again:\nGOTO again",
         "2:1 YIELD: Program executed too many statements without yielding (100000 stmts since last yield)"},
    });
}

TEST(Control, SmallStatements) {
    check({
        {"r = 1\nIF 1 THEN END\nr = 2", "FLOAT 1"},
        {"SUB Quit()\nEND\nEND SUB\nDO\nr = r + 1\nCALL Quit()\nLOOP", "FLOAT 1"},
        {"BOOM 0, Never()\nBOOM 1, \"hp is \" + 5", "2:1 BOOM: hp is 5"},
        {"DEBUGGER\nSYNC\nREM nothing\nDECLARE SUB S(a)\nDEFINE FUNCTION F() AS STRING\nr = 1", "FLOAT 1"},
        {"FOR i = 1 TO 3\nCOOLDOWN 3600, 1\nr = r + 1\nEND COOLDOWN\nCOOLDOWN 9999\nr = r + 10\nEND COOLDOWN\nNEXT",
         "FLOAT 11"},
        {"FOR i = 1 TO 3\nCOOLDOWN 9999, 0\nr = r + 1\nEND COOLDOWN\nCOOLDOWN -5\nr = r + 10\nEND COOLDOWN\nNEXT",
         "FLOAT 33"},
        {"colorIndex = 3\ninputs = [0, 0]\ninputs(1) = 5\nr = colorIndex + inputs(1)", "FLOAT 8"},
    });
}

TEST(Control, AReportNamesThePlaceOfWhatFailed) {
    check({
        {"a = 1 : b = 1 / 0", "1:9 Division by zero"},
        {"\nIF 0 THEN a = 1 ELSE b = 1 / 0", "2:22 Division by zero"},
        {"n = 1\nWHILE 1 / n\n  n = 0\nWEND", "2:1 Division by zero"},
        {"DO\n  n = 0\nLOOP UNTIL 1 / n", "3:6 Division by zero"},
        {"IF n THEN\n  r = 1\nELSEIF 1 / n THEN\nEND IF", "3:1 Division by zero"},
        {"SELECT CASE n\nCASE 1\n  r = 1\nCASE 2, 1 / n\nEND SELECT", "4:1 Division by zero"},
        {"FUNCTION Zero()\n  RETURN 0\nEND FUNCTION\nr = 1 / Zero()", "4:1 Division by zero"},
        {"FUNCTION Bad()\n  RETURN 1 / 0\nEND FUNCTION\nr = 1 / Bad()", "2:3 Division by zero"},
    });
}

}  // namespace
}  // namespace vorex
