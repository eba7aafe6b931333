#include "running.h"

namespace vorex {
namespace {

/// The same with nothing but an expression for a text.
void check_values(std::initializer_list<Example> examples, const std::string& before = {}) {
    for (const auto& [expression, outcome] : examples) check({{"r = " + expression, outcome}}, before);
}

TEST(Expressions, Literals) {
    check_values({
        {"2", "FLOAT 2"},
        {".5", "FLOAT 0.5"},
        {"TRUE + true + FALSE", "FLOAT 2"},
        {"&HfF + &o17", "FLOAT 270"},
        {"&H7FFFFFFFFFFFFFFF", "FLOAT 9223372036854776000"},
        {"&H8000000000000000", "1:1 `&H8000000000000000` is too large a number"},
        {R"("say ""hi"" """"")", R"(STRING say "hi" "")"},
        {"(1)", "FLOAT 1"},
        {R"((1, "2.5", 3))", "COORDINATE (1, 2.5, 3)"},
        {"(0, 1)-(2, 3)", "RANGE (0,1)-(2,3)"},
        {"[1,\n[2, 3],\n\"x\"\n]", "ARRAY [1, [2, 3], x]"},
        {R"({a: 1, "b c": 2, "A": 3})", "OBJECT {A: 3, B C: 2}"},
        {"never_set", "INTEGER 0"},
        {"1 ' and a comment that no line end follows", "FLOAT 1"},
    });
    EXPECT_THAT(Played("r = (0, 1)-(2, 3, 4)").fault(), testing::StartsWith("1:1 "));
    EXPECT_EQ(Played("r = MUTATION((1, 2), 3) + MUTATION((4, 5)) = MUTATION((1, 2), (3, 0), (4, 5))")["R"],
              "INTEGER 1");
}

TEST(Expressions, OperatorsBindInTheirOrder) {
    check_values({
        {"10 - 4 - 3", "FLOAT 3"},
        {"2 + 3 * 4", "FLOAT 14"},
        {"2 * 3 mod 4", "INTEGER 2"},
        {"-2 ^ 2", "FLOAT -4"},
        {"2 ^ -1", "FLOAT 0.5"},
        {"2 ^ 3 ^ 2", "FLOAT 512"},
        {"- - 1", "FLOAT 1"},
        {"NOT 1 = 2", "INTEGER 1"},
        {"NOT NOT 5", "INTEGER 1"},
        {"1 OR 0 AND 0", "INTEGER 1"},
        {"1 + 1 >= 2 AND 1 <> 2", "INTEGER 1"},
    });
}

TEST(Expressions, Arithmetic) {
    check_values(
        {
            {"7 / 2", "FLOAT 3.5"},
            {"7 / 0.5", "FLOAT 14"},
            {"-7 \\ 2", "INTEGER -3"},
            {"-7 MOD 2", "INTEGER -1"},
            {"7 MOD -2", "INTEGER 1"},
            {"7 MOD 2.5", "INTEGER 1"},
            {"INT(3) * INT(4) - INT(1)", "INTEGER 11"},
            {"INT(3) + 1", "FLOAT 4"},
            {"INT(6) / INT(3)", "FLOAT 2"},
            {"least - INT(1)", "INTEGER 9223372036854775807"},
            {"least + least", "INTEGER 0"},
            {"least * INT(3)", "INTEGER -9223372036854775808"},
            {"-least", "INTEGER -9223372036854775808"},
            {"least \\ -1", "INTEGER -9223372036854775808"},
            {"least MOD -1", "INTEGER 0"},
            {"least + INT(1) > least", "INTEGER 1"},
            {R"("ab"*3+" "+7/2+" "+((1,2)+(10,20,30)))", "STRING ababab 3.5 (11, 22, 30)"},
            {R"("7" - 2)", "FLOAT 5"},
            {"-(1, 2) * 3 / 2", "COORDINATE (-1.5, -3)"},
        },
        "least = SHL(1, 63)\n");
}

TEST(Expressions, WhatHasNoResultIsReported) {
    check_values({
        {"1 / 0", "1:1 Division by zero"},
        {"1 \\ 0.5", "1:1 Division by zero"},
        {"1 MOD -0.9", "1:1 Division by zero"},
        {"INT(1) MOD INT(0)", "1:1 Division by zero"},
        {R"(1 / "x")", "1:1 Division by zero"},
        {"2 ^ 1024", "1:1 the `^` operator gave a result that is infinite"},
        {"(-8) ^ (1 / 3)", "1:1 the `^` operator gave a result that is not a number (NaN)"},
        {"-(2 ^ 1023) - 2 ^ 1023", "1:1 the `-` operator gave a result that is negative infinity"},
        {"(1, 2) * 2 ^ 1023", "1:1 the `*` operator gave a result that is infinite"},
        {"LOG(0)", "1:1 LOG: LOG gave a result that is negative infinity"},
    });
    Played run("r = 1 + 1 / 0\nr = 7");
    EXPECT_EQ(run["R"], "INTEGER 0") << "nothing is stored, and no other statement begun";
    EXPECT_EQ(run.error().hint, "Try checking first: `IF divisor <> 0 THEN result = value / divisor`");
    for (const char* use : {"r = rows(1, 0)", "rows(1, 0) = 5", "o = {rows: rows}\no.rows(1, 0) = 5"})
        EXPECT_THAT(Played(std::string("rows = [[1, 2], [3, 4]]\n") + use).error().hint.value_or(""),
                    testing::HasSubstr("`rows(1)(0)`"))
            << use;
}

TEST(Expressions, WhatSomebodyTypesIsFinite) {
    check_values({
        {R"(VAL(STRING$(400, "9")) > 10 ^ 308)", "INTEGER 1"},
        {R"(VAL("-" + STRING$(400, "٤") + ".5") < -(10 ^ 308))", "INTEGER 1"},
        {R"(VAL("1e999"))", "1:1 VAL: \"1e999\" is not a number"},
        {R"(ABS("nan") + CLAMP("NaN", 0, 5))", "FLOAT 0"},
        {R"("-Infinity" - 1 < ("1e999", 1).x / 2)", "INTEGER 1"},
    });
}

TEST(Expressions, ComparisonsAndLogic) {
    check_values({
        {"2 AND 3", "INTEGER 1"},
        {"0 AND Never()", "INTEGER 0"},
        {"1 OR Never()", "INTEGER 1"},
        {R"([NOT "", NOT "0", NOT [], NOT {}, NOT 0.0])", "ARRAY [1, 0, 1, 1, 1]"},
        {R"(["a" < "b", "10" < "9", "a" = "A", "2" = 2, INT(2) <= 2])", "ARRAY [1, 1, 0, 1, 1]"},
        {"[1, {a: 2}] = [1, {a: 2}]", "INTEGER 1"},
    });
    check_values(
        {
            {R"([word = "run", word <> "run", word = "Run", word <> "ru"])", "ARRAY [1, 0, 0, 1]"},
            {R"([five = "5", five <> "5", five = "five", nothing = "0"])", "ARRAY [1, 0, 0, 1]"},
            {R"([words(0) = "run", words(five - 4) = "5", words(1) <> "run"])", "ARRAY [1, 1, 1]"},
            {R"(words(five) = "run")", "1:1 Array index out of bounds: WORDS(5) - valid bounds are (0-1)"},
        },
        "word = \"run\"\nfive = 5\nwords = [word, 5]\n");
}

TEST(Expressions, OperandsAreReadFromLeftToRight) {
    check(
        {
            {"FOR n = 1 TO 1\nr = [n + Bump(), Bump() + n]\nNEXT", "ARRAY [11, 31]"},
            {"n = 1\nr = [n + Bump(), Bump() + n]", "ARRAY [11, 31]"},
            {"t$ = \"a\"\nt$ = t$ + Spoil()\nr = t$", "STRING ab"},
        },
        R"(FUNCTION Bump()
  n = n + 10
  RETURN 10
END FUNCTION
FUNCTION Spoil()
  t$ = t$ + "spoilt"
  RETURN "b"
END FUNCTION
)");
}

TEST(Expressions, MembersAndIndices) {
    check_values(
        {
            {"[c.x, c.Y, c.w]", "ARRAY [1, 2, 0]"},
            {"c.q", "1:1 COORDINATE: Coordinate has no property '.Q' - valid properties are .X, .Y, .Z, .W"},
            {R"([o.Name, o("name"), o.missing, o(1, 2), o.list(1), list.size])", "ARRAY [Ann, Ann, 0, 0, 6, 0]"},
            {"[[1, 2], [3, 4]](1)(0)", "FLOAT 3"},
            {"list(1.9)", "FLOAT 20"},
            {"grid(1)", "ARRAY [0, 0, 7, 0]"},
            {"grid(1)(2) + (grid)(1, 2)", "FLOAT 14"},
            {"nobody.hp", "1:1 DIM: Cannot access '.HP' - variable is not initialized as an object or array"},
            {"o.name.first", "1:1 DIM: Cannot access '.FIRST' - expected an object but got STRING"},
            {"o.missing(1, \"a\")", "1:1 DIM: Cannot index with (1, a) - variable is not initialized as an array"},
            {"o.name(1)", "1:1 DIM: Cannot index with (1) - expected an array but got STRING"},
            {"list(-1)", "1:1 Array index out of bounds: LIST(-1) - valid bounds are (0-1)"},
            {"list(2).hp", "1:1 Array index out of bounds: LIST(2) - valid bounds are (0-1)"},
            {"list(0, 0)", "1:1 Array index out of bounds: LIST(0, 0) - valid bounds are (0-1)"},
            {"grid(0, 4)", "1:1 Array index out of bounds: GRID(0, 4) - valid bounds are (0-2, 0-3)"},
            {"o.list(2)", "1:1 Array index out of bounds: O.LIST(2) - valid bounds are (0-1)"},
            {"[1](1)", "1:1 Array index out of bounds: <array>(1) - valid bounds are (0-0)"},
            {"grid(5)", "1:1 ARRAY: Partial index (5) out of bounds for array 'GRID' with shape (3, 4)"},
            {"o.grid(5)", "1:1 ARRAY: Partial index (5) out of bounds for array shape (3, 4)"},
            {"c(0)", "1:1 FUNCTION: Undefined function or subroutine: 'C'"},
        },
        R"(c = (1, 2)
list = [10, 20]
DIM grid(3, 4) AS INTEGER
grid(1, 2) = 7
o = {name: "Ann", list: [5, 6], grid: grid}
)");
}

TEST(Expressions, ElementsOfOneArrayAreReadTogether) {
    check_values(
        {
            {"[a(0) - a(1), a(n) + a(n + 1) * 2, a(n + 1) > a(n), a(0) + a(1) - a(n - 1)]", "ARRAY [-10, 50, 0, 20]"},
            {"[g(0, 1) + g(n, 1) + g(n, n + 1), g(n, 1) - g(n - 1, 1)]", "ARRAY [7, 7]"},
            {"g(0, 0) + g(0, 1)", "INTEGER 0"},
            {"g(0, 0) + g(1, 1)", "FLOAT 7"},
            {"[t(0) + t(1), t(0) < t(1), t(1) + t(2)]", "ARRAY [ab, 1, b3]"},
            {"a(0) + a(3)", "1:1 Array index out of bounds: A(3) - valid bounds are (0-2)"},
            {"a(0) / a(0) + a(0) / (a(0) - a(0))", "1:1 Division by zero"},
            {"Next(5) - Next(5)", "FLOAT -1"},
        },
        R"(FUNCTION Next(step)
  calls = calls + 1
  RETURN calls + step
END FUNCTION
n = 1 : calls = 0 : next = [1, 2, 3]
a = [10, 20, 15 + 0]
t = ["a", "b", 3]
DIM g(2, 3) AS INTEGER
g(1, 1) = 7
)");
}

TEST(Expressions, APlaceThatIsComparedTwiceIsReadOnce) {
    check_values(
        {
            {"[n < 0 OR n > 4, n > 0 AND n < 5, n = 4 OR n = 6, n <> 5 AND n <= 9]", "ARRAY [1, 0, 0, 0]"},
            {R"([t = "a" OR t = "run", t > "a" AND t < "s", t = 5 OR t = "r"])", "ARRAY [1, 1, 0]"},
            {R"([five = "5" AND five = 5, list(1) = 2 OR list(1) = "x", o.hp >= 3 AND o.hp <= 3])", "ARRAY [1, 1, 1]"},
            {"[units(0).hp < 1 OR units(0).hp > 8, nothing = 0 OR nothing = 1]", "ARRAY [1, 1]"},
            {"Count(0) = 1 OR Count(0) = 2", "INTEGER 1"},
            {"deck(DEQUEUE(order)) > 7 OR deck(DEQUEUE(order)) = 5", "INTEGER 1"},
            {"cards(Count(-1)).rank > 7 OR cards(Count(-1)).rank = 5", "INTEGER 1"},
            {"list(2) = 1 OR list(2) = 2", "1:1 Array index out of bounds: LIST(2) - valid bounds are (0-1)"},
        },
        R"(FUNCTION Count(from)
  calls = calls + 1
  RETURN from + calls
END FUNCTION
calls = 0 : n = 5 : five = "5" : t = "run"
list = [1, "x"] : o = {hp: 3} : units = [{hp: 9}]
deck = [3, 5] : order = [0, 1] : cards = [{rank: 3}, {rank: 5}]
)");
}

TEST(Expressions, BuiltinsGiveWayToWhatTheProgramNames) {
    check({
        {"r = ABS(1, Never())",
         "1:1 Wrong number of arguments for 'ABS': expected 1, got 2\n  Expected signature: ABS(N)"},
        {"len = [7, 8]\nr = LEN(1)", "FLOAT 8"},
        {"len = \"text\"\nr = LEN(len)", "INTEGER 4"},
        {"r = ABS(-1)\nFUNCTION Abs(n)\nRETURN \"mine\"\nEND FUNCTION", "STRING mine"},
        {"RANDOMIZE 7\na = [RND, RND(), CHOOSE([1, 2, 3])]\nRANDOMIZE 7\nr = a = [RND(), RND, CHOOSE([1, 2, 3])]",
         "INTEGER 1"},
        {"pi = 3\nr = PI", "FLOAT 3.141592653589793"},
    });
}

TEST(Expressions, WhatIsSerializedComesBackAsItWas) {
    check({
        {R"(g = [[1, 2, 3], [4, 5, 6]] AS INTEGER(3, 2)
o = {Name: "a""b" + CHR$(1), "odd""key": g, inner: {list: [1.5, "x"]}}
back = DESERIALIZE$(SERIALIZE$(o))
r = [back.name = o.name, back("odd""key")(2, 0), back.inner.list(0)])",
         "ARRAY [1, 3, 1.5]"},
        {"o = DESERIALIZE$(\"{\"\"hp\"\": 1}\")\no.hp = o.hp + 1\nr = SERIALIZE$(o)", R"(STRING {"hp":2})"},
    });
}

TEST(Json, KeepsIndicesAndCoordinates) {
    const std::string unit =
        "TYPE Unit\n pos AS COORD\n way(2) AS COORD\nEND TYPE\nDIM u AS Unit\n"
        "u.pos = (3, 4.5) : u.way(1) = (6, 7, 8)\n";
    check({
        {R"(a = DESERIALIZE$("[[1,2],[3,4]]") : r = a(0, 1))", "INTEGER 2"},
        {"DIM a(2, 3, 2) AS INTEGER : a(1, 0, 1) = 7 : b = DESERIALIZE$(SERIALIZE$(a)) : r = b(1, 0, 1)", "INTEGER 7"},
        {R"(r = JMES(DESERIALIZE$("[[1,2,3],[4,5,6]]"), "[1][0]"))", "INTEGER 4"},
        {R"(r = "" + (10^15 + 0.5) + " " + (-(2^52) + 0.5) + " " + 10^21)",
         "STRING 1000000000000000.5 -4503599627370495.5 1000000000000000000000"},
        {unit + "v = DESERIALIZE$(SERIALIZE$(u)) AS Unit\nr = [v.pos.y, v.way(1).z]", "ARRAY [4.5, 8]"},
        {unit + "u.way(1) = (6, 7)\nv = DESERIALIZE$(SERIALIZE$(u)) AS Unit\nr = v.way", "ARRAY [(0, 0), (6, 7)]"},
        {unit + "v = {pos: [1, \"x\"]} AS Unit\nr = v.pos", "ARRAY [1, x]"},
    });
}

TEST(Texts, ThatGrowInPlaceChangeNoOtherHolder) {
    const std::string add = "SUB Add(BYREF t)\n t = t + \"b\" + 1\nEND SUB\n";
    check({
        {R"(s = "a" + 1 : t = s : s = s + "b" + s + 2 : s = s + "c" + "," : r = [s, t])", "ARRAY [a1ba12c,, a1]"},
        {R"(s = 1 : s = s + 2 + "x" + 3 : r = s)", "STRING 3x3"},
        {R"(o = {s: "a" + 1} : p = CLONE(o) : o.s = o.s + "b" : o.s = o.s + "c" : r = [o.s, p.s])", "ARRAY [a1bc, a1]"},
        {R"(a = ["x" + 1, "y" + 2] : a(0) = a(1) + "!" : a(1) = a(1) + "?" : r = a)", "ARRAY [y2!, y2?]"},
        {R"(o = {s: "a" + 1} : p = {s: "b"} : p.s = o.s + "c" : o("s") = o("s") + "d" : r = [o.s, p.s])",
         "ARRAY [a1d, a1c]"},
        {add + "s = \"a\" + 0\nCALL Add(s)\nkept = s\nCALL Add(s)\nr = [s, kept]", "ARRAY [a0b1b1, a0b1]"},
        {"FUNCTION F()\n s = \"new\"\n RETURN \"!\"\nEND FUNCTION\ns = \"a\" + 0\ns = s + F() + s\nr = s",
         "STRING a0!new"},
        {"FUNCTION F()\n n = n + 1\n RETURN 0\nEND FUNCTION\nn = 0 : a = [{s: \"a\" + 0}]\n"
         "a(F()).s = a(F()).s + \"b\"\nr = [n, a(0).s]",
         "ARRAY [2, a0b]"},
        {"FOR i = 1 TO 3 : s = \"a\" : t = s : s = s + i : NEXT : r = [s, t]", "ARRAY [a3, a]"},
        {"s = \"old\"\nSUB Set()\n s = \"a\"\n t = \"b\"\nEND SUB\nCALL Set()\nr = [s, t]", "ARRAY [a, 0]"},
        {"CONST s = \"a\"\ns = \"b\"", "2:1 CONST: Cannot assign to constant 'S'"},
        {"CONST s = \"a\" + 0\ns = s + \"b\" + \"c\"", "2:1 CONST: Cannot assign to constant 'S'"},
    });
}

TEST(Lists, AreTheSameAfterTheirFrontWasTaken) {
    const std::string queue = "FOR i = 1 TO 9 : QUEUE q, i : NEXT\nx = DEQUEUE(q) + DEQUEUE(q)\n";
    check(
        {{"PUSH q, 10 : q(0) = 0 : r = [q, POP(q)]", "ARRAY [[0, 4, 5, 6, 7, 8, 9], 10]"},
         {"REDIM q(3) AS INTEGER : REDIM q(40) AS INTEGER : r = [q(0), q(2), q(3), UBOUND(q)]", "ARRAY [3, 5, 0, 39]"},
         {"FOR i = 1 TO 100 : QUEUE q, DEQUEUE(q) : NEXT : r = q", "ARRAY [5, 6, 7, 8, 9, 3, 4]"},
         {"FOR i = 1 TO 6 : x = DEQUEUE(q) : NEXT : r = CHOOSE(q)", "FLOAT 9"}},
        queue);
}

TEST(Objects, OfManyFieldsAreFoundInAnyCase) {
    check({{R"(t = "{""Key"": 1, ""key"": 2"
FOR i = 1 TO 20 : t = t + ", ""k" + i + """: " + i : NEXT
o = DESERIALIZE$(t + "}")
o("k7") = 70 : o.fresh = 5
r = [o.key, o.k7, o("FRESH"), o.missing, INT(o)])",
            "ARRAY [1, 70, 5, 0, 23]"}});
}

}  // namespace
}  // namespace vorex
