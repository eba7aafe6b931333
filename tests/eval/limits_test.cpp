// Whatever a program does ends in a result or a report, never in the end of the server.
#include "running.h"
#include "vorexcore/value/array.h"
#include "vorexcore/value/object.h"

namespace vorex {
namespace {

using testing::AnyOf;
using testing::HasSubstr;

std::string times(std::size_t count, std::string_view text) {
    std::string all;
    while (count--) all += text;
    return all;
}

std::string nested(std::size_t depth, std::string_view open, std::string_view inside, std::string_view close) {
    return times(depth, open) + std::string(inside) + times(depth, close);
}

TEST(Limits, NestingEndsInAReport) {
    const struct {
        std::string_view start, open, inside, close;
    } forms[] = {
        {"r = ", "(", "1", ")"},
        {"r = ", "[", "1", "]"},
        {"r = ", "{a:", "1", "}"},
        {"r = ", "ABS(", "1", ")"},
        {"r = ", "(1,", "1", ")"},
        {"r = ", "-", "1", ""},
        {"r = ", "NOT ", "1", ""},
        {"r = ", "1^", "1", ""},
        {"", "IF 1 THEN\n", "r = 1\n", "END IF\n"},
        {"", "FOR i = 1 TO 1\n", "r = 1\n", "NEXT\n"},
        {"", "SELECT CASE 1\nCASE 1\n", "r = 1\n", "END SELECT\n"},
        {"", "SUB S()\n", "r = 1\n", "END SUB\n"},
        {"", "NAMESPACE N\n", "r = 1\n", "END NAMESPACE\n"},
    };
    for (const auto& [start, open, inside, close] : forms) {
        // Doubling finds a depth close to the greatest that the grammar takes, which must still be built and run.
        std::size_t depth = 30;
        for (; Played(std::string(start) + nested(depth, open, inside, close)).fault().empty(); depth *= 2)
            ASSERT_LT(depth, 100'000) << open;
        EXPECT_GT(depth, 30) << open;
        EXPECT_THAT(Played(std::string(start) + nested(100'000, open, inside, close)).fault(),
                    HasSubstr("call limit reached"))
            << open;
    }
}

TEST(Limits, AChainOfOperatorsMayBeOfAnyLength) {
    check({
        {"r = 0" + times(20'000, " + 2 - 1"), "FLOAT 20000"},
        {"r = 1" + times(100, " * 6 / 3 MOD 7"), "INTEGER 2"},
        {"r = 0" + times(100, " OR 0") + " OR 1 OR Never()", "INTEGER 1"},
        {"r = 1" + times(100, " AND 1") + " AND 0 AND Never()", "INTEGER 0"},
        {"r = " + nested(100, "(", "0", times(200, "+1") + ")"), "FLOAT 20000"},
    });
}

TEST(Limits, ATreeThatGrowsTooHighIsRefused) {
    const std::string too_deep = ":1 This expression is nested too deeply";
    check({
        {"r = " + nested(100, "1+(", "0", ")" + times(30, "+1")), "1" + too_deep},
        {"r = a" + times(20'000, ".b"), "1" + too_deep},
        {"a" + times(20'000, "(0)") + " = 1", "1" + too_deep},
        {"CALL a" + times(20'000, ".b") + "()", "1" + too_deep},
        {"p$ = \"a\" + \".b\" * 1500\n&p$ = 1", "2" + too_deep},
        {"p$ = \"a\" + \".b\" * 1000000\n&p$ = 1\nr = &p$", "FLOAT 1"},
    });
}

TEST(Limits, EndlessRecursionEndsInAReport) {
    const std::string highest = nested(30, "1+(", "x", ")" + times(30, "+1"));
    const std::string programs[] = {
        "SUB S()\nYIELD\nCALL S()\nEND SUB\nCALL S()",
        "FUNCTION F(n)\nYIELD\nRETURN 1 + F(n + 1)\nEND FUNCTION\nr = F(0)",
        "SUB S(n)\nYIELD\nn = 1\nCALL S(n + 0)\nEND SUB\nCALL S(r)",
        "SUB S()\nYIELD\nSET STATE \"s\"\nEND SUB\nCALL S()",
        "SUB S()\nYIELD\nf$ = \"s\"\nCALL &f$()\nEND SUB\nCALL S()",
        "TYPE T\nEND TYPE\nSUB T::Go()\nYIELD\nCALL SELF.Go()\nEND SUB\nDIM t AS T\nCALL t.Go()",
        "SUB S()\nYIELD\nl = [1, 2]\nBEGIN SORT l AS a, b\nCALL S()\nEND SORT\nEND SUB\nCALL S()",
        "SUB S()\nCALL S()\nEND SUB\nCALL EVENT S() AS \"e\"\nEVENT \"e\"\nDELAY 100000000",
        "SUB S()\nCALL S()\nEND SUB\nCALL TIMER S() AFTER 0 SECONDS AS \"t\"\nDELAY 100000000",
        "FUNCTION F()\nRETURN RESOLVE(ASYNC F())\nEND FUNCTION\nr = F()",
        // The last call that is let in still has room for the highest tree inside the deepest blocks.
        "SUB S()\nYIELD\n" + nested(200, "FOR i = 1 TO 1\n", "x = " + highest + "\nCALL S()\n", "NEXT\n") +
            "END SUB\nCALL S()",
    };
    for (const std::string& text : programs)
        EXPECT_THAT(Played(text).fault(), AnyOf(HasSubstr("Too many calls"), HasSubstr("without yielding")))
            << text.substr(0, 200);
}

TEST(Limits, PromisesThatWaitForEachOtherAreKeptWithFewThreads) {
    check(
        {{"FUNCTION Leaves(n)\nIF n = 0 THEN RETURN 1\nboth = RESOLVE(ASYNC Leaves(n - 1), ASYNC Leaves(n - 1))\n"
          "RETURN both(0) + both(1)\nEND FUNCTION\nr = Leaves(10)",
          "FLOAT 1024"}});
}

TEST(Limits, SizesAreRefusedBeforeMemoryIsTaken) {
    std::string doubling = "TYPE T0\na(1000) AS INTEGER\nEND TYPE\n", chained = doubling;
    for (int i = 1; i <= 1000; ++i) {
        const std::string type = "TYPE T" + std::to_string(i), inner = " AS T" + std::to_string(i - 1) + "\n";
        doubling += type + "\na" + inner + "b" + inner + "END TYPE\n";
        chained += type + "\na" + inner + "END TYPE\n";
    }
    const Example cases[] = {
        {"DIM a(100000, 100000) AS INTEGER", "DIM: array 'A' can't have (100000, 100000) elements"},
        {"DIM a(4294967296, 4294967296) AS INTEGER", "can't have"},
        {"DIM a(0 TO 2 ^ 63) AS INTEGER", "can't have"},
        {"DIM a(1" + times(1000, ", 1") + ") AS INTEGER", "can't have"},
        {"a = [1]\nREDIM a(10 ^ 12) AS INTEGER", "can't have"},
        {"TYPE T\na(10 ^ 12) AS INTEGER\nEND TYPE", "TYPE: array 'A' can't have"},
        {"TYPE T\na(100000) AS INTEGER\nEND TYPE\nDIM t(100000) AS T", "DIM: there is no room for 100000 of 'T'"},
        {"DIM a(60000000) AS OBJECT", "no room"},
        {doubling + "DIM t AS T60", "no room"},
        {chained + "t = {} AS T1000", "AS: there is no room"},
        {"FOR i = 1 TO 40\nl = [l, l]\nNEXT\nr = l AS INTEGER", "AS: An array holds at most"},
        {"r = \"ab\" * 10 ^ 12", "too large"},
        {"r = \"ab\" * 2 ^ 24\nDO\nr = r + r\nLOOP", "too large"},
        {"m = MUTATION((1, 2))\nDO\nm = m + m\nLOOP", "too large"},
    };
    for (const auto& [text, fault] : cases) EXPECT_THAT(Played(text).fault(), HasSubstr(fault)) << text.substr(0, 200);
}

TEST(Limits, AQueryFromAPlayerTakesNeitherStackNorMemory) {
    const Example cases[] = {
        {R"(r = JMES({}, "a" + ".a" * 100000))", "the query is too long"},
        {R"(r = JMES({}, "[" * 100000))", "the query is too long"},
        {R"(r = JMES("x" * 100000, "@" + "|[@,@]" * 50))", "the result would be too large"},
    };
    for (const auto& [text, fault] : cases) EXPECT_THAT(Played(text).fault(), testing::EndsWith(fault)) << text;
    check({{R"(r = LEN(DESERIALIZE$("[" * 100000)))", "INTEGER 100000"}});
}

TEST(Limits, WhatHoldsItselfCantBeGivenAType) {
    const std::string node = "TYPE Node\nlink AS Node\nEND TYPE\n";
    Played object(node + "o = {}\no.link = o\nr = o AS Node"), list("l = [0]\nl(0) = l\nr = l AS INTEGER");
    EXPECT_EQ(object.fault(), "6:1 AS: An object that holds itself can't be given a type");
    EXPECT_EQ(list.fault(), "3:1 AS: the array's nesting is not rectangular");
    // A circle is never freed.
    object.value("O").as<Object>().set("LINK", 0);
    list.value("L").as<Array>().set(0, 0);
}

}  // namespace
}  // namespace vorex
