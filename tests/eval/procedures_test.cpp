#include "running.h"

namespace vorex {
namespace {

TEST(Procedures, AFunctionGivesWhatItReturnsOrAssignsToItsName) {
    check({
        {"r = Sq(7)\nFUNCTION Sq(v)\nSq = v * v\nEND FUNCTION", "FLOAT 49"},
        {"FUNCTION F\nF = 1\nRETURN 2\nEND FUNCTION\nr = F()", "FLOAT 2"},
        {"FUNCTION F()\nF = 1\nEXIT FUNCTION\nF = 2\nEND FUNCTION\nr = F()", "FLOAT 1"},
        {"FUNCTION F(a)\nIF a THEN F = a\nEND FUNCTION\nf = F(1)\nr = F(0)", "INTEGER 0"},
        {"FUNCTION F()\nCALL Fill(7)\nEND FUNCTION\nSUB Fill(a)\nf = a\nEND SUB\nf = 0\nr = F()", "FLOAT 7"},
        {"FUNCTION Five()\nRETURN 5\nEND FUNCTION\nr = Five", "FLOAT 5"},
        {"FUNCTION Half(a)\nRETURN a / 2\nEND FUNCTION\nr = half", "INTEGER 0"},
        {"FUNCTION F()\nEND FUNCTION\nr = F()", "INTEGER 0"},
        {"FUNCTION F()\nEND FUNCTION\nRETURN 5\nr = F()", "INTEGER 0"},
        {"FUNCTION F()\nWHILE 1\nFOR i = 1 TO 9\nIF i = 3 THEN RETURN i\nNEXT\nWEND\nEND FUNCTION\nr = F()", "FLOAT 3"},
        {"FUNCTION Fac(n)\nFac = 1\nIF n > 1 THEN Fac = n * Fac(n - 1)\nEND FUNCTION\nr = Fac(5)", "FLOAT 120"},
        {"FUNCTION Down(n)\nIF n THEN RETURN Down(n - 1) + 1\nEND FUNCTION\nr = Down(1000)", "FLOAT 1000"},
    });
}

TEST(Procedures, CallsThatCantBeMadeAreNamed) {
    check({
        {"CALL Nobody()", "1:1 FUNCTION: Undefined function or subroutine: 'NOBODY'"},
        {"CALL S(1, 2)\nSUB S(first)\nEND SUB",
         "1:1 Wrong number of arguments for 'S': expected 1, got 2\n  Expected signature: S(FIRST)"},
        {"r = 1\nFUNCTION F(a, BYREF b)\nEND FUNCTION",
         "2:1 FUNCTION: BYREF is not allowed in FUNCTION parameters (parameter 'B'). Use SUB if you need "
         "pass-by-reference."},
        {"IF 0 THEN\nSUB Inner()\nEND SUB\nEND IF\nCALL Inner()",
         "5:1 FUNCTION: Undefined function or subroutine: 'INNER'"},
    });
}

TEST(Procedures, ASubDefinedAgainRunsItsNewBody) {
    check({
        {"r = \"\"\nSUB S()\nr = r + 1\nEND SUB\nCALL S()\nSUB S()\nr = r + 2\nEND SUB\nCALL S()", "STRING 12"},
        {"r = \"\"\nSUB S()\nSUB S()\nr = r + 2\nEND SUB\nr = r + 1\nEND SUB\nFOR i = 1 TO 3\nCALL S()\nNEXT",
         "STRING 122"},
    });
}

TEST(Procedures, NewNamesAreLocalAndKnownOnesAreNot) {
    check({
        {"known = 1\nSUB S()\nknown = 2\nfresh = 3\nEND SUB\nCALL S()\nr = [known, fresh]", "ARRAY [2, 0]"},
        {"r = 1\nSUB S()\nDIM r AS STRING\nr = \"own\"\nEND SUB\nCALL S()", "FLOAT 1"},
        {"r = 1\nSUB Inner()\nr = mine\nEND SUB\nSUB Outer()\nmine = 5\nCALL Inner()\nEND SUB\nCALL Outer()",
         "INTEGER 0"},
        {"SUB S()\nFOR i = 1 TO 9\nNEXT\nEND SUB\nFOR i = 1 TO 3\nCALL S()\nr = r + i\nNEXT", "FLOAT 6"},
        {"FUNCTION Peek()\nRETURN i\nEND FUNCTION\nFOR i = 4 TO 4\nr = Peek()\nNEXT", "FLOAT 4"},
    });
}

TEST(Procedures, ASubsParametersStandForTheCallersVariables) {
    check(
        {
            {"r = 1\nCALL Inc(r)", "FLOAT 2"},
            {"r = 1\nCALL Inc(r + 0)\nCALL Keep(r)", "FLOAT 1"},
            {"r = [1]\nCALL Inc(r(0))", "ARRAY [1]"},
            {"CALL Twice(r)", "FLOAT 2"},
            {"FUNCTION F()\nCALL Twice(own)\nRETURN own\nEND FUNCTION\nr = [F(), own]", "ARRAY [2, 0]"},
            {"SUB S(a, b)\nSWAP a, b\nEND SUB\na = 1\nb = 2\nCALL S(b, a)\nr = [a, b]", "ARRAY [2, 1]"},
            {"SUB S(n)\nFOR n = 1 TO 3\nNEXT\nEND SUB\nCALL S(r)", "FLOAT 4"},
            {"SUB S(n)\nFOR EACH n IN [7]\nNEXT\nEND SUB\nCALL S(r)", "FLOAT 7"},
            {"SUB S(n)\nDIM n(2) AS INTEGER\nPUSH n, 1\nEND SUB\nCALL S(r)", "ARRAY [0, 0, 1]"},
            {"SUB S(n)\nr = r + 5\nEND SUB\nr = 1\nCALL S(r)", "FLOAT 6"},
            {"SUB S(n)\nn = 2\nEND SUB\nCONST ONE = 1\nCALL S(ONE)", "2:1 CONST: Cannot assign to constant 'ONE'"},
            {"SUB S(n)\nERASE n\nEND SUB\nCONST ONE = 1\nCALL S(ONE)\nr = ONE", "FLOAT 1"},
        },
        R"(SUB Inc(n)
  n = n + 1
END SUB
SUB Twice(BYREF m)
  CALL Inc(m)
  CALL Inc(m)
END SUB
SUB Keep(BYVAL n)
  n = 99
END SUB
)");
}

TEST(Procedures, WhatIsPassedByValueIsCopiedOneLevelDeep) {
    const std::string change = "a(0) = 5\na(1).n = 5\n", list = "r = [1, {n: 1}]\n";
    check({
        {list + "SUB S(a)\n" + change + "END SUB\nCALL S(r)", "ARRAY [5, {N: 5}]"},
        {list + "SUB S(BYVAL a)\n" + change + "END SUB\nCALL S(r)", "ARRAY [1, {N: 5}]"},
        {list + "FUNCTION F(a)\n" + change + "END FUNCTION\nCALL F(r)", "ARRAY [1, {N: 5}]"},
    });
}

TEST(Procedures, MethodsRunWithTheirObject) {
    check(
        {
            {"CALL v.Grow(2)\nr = [v.n, v.Twice()]", "ARRAY [2, 4]"},
            {"CALL all(1).Grow(3)\nr = [all(0).Twice(), all(1).Twice()]", "ARRAY [0, 6]"},
            {"army = {squads: [{leader: v}]}\nCALL army.squads(0).leader.Grow(4)\nr = v.n", "FLOAT 4"},
            {"SUB S()\nDIM own AS Vec\nCALL own.Grow(5)\nr = own.n\nEND SUB\nr = 0\nCALL S()", "FLOAT 5"},
            {"f$ = \"v.grow\"\nCALL &f$(6)\nr = v.n", "FLOAT 6"},
            {"CALL all(0).Shrink()", "1:1 CALL: type 'VEC' has no method 'SHRINK'"},
            {"CALL v.Shrink()", "1:1 FUNCTION: Undefined function or subroutine: 'V.SHRINK'"},
            {"a = [{}]\nCALL a(0).Grow(1)", "2:1 CALL: the receiver of a method call is not a typed object"},
            {"CALL all(2).Grow(1)", "1:1 Array index out of bounds: ALL(2) - valid bounds are (0-1)"},
        },
        R"(TYPE Vec
  n AS FLOAT
END TYPE
SUB Vec::Grow(by)
  SELF.n = SELF.n + by
END SUB
FUNCTION Vec::Twice()
  Twice = SELF.n * 2
END FUNCTION
DIM v AS Vec, all(2) AS Vec
)");
}

TEST(Procedures, ATextMayNameWhatIsCalled) {
    check({
        {"SUB Inc(n)\nn = n + 1\nEND SUB\nf$ = \"inc\"\nCALL &f$(r)", "FLOAT 1"},
        {"f$ = \"max\"\nr = &f$(1, 2)", "FLOAT 2"},
        {"list = [4, 5]\nf$ = \"list\"\nr = &f$(1)", "FLOAT 5"},
        {"f$ = \"nobody\"\nCALL &f$()", "2:1 FUNCTION: Undefined function or subroutine: 'NOBODY'"},
    });
}

TEST(Procedures, ANamespaceKeepsItsNamesToItself) {
    check(
        {
            {"r = [Player.health, health, Player.LIMIT, LIMIT, shared]", "ARRAY [100, 0, 120, 0, 2]"},
            {"Player.health = 75\nCALL Player.Hit(5)\nr = [Player.health, Player.Twice()]", "ARRAY [70, 140]"},
            {"health = 1\nCALL Player.Hit(5)\nr = [Player.health, health]", "ARRAY [95, 1]"},
            {"Player.bag(1) = 9\nr = Player.bag(0) + Player.bag(1)", "FLOAT 10"},
            {"Player.health.most = 3\nr = Player.health", "OBJECT {MOST: 3}"},
            {"Player.LIMIT = 1", "1:1 CONST: Cannot assign to constant 'PLAYER.LIMIT'"},
            {"CALL Hit(1)", "1:1 FUNCTION: Undefined function or subroutine: 'HIT'"},
            {"NAMESPACE Player\nLIMIT = 1\nEND NAMESPACE", "2:1 CONST: Cannot assign to constant 'PLAYER.LIMIT'"},
            {"SUB Inc(health)\nhealth = health + 1\nEND SUB\nNAMESPACE Player\nCALL Inc(health)\nEND NAMESPACE\n"
             "r = [Player.health, health]",
             "ARRAY [101, 0]"},
            {"NAMESPACE Player\np$ = \"health\"\n&p$ = &p$ + 1\np$ = \"fresh\"\n&p$ = 7\np$ = \"hit\"\nCALL &p$(2)\n"
             "END NAMESPACE\np$ = \"player.bag(1)\"\nr = [Player.health, Player.fresh, fresh, &p$]",
             "ARRAY [99, 7, 0, 2]"},
            {"TYPE T\nEND TYPE\nSUB T::Go()\nshared = 9\nEND SUB\nNAMESPACE Own\nDIM t AS T\nCALL t.Go()\nEND "
             "NAMESPACE\n"
             "r = shared",
             "FLOAT 9"},
        },
        R"(shared = 1
NAMESPACE Player
  CONST LIMIT = 120
  health = 100
  bag = [1, 2]
  shared = 2
  SUB Hit(by)
    health = Less(health, by)
  END SUB
  FUNCTION Less(health, by)
    RETURN health - by
  END FUNCTION
  FUNCTION Twice()
    Twice = health * 2
  END FUNCTION
END NAMESPACE
)");
}

TEST(Procedures, AGuardSaysWhereAndWhenACallRuns) {
    check(
        {
            {"CALL S() GUARD(single)\nCALL S() GUARD(HOST, CLIENT)\nCALL S() GUARD(HOST, SINGLE) FAILS", "FLOAT 2"},
            {"CALL S() GUARD(PLAYER, HOST) FAILS",
             "1:1 CALL: GUARD(PLAYER, HOST) failed for CALL S — this interpreter doesn't satisfy any listed context"},
            {"CALL S() GUARD(HOST, Host)", "1:1 CALL: GUARD(HOST) listed twice"},
            {"SUB A()\nCALL S()\nCALL A() GUARD(ONCE)\nEND SUB\nCALL A() GUARD(ONCE)\nCALL A() GUARD(ONCE)", "FLOAT 2"},
            {"SUB A()\nCALL &f$() GUARD(ONCE) FAILS\nEND SUB\nf$ = \"a\"\nCALL A() GUARD(ONCE)",
             "2:1 CALL: GUARD(ONCE) FAILS: 'A' invoked while a previous invocation is still in flight"},
            {"TYPE A\nEND TYPE\nTYPE B\nEND TYPE\nDIM a(1) AS A, b(1) AS B\nSUB A::Go()\nCALL b(0).Go() GUARD(ONCE)\n"
             "END SUB\nSUB B::Go()\nCALL S()\nCALL a(0).Go() GUARD(ONCE)\nEND SUB\nCALL a(0).Go() GUARD(ONCE)",
             "FLOAT 1"},
        },
        "r = 0\nSUB S()\nr = r + 1\nEND SUB\n");
}

TEST(Procedures, AnAsyncCallGivesAPromise) {
    check(
        {
            {"p = ASYNC Sum(1, 2)\nr = RESOLVE(p, ASYNC MAX(4, 5), p)", "ARRAY [3, 5, 3]"},
            {"FUNCTION Paced()\nCOOLDOWN 9999\nRETURN 1\nEND COOLDOWN\nRETURN 0\nEND FUNCTION\n"
             "r = RESOLVE(ASYNC Paced()) + RESOLVE(ASYNC Paced()) + RESOLVE(ASYNC Paced())",
             "FLOAT 1"},
            {"FUNCTION Late()\nWHILE go = 0\nDELAY 1\nWEND\nRETURN go\nEND FUNCTION\np = ASYNC Late()\ngo = 4\n"
             "r = RESOLVE(p)",
             "FLOAT 4"},
            {"FUNCTION Never()\nDELAY 100000000\nEND FUNCTION\np = ASYNC Never()\nDELAY 1\nSTOP THREAD\nr = 1",
             "FLOAT 1"},
            {"r = RESOLVE(ASYNC Sum(1, 1 \\ 1)) + RESOLVE(ASYNC SQR(-1))",
             "0:0 SQR: cannot take the square root of a negative number (-1)"},
            {"p = ASYNC Nobody()", "1:1 FUNCTION: Undefined function or subroutine: 'NOBODY'"},
            {"p = ASYNC Sum(1)",
             "1:1 Wrong number of arguments for 'SUM': expected 2, got 1\n  Expected signature: SUM(A, B)"},
        },
        "FUNCTION Sum(a, b)\nSum = a + b\nEND FUNCTION\n");
}

}  // namespace
}  // namespace vorex
