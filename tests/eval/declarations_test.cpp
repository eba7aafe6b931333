#include "running.h"

namespace vorex {
namespace {

const std::string enemy = R"(TYPE Weapon
  power AS INTEGER
END TYPE
TYPE Enemy
  name AS STRING
  hp AS INTEGER
  weapon AS Weapon
  marks(2) AS BOOL
END TYPE
)";

TEST(Declarations, DimGivesEachTypeItsFirstValue) {
    check({
        {"DIM r AS LONG", "INTEGER 0"},
        {"r = 5\nDIM r AS single", "FLOAT 0"},
        {"DIM r AS STRING", "STRING "},
        {"DIM r AS COORD", "COORDINATE (0, 0)"},
        {"DIM r AS OBJECT", "OBJECT {}"},
        {"DIM m AS MUTATION\nr = NOT m", "INTEGER 1"},
        {"DIM a(10) AS INTEGER, b(0 TO 9) AS STRING, c(-3) AS BOOL\nr = [UBOUND(a), UBOUND(b), UBOUND(c)]",
         "ARRAY [9, 9, -1]"},
        {"FOR r = 1 TO 2\nNEXT\nDIM r(1) AS INTEGER", "ARRAY [0]"},
        {"DIM a(1 TO 5) AS INTEGER",
         "1:1 DIM: array 'A' uses a lower bound of 1 — Vorex BASIC arrays are zero-based, so the lower bound must be "
         "0"},
        {"DIM e AS Ghost",
         "1:1 DIM: 'GHOST' is not a known type — 'GHOST' is not a built-in type and no `TYPE GHOST ... END TYPE` is "
         "declared above this DIM"},
    });
}

TEST(Declarations, RedimKeepsWhatStillFits) {
    check({
        {"a = [1, 2]\nr = a\nREDIM a(4) AS INTEGER", "ARRAY [1, 2, 0, 0]"},
        {"g = [[1, 2], [3, 4]] AS INTEGER\nREDIM g(3, 1) AS INTEGER\nr = [g(0, 0), g(1, 0), g(2, 0)]",
         "ARRAY [1, 2, 0]"},
        {"r = 5\nREDIM r(2) AS STRING", "ARRAY [, ]"},
        {"r = [1]\nREDIM r AS FLOAT", "FLOAT 0"},
        {"DIM g(2, 2) AS INTEGER\nrow = g(0)\nREDIM row(3) AS INTEGER\nrow(0) = 1\nr = g(0, 0)", "INTEGER 0"},
        {"DIM a(10) AS INTEGER\nREDIM a(4, 4) AS INTEGER",
         "2:1 REDIM: cannot resize array 'A': REDIM PRESERVE cannot change the number of dimensions (1 → 2); only the "
         "size of each dimension may change"},
    });
}

TEST(Declarations, ConstantsAndEnums) {
    const std::string refused = " CONST: Cannot assign to constant 'K'";
    check({
        {"CONST K = 3 * 2\nr = k", "FLOAT 6"},
        {"FOR i = 1 TO 2\nCONST K = i\nNEXT\nr = K", "FLOAT 2"},
        {"BEGIN ENUM Kinds\nA\nB = 10.5\nC\nEND ENUM\nr = [A, B, C]", "ARRAY [0, 10, 11]"},
        {"CONST K = 1\nK = 2", "2:1" + refused},
        {"CONST K = \"a\"\nK = K + \"b\"", "2:1" + refused},
        {"CONST K = 1\nDIM K AS STRING", "2:1" + refused},
        {"CONST K = 1\nSWAP K, x", "2:1" + refused},
        {"CONST K = 1\nK.x = 1", "2:1" + refused},
        {"CONST K = 1\np$ = \"k\"\n&p$ = 2", "3:1" + refused},
        {"BEGIN ENUM\nK\nEND ENUM\nSUB S()\nK = 2\nEND SUB\nCALL S()", "5:1" + refused},
        {"k = 1\nCONST K = Never()", "2:1 CONST: Cannot make 'K' a constant — it is already a variable"},
        {"b = 1\nBEGIN ENUM\nA\nB\nEND ENUM", "2:1 CONST: Cannot make 'B' a constant — it is already a variable"},
    });
}

TEST(Declarations, AConstantOfASubEndsWithItsCall) {
    check(
        {
            {"CALL S()\nCALL S()\nK = 7\nr = r + K", "FLOAT 11"},
            {"SUB Other()\nK = 7\nr = r + K\nEND SUB\nSUB Both()\nCONST K = 1\nCALL Other()\nEND SUB\nCALL Both()",
             "FLOAT 7"},
            {"SUB Bad()\nCONST K = 1\nK = 2\nEND SUB\nCALL Bad()", "3:1 CONST: Cannot assign to constant 'K'"},
            {"SUB Set(n)\nn = 2\nEND SUB\nSUB Bad()\nCONST K = 1\nCALL Set(K)\nEND SUB\nCALL Bad()",
             "2:1 CONST: Cannot assign to constant 'K'"},
            {"CONST K = 9\nCALL S()\nr = [r, K]", "ARRAY [2, 9]"},
            {"CONST K = 9\nCALL S()\nK = 1", "3:1 CONST: Cannot assign to constant 'K'"},
        },
        "r = 0\nSUB S()\nCONST K = 2\nr = r + K\nEND SUB\n");
}

TEST(Declarations, EachValueOfATypeHasFieldsOfItsOwn) {
    check(
        {
            {"DIM e AS Enemy\nr = [e.name, e.hp, e.weapon.power, e.marks]", "ARRAY [, 0, 0, [0, 0]]"},
            {"DIM e(2) AS Enemy\ne(0).weapon.power = 1\ne(0).marks(1) = 1\nr = [e(1).weapon.power, e(1).marks]",
             "ARRAY [0, [0, 0]]"},
            {"DIM e(1) AS Enemy\nREDIM e(3) AS Enemy\ne(1).hp = 5\nr = e(2).hp", "INTEGER 0"},
            {"TYPE Node\nv AS STRING\nlink AS Node\nEND TYPE\nDIM n AS Node\nr = NOT n.link", "INTEGER 1"},
            {"n = 2\nTYPE T\na(n) AS INTEGER\nEND TYPE\nn = 5\nDIM t AS T\nr = t.a", "ARRAY [0, 0]"},
            {"TYPE Weapon\nspeed AS STRING\nEND TYPE\nDIM e AS Enemy\nr = e.weapon.speed", "STRING "},
            {"TYPE T\ng AS Ghost\nEND TYPE\nDIM t AS T",
             "4:1 TYPE: field 'G' is declared AS 'GHOST', which is not a known type — 'GHOST' is not a built-in type "
             "and no `TYPE GHOST ... END TYPE` was declared before this instance was created"},
        },
        enemy);
}

TEST(Declarations, AsGivesAnArrayItsShapeAndElementType) {
    check({
        {"g = [[1, 1, 1], [0, 0, 7]] AS INTEGER(3, 2)\nr = [g(2, 1), g(0, 1), UBOUND(g)]", "ARRAY [7, 0, 2]"},
        {"r = [\"5\", 2.7] AS INTEGER", "ARRAY [5, 2]"},
        {"r = [3, \"\"] AS BOOLEAN", "ARRAY [1, 0]"},
        {"a = [3] AS STRING\nr = a(0)", "STRING 3"},
        {"r = [[1, 1, 1], [0, 0, 1]] AS integer(2, 3)", "1:1 AS: the data is (3, 2) but AS INTEGER asked for (2, 3)"},
        {"r = [1] AS INTEGER(-1)", "1:1 AS: dimension -1 is negative"},
        {"r = [[1, 2], [3]] AS INTEGER", "1:1 AS: a list at depth 2 has 1 elements where the first had 2"},
        {"r = [[1], 2] AS INTEGER", "1:1 AS: a list at depth 1 mixes lists and single values"},
        {"r = [[[1]], [2]] AS INTEGER", "1:1 AS: a list at depth 2 ends early"},
        {"r = [[1, 2], [[3, 4], [5, 6]]] AS INTEGER", "1:1 AS: the array's nesting is not rectangular"},
        {"r = 5 AS INTEGER", "1:1 AS: AS INTEGER gives an array its element type, and this is FLOAT"},
        {"r = 5 AS INTEGER(1)", "1:1 AS: AS INTEGER(...) builds an array, and this is FLOAT"},
    });
    EXPECT_EQ(Played("r = 1\nr = 5 AS INTEGER")["R"], "FLOAT 1");
}

TEST(Declarations, AsMakesAnObjectOneOfAType) {
    check(
        {
            {"e = {name: 1, HP: \"7\", extra: 2, marks: [5, 0, 5]} AS Enemy\nr = [e.name + 1, e.hp + 1, e.extra, "
             "e.marks]",
             "ARRAY [11, 8, 2, [1, 0, 1]]"},
            {"FUNCTION Weapon::Shown()\nRETURN SELF.power\nEND FUNCTION\n"
             "all = DESERIALIZE$(\"[{\"\"weapon\"\": {\"\"power\"\": 2.5}}]\") AS Enemy\nr = all(0).weapon.Shown()",
             "INTEGER 2"},
            {"r = 5 AS Enemy", "1:1 AS: only an object can be given a type, and this is FLOAT"},
            {"r = [{}, 1] AS Enemy", "1:1 AS: AS ENEMY needs an object for every element, but one is FLOAT"},
            {"r = {weapon: 1} AS Enemy",
             "1:1 AS: field 'WEAPON' is declared AS WEAPON, so it needs an object, but was given FLOAT"},
            {"r = {} AS Ghost",
             "1:1 AS: 'GHOST' is not a known type — no `TYPE GHOST ... END TYPE` was declared before this assignment"},
        },
        enemy);
}

}  // namespace
}  // namespace vorex
