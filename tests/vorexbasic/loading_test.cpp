// What a file of cases can't hold: the host's side of loading, other line ends, and very large texts.
#include <gtest/gtest.h>

#include <string>
#include <utility>

#include "tests/vorexbasic/small_host.h"

namespace vorex::basic2 {
namespace {

std::string repeated(std::string_view text, int times) {
    std::string all;
    while (times-- > 0) all += text;
    return all;
}

std::string outcome(const std::string& text) { return outcome_of({{"main.vorex", text}}); }

TEST(Loading, AMissingMainFile) {
    EXPECT_EQ(outcome_of({}), "! 0 file-not-read path=main.vorex; reason=no such file\n");
}

TEST(Loading, AHostOnlyDeclares) {
    const std::pair<const char*, const char*> cases[] = {
        {"x = 1", "host:1 host-only-declarations"},
        {"TYPE T\nEND TYPE", "host:1 host-declaration-shape"},
        {"FUNCTION push(a)", "host:1 function-declared-twice name=push"},
    };
    for (const auto& [text, wanted] : cases) {
        // An error may come from declaring the source or from attaching the program, so both are
        // inside the block, and getting past them is a failure.
        try {
            Engine engine;
            engine.declare_host_source(text);
            engine.attach("t", {});
            ADD_FAILURE() << text;
        } catch (const VorexError& error) { EXPECT_EQ(described(error), wanted); }
    }
}

TEST(Loading, OnlyTheHostFunctionsThatAreNamedGetCode) {
    const SmallHost host(Files{{"main.vorex", "place 1 !! x(2) hidden"}});
    const auto& numbers = host.engine.program().function_numbers;
    EXPECT_EQ(numbers.size(), 1);
    EXPECT_TRUE(numbers.contains("place"));
}

TEST(Loading, CarriageReturns) {
    EXPECT_EQ(outcome("REWRITE SAY {x} => PRINT {x}\r\nSAY 1\r\nPRINT `\r\n  a\r\n  b\r\n  `\r\nWHILE 0\r\nWEND\r\nx = "
                      "1 / 0\r\n"),
              "> 1\n> a\n> b\n! 9 division-by-zero\n");
    EXPECT_EQ(outcome("IF 1 THEN\r\nEND IF"), "! 1 if-then-alone\n");
    EXPECT_EQ(outcome("IF\r\n"), "! 1 syntax near=␍␊\n");
}

TEST(Loading, NestingHasALimit) {
    // Each text nests by a different route. Sums and calls are read from left to right, but still
    // build a deep tree. The last one has two functions of 600 loops each: neither passes the
    // limit alone, so the depth must carry on into a function's body. Blocks left open have to
    // report the depth before their missing ends.
    const std::string too_deep[] = {
        "x = " + repeated("-", 200'000) + "1",
        "x = " + repeated("NOT ", 200'000) + "1",
        "x = 1" + repeated(" + 1", 200'000),
        "x = 1" + repeated(" ^ 1", 200'000),
        "x = " + repeated("ASYNC ", 200'000) + "f()",
        "x = " + repeated("a => ", 200'000) + "1",
        "x = a" + repeated(".b", 200'000),
        "a" + repeated("(1)", 200'000) + " = 1",
        "x = " + repeated("[", 200'000),
        repeated("IF 1 THEN x = 1 ELSE ", 200'000) + "x = 2",
        "SELECT CASE 1\nCASE 1" + repeated(", 1", 200'000),
        repeated("IF 1\n", 2000),
        repeated("NAMESPACE a\n", 2000),
        "f = " + repeated("FUNCTION()\n" + repeated("DO\n", 600) + "f = ", 2) + "1\n" + repeated("END FUNCTION\n", 2),
    };
    for (const std::string& text : too_deep)
        EXPECT_TRUE(outcome(text).ends_with(" nested-too-deep limit=1000\n")) << text.substr(0, 40);

    // 999 additions and 998 signs stay just within the limit; the even number of signs leaves 1.
    const std::string deep_sum = "PRINT 1" + repeated(" + 1", 999) + "\nPRINT " + repeated("-", 998) + "1\n";
    // A thousand blocks around a nearly full expression still load, so blocks and expressions
    // don't add up against one limit.
    EXPECT_EQ(outcome(repeated("IF 1\n", 1000) + deep_sum + repeated("END IF\n", 1000)), "> 1000\n> 1\n");
    // The map holds itself, so the 500 steps lead back to a, where c is set.
    EXPECT_EQ(outcome("a = {}\na.b = a\na" + repeated(".b", 500) + ".c = 1\nPRINT a.c"), "> 1\n");
}

TEST(Loading, ImportsNestNoDeeper) {
    // The last file exists, so a missing file can't be what ends the chain.
    Files files{{"main.vorex", "IMPORT \"f0\""}, {"f1500.vorex", ""}};
    for (int file = 0; file < 1500; ++file)
        files["f" + std::to_string(file) + ".vorex"] = "IMPORT \"f" + std::to_string(file + 1) + "\"";
    EXPECT_EQ(outcome_of(files), "! f999.vorex:1 nested-too-deep limit=1000\n");
}

// Long lists, pipelines and ELSE IF chains pass the limit of 1000 in number but not in depth, so
// they must be read without nesting. The pipeline starts at 0 and adds 1 in each of its 5000
// steps.
TEST(Loading, WideIsNotDeep) {
    EXPECT_EQ(outcome("PRINT len([" + repeated("1, ", 70'000) + "])"), "> 70000\n");
    EXPECT_EQ(outcome("len(\"\")" + repeated(" ## _ + 1", 5000) + " ## PRINT _"), "> 5000\n");
    EXPECT_EQ(outcome("IF 0\n" + repeated("ELSE IF 0\n", 5000) + "ELSE\nPRINT 1\nEND IF"), "> 1\n");
}

}  // namespace
}  // namespace vorex::basic2
