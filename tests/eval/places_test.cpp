#include "running.h"

namespace vorex {
namespace {

const std::string things = R"(DIM grid(3, 4) AS INTEGER
lists = [[1, 2], 3]
o = {list: [1, 2], grid: grid, inner: {n: 1}, n: 5, pos: (1, 2)}
)";

TEST(Places, ElementsAreSharedByAllWhoHoldTheArray) {
    check(
        {
            {"grid(1, 2) = 7\nr = o.grid(1, 2)", "FLOAT 7"},
            {"grid(1)(2) = 7\nr = grid(1, 2)", "FLOAT 7"},
            {"row = grid(1)\nrow(2) = 7\nr = grid(1, 2)", "FLOAT 7"},
            {"lists(0)(1) = 7\no.list(0) = 8\nr = [lists, o.list]", "ARRAY [[[1, 7], 3], [8, 2]]"},
            {"copy = CLONE(lists)\ncopy(0)(0) = 7\nr = lists", "ARRAY [[1, 2], 3]"},
            {"DIM a(1, 1, 1, 1, 2) AS INTEGER\na(0, 0, 0, 0, 1) = 7\nr = a(0, 0, 0, 0, 1)", "FLOAT 7"},
            {"lists(1)(0) = 7\nr = lists", "ARRAY [[1, 2], 3]"},
        },
        things);
}

TEST(Places, AnElementThatIsNotThereIsNamed) {
    const std::string out = "1:1 Array index out of bounds: ";
    check(
        {
            {"grid(3, 0) = 7", out + "GRID(3, 0) - valid bounds are (0-2, 0-3)"},
            {"grid(1) = 7", out + "GRID(1) - valid bounds are (0-2, 0-3)"},
            {"lists(-1) = 7", out + "LISTS(-1) - valid bounds are (0-1)"},
            {"o.list(2) = 7", out + "LIST(2)"},
            {"lists(0)(2) = 7", out + "<nested array>(2)"},
            {"lists(2)(0) = 7", out + "LISTS(2) - valid bounds are (0-1)"},
            {"grid(3)(0) = 7", out + "<array>(3) - valid bounds are (0-2, 0-3)"},
            {"o.list(2).hp = 7", out + "O.LIST(2) - valid bounds are (0-1)"},
            {"grid(1).hp = 7", out + "GRID(1) - valid bounds are (0-2, 0-3)"},
            {"grid(1, 2).hp = 7",
             "1:1 DIM: Cannot set '.HP' on GRID(1, 2) - that element holds INTEGER, not an object"},
            {"o(\"n\").hp = 7", "1:1 DIM: Cannot set '.HP' on O(n) - that key holds FLOAT, not an object"},
        },
        things);
}

TEST(Places, AnObjectIsMadeWhereOneIsNeeded) {
    check({
        {"r(\"k\") = 1", "OBJECT {K: 1}"},
        {"r(1, 2) = 1", "1:1 DIM: Cannot index with (1, 2) - variable is not initialized as an array"},
        {"r.x = 3", "OBJECT {X: 3}"},
        {"r = 5\nr.x = 3", "OBJECT {X: 3}"},
        {"r = [1]\nr.x = 3", "OBJECT {X: 3}"},
        {"r = {}\nr(\"audio\").volume = 5", "OBJECT {AUDIO: {VOLUME: 5}}"},
        {"r.a.b.c = 1\nr(\"a\")(\"d\") = 2", "OBJECT {A: {B: {C: 1}, D: 2}}"},
        {"r = {n: 5}\nr.n.x = 1", "OBJECT {N: 5}"},
        {"SUB S()\nown.x = 1\nEND SUB\nCALL S()\nr = own", "INTEGER 0"},
    });
}

TEST(Places, ACoordinateKeepsItsOtherAxes) {
    check(
        {
            {"c = (1, 2)\nold = c\nc.x = 5\nc.z = 7\nr = [c, old]", "ARRAY [(5, 2, 7), (1, 2)]"},
            {"o.pos.y = 5\nr = o.pos", "COORDINATE (1, 5)"},
        },
        things);
}

TEST(Places, AFieldChangesByNumbersAndByItsOwnersFields) {
    check(
        {
            {"o.x = o.x + o.vx\no.x = o.x - 7\nr = o.x", "FLOAT -4"},
            {"i = 1\nb(i).x = b(i).x + b(i).vx\nb(1).x = b(1).x + b(0).vx\nr = b(1).x", "FLOAT 56"},
            {"n = 9 MOD 5\no.n = n\no.n = o.n - n\no.n = o.n + n\nr = o.n", "INTEGER 4"},
            {"o.fresh = o.fresh + 2\no.x = o.x - o.missing\nr = [o.fresh, o.x]", "ARRAY [2, 1]"},
            {"o.t = o.t + o.t\no.t = o.t + 1\nr = o.t", "STRING aa1"},
            {"p = (1, 2)\np.x = p.x + p.y\nr = p", "COORDINATE (3, 2)"},
            {"NAMESPACE o\nvx = 50\nEND NAMESPACE\no.x = o.x + o.vx\nr = o.x", "FLOAT 51"},
        },
        "o = {x: 1, vx: 2, t: \"a\"}\nb = [{x: 1, vx: 2}, {vx: 50, t: 0, x: 4}]\n");
}

TEST(Places, ATextThatGrowsLeavesItsCopiesAlone) {
    const std::string grow =
        "a$ = \"x\" + 1\nb$ = a$\na$ = a$ + \"y\"\na$ = a$ + a$\na$ = a$ + 2\nr = [a$, b$, LEN(a$)]\n";
    check({
        {grow, "ARRAY [x1yx1y2, x1, 7]"},
        {"r = 0\nSUB S()\n" + grow + "END SUB\nCALL S()", "ARRAY [x1yx1y2, x1, 7]"},
        {"FOR i = 1 TO 2\nr = \"a\"\nr = r + \"b\"\nNEXT", "STRING ab"},
    });
}

TEST(Places, SwapPushQueueAndErase) {
    check({
        {"a = [1]\nb = \"x\"\nSWAP a, b\nr = [a, b]", "ARRAY [x, [1]]"},
        {"PUSH r, 1\nQUEUE r, 2", "ARRAY [1, 2]"},
        {"DIM r(2) AS INTEGER\nPUSH r, 7", "ARRAY [0, 0, 7]"},
        {"a = [1, 2, 3]\nr = [POP(a), DEQUEUE(a), a]", "ARRAY [3, 1, [2]]"},
        {"DIM g(2, 2) AS INTEGER\nr = g(0)\nPUSH r, 1", "ARRAY [0, 0]"},
        {"DIM g(2, 2) AS INTEGER\nQUEUE g, 1",
         "2:1 QUEUE: 'G' is a 2-dimensional array; QUEUE only works on 1-dimensional arrays (lists)"},
        {"a = [1]\nb = \"x\"\nERASE a, b\nr = [a, b]", "ARRAY [0, 0]"},
    });
}

TEST(Places, ATextMayNameWhatIsRead) {
    const auto read = [](const std::string& path) { return "i = 1\nlow = -4\np$ = \"" + path + "\"\nr = &p$"; };
    check(
        {
            {read("i"), "FLOAT 1"},
            {read("o.inner.n"), "FLOAT 1"},
            {read("o.list( i )"), "FLOAT 2"},
            {read("o.list(low)"), "FLOAT 1"},
            {read("PI"), "FLOAT 3.141592653589793"},
            {read("o.list(9)"), "INTEGER 0"},
            {read("o.n.x"), "INTEGER 0"},
            {read("o.list(1"), "INTEGER 0"},
            {read("o..n"), "INTEGER 0"},
            {"FUNCTION F(own)\np$ = \"own\"\nRETURN &p$\nEND FUNCTION\nr = F(4)", "FLOAT 4"},
        },
        things);
}

TEST(Places, ATextMayNameWhatIsStoredInto) {
    check(
        {
            {"p$ = \"r\"\n&p$ = 4", "FLOAT 4"},
            {"p$ = \"grid(i, 2)\"\ni = 1\n&p$ = 4\nr = grid(1, 2)", "FLOAT 4"},
            {"p$ = \"o.inner\"\n&p$.m = 4\nr = o.inner", "OBJECT {N: 1, M: 4}"},
            {"p$ = \"o.list\"\n&p$(1) = 4\nr = o.list", "ARRAY [1, 4]"},
            {"p$ = \"a (b\"\n&p$ = 4\nr = &p$", "FLOAT 4"},
            {"FUNCTION F()\np$ = \"unheard\"\n&p$ = 4\nRETURN &p$\nEND FUNCTION\np$ = \"\"\nr = [F(), &p$]",
             "ARRAY [4, 0]"},
            {"SUB S(n)\np$ = \"n\"\n&p$ = 4\nEND SUB\nCALL S(r)", "FLOAT 4"},
            {"p$ = \"lists\"\n&p$(5) = 4", "2:1 Array index out of bounds: LISTS(5) - valid bounds are (0-1)"},
        },
        things);
}

}  // namespace
}  // namespace vorex
