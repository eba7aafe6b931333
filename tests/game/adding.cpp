// What a statement leaves in a shared field if another program writes there while it works out the new value: sums are
// added to what the other has written, and whatever else was set stands as it was worked out. Classic BASIC has its own
// forms in tests/host/multiplayer.cpp.
#include <ostream>
#include <vector>

#include "running_server.h"

namespace vorex {
namespace {

struct Form {
    std::string statement, leaves;
};

/// In player 1's record, n is 5, s is "ab" and l is [1]. `late(x)` gives x once that player's own program has made this
/// 15, "abX" and [1, 2]. For each form, the game has `one`, with its number in place of # and its statement in that of
/// @.
struct Language {
    std::string name, main_file, before, one, after;
    std::vector<Form> forms;
};
void PrintTo(const Language& language, std::ostream* out) { *out << language.name; }

std::string with(std::string text, std::string_view mark, const std::string& value) {
    for (std::size_t at = 0; (at = text.find(mark, at)) != text.npos; at += value.size())
        text.replace(at, mark.size(), value);
    return text;
}

const Language languages[] = {
    {"VorexBasic2",
     "main.vorex",
     R"(
round = 0
name = "n"
FUNCTION Late(given)
  round = round + 1
  players(1).go = round
  WHILE players(1).done <> round
  WEND
  RETURN given
END FUNCTION
)",
     R"(
FUNCTION Form#()
  players(1).n = 5
  players(1).s = "ab"
  players(1).l = [1]
  @
  EVENT "Say" !! args(["" + players(1).n + " " + players(1).s + " " + SERIALIZE(players(1).l)]) target("client") slot(1)
END FUNCTION
CALL EVENT Form#, "#"
)",
     R"(
WHILE TRUE
  IF me.ishost <> 1 AND me.go <> me.done
    me.n = 15
    me.s = "abX"
    me.l = [1, 2]
    me.done = me.go
  END IF
  DELAY 1
WEND)",
     {
         {"players(1).n = players(1).n + Late(1)", "16"},
         {"Players(1).N = players(1).n - 2 - Late(1)", "12"},
         {"players(1).n = (players(1).n + Late(1))", "16"},
         {"players(1).s = players(1).s + Late(\"c\")", "abXc"},
         {"players(1).l = players(1).l + [Late(7)]", "[1,2,7]"},
         {"PUSH players(1).l, Late(7)", "[1,2,7]"},
         {"players(1)(\"n\") = players(1)(\"n\") + Late(1)", "16"},
         {"players(1)(name) = players(1)(name) - 2 - Late(1)", "12"},
         {"PUSH players(1)(\"l\"), Late(7)", "[1,2,7]"},
         {"players(1).n = Late(60)", "60"},
         {"players(1).s = Late(\"news\")", "news"},
         {"players(1).n = (players(1).n + Late(1)) MOD 3", "0"},
         {"players(1).n = players(1).n * Late(2)", "10"},
         {"players(1).n = players(1).n + Late(1) = 6", "1"},
         {"players(1).s = (players(1).s + Late(\"c\"))(1 TO 2)", "bc"},
         {"players(1).l = players(1).l - 1 + [Late(7)]", "[7]"},
         {"players(1)(\"n\") = Late(60)", "60"},
         {"IF round < 0 THEN players(1).n = players(1).n + 1 ELSE players(1).n = Late(60)", "60"},
     }},
    {"Python",
     "main.py",
     R"(
import vorex
it, me, now, name = None, vorex.me, 0, "n"
def late(given):
    global now
    now += 1
    it["go"] = now
    while it["done"] != now: pass
    return given
)",
     R"(
def form():
    global it
    it = vorex.players[1]
    it["n"], it["s"], it["l"] = 5, "ab", [1]
    @
    vorex.event("Say", args=[f"{it['n']} {it['s']} {vorex.serialize(it['l'])}"], target="client", slot=1)
vorex.call_event(form, "#")
)",
     R"(
while True:
    if not me["ishost"] and me["go"] != me["done"]:
        me["n"], me["s"], me["l"] = 15, "abX", [1, 2]
        me["done"] = me["go"]
    vorex.delay(1))",
     {
         {"it['n'] += late(1)", "16"},
         {"it['n'] -= late(1)", "14"},
         {"it[name] += late(1)", "16"},
         {"имя = name; it[имя] += late(1)", "16"},
         {"it['n'] = it['n'] + late(1)  # what the fields yield", "16"},
         {"it['n'] = it.get('n', 0) + late(1)", "16"},
         {"it['n'] = (it['n'] or 0) + late(1)", "16"},
         {"it['n'] = (it['n'] - 2 +\n        late(1))  # it's", "14"},
         {"if now >= 0: it['n'] += late(1)", "16"},
         {"it['s'] += late('é')", "abXé"},
         {"it['l'] += [late(7)]", "[1,2,7]"},
         {"it['l'] = [*it['l'], late(7)]", "[1,2,7]"},
         {"it['l'] = (it['l'] or []) + [late(7)]", "[1,2,7]"},
         {"it['l'] = it.get('l', []) + [late(7)]", "[1,2,7]"},
         {"it['n'] = late(60)", "60"},
         {"it['s'] = late('news')", "news"},
         {"it['n'] *= late(2)", "10"},
         {"it['n'] = it.get('n', 0) * late(2) + 1", "11"},
         {"it['n'] = it.get('n', 100) + late(1)", "6"},
         {"it['n'] = (it['n'] or 100) + late(1)", "6"},
         {"it['n'] = (it['n'] + late(1)) % 3", "0"},
         {"it['n'] = it['n'] + late(1) if now < 0 else late(60)", "60"},
         {"it['n'] = it['n'] + late(1) == 6", "1"},
         {"it['s'] = (it['s'] + late('c'))[-2:]", "bc"},
         {"it['l'] = [*it['l'], late(7)][-1:]", "[7]"},
         {"it['n'], it['s'] = it['n'] + late(1), 'x'", "6"},
         {"if now < 0: it['n'] += 1\n    else: it['n'] = late(60)", "60"},
     }},
    {"Luau",
     "main.luau",
     R"lua(
local it, me, now, name = nil, vorex.me, 0, "n"
local function late(given)
  now += 1
  it.go = now
  while it.done ~= now do end
  return given
end
)lua",
     R"lua(
vorex.call_event(function()
  it = vorex.players[1]
  it.n, it.s, it.l = 5, "ab", { 1 }
  @
  vorex.event("Say", { args = { `{it.n} {it.s} {vorex.serialize(it.l)}` }, target = "client", slot = 1 })
end, "#")
)lua",
     R"lua(
while true do
  if me.ishost ~= 1 and me.go ~= me.done then
    me.n, me.s, me.l = 15, "abX", { 1, 2 }
    me.done = me.go
  end
  vorex.delay(1)
end)lua",
     {
         {"it.n += late(1)", "16"},
         {"it.n -= late(1)", "14"},
         {"it[name] += late(1)", "16"},
         {"it.n = it.n + late(1)", "16"},
         {"it.n = (it.n + late(1))", "16"},
         {"it.n = (it.n or 0) + late(1)", "16"},
         {"it.n = (it.n or 100) + late(1)", "6"},
         {"it.n = it.n + if now == 0 then 7 else late(1)", "16"},
         {"it.n = it.n - 2 +\n  late(1) -- it's", "14"},
         {"if now >= 0 then it.n += late(1) end", "16"},
         {"if now >= 0 then it.n = it.n + late(1) else it.n = 0 end", "16"},
         {"it.s ..= late('é')", "abXé"},
         {"it.s = it.s .. late('c') .. 1", "abXc1"},
         {"it.n = late(60)", "60"},
         {"it.s = late('news')", "news"},
         {"it.n *= late(2)", "10"},
         {"it.n = (it.n + late(1)) % 3", "0"},
         {"it.n = it.n + late(1) == 6 and 60 or 0", "60"},
         {"it.n = math.max(it.n + late(1), 0)", "6"},
         {"it.s = (it.s .. late('c')):sub(-2)", "bc"},
         {"it.n, it.s = it.n + late(1), 'x'", "6"},
         {"if now < 0 then it.n += 1 else it.n = late(60) end", "60"},
     }},
    {"JavaScript",
     "main.js",
     "function library() {" + std::string(100'000, ' ') + R"js(}
const { me } = vorex, name = "n", addOne = () => it.n += late(1);
let it, now = 0;
function late(given) {
  it.go = ++now;
  while (it.done !== now);
  return given;
}
)js",
     R"js(
vorex.call_event(() => {
  it = vorex.players[1];
  it.n = 5; it.s = "ab"; it.l = [1];
  @
  vorex.event("Say", { args: [`${it.n} ${it.s} ${vorex.serialize(it.l)}`], target: "client", slot: 1 });
}, "#");
)js",
     R"js(
while (true) {
  if (!me.ishost && me.go !== me.done) {
    me.n = 15; me.s = "abX"; me.l = [1, 2];
    me.done = me.go;
  }
  vorex.delay(1);
})js",
     {
         {"it.n += late(1);", "16"},
         {"it.n -= late(1)", "14"},
         {"it[name] += late(1);", "16"},
         {"const имя = name; it[имя] += late(1);", "16"},
         {"it.n = it.n + late(1);", "16"},
         {"it.n = (it.n || 0) + late(1);", "16"},
         {"addOne();", "16"},
         {"let margin = 4, half = margin / 2, rest = {\n  }; it.n += late(1);", "16"},
         {"it.n = (it.n - 2 +\n    late(1)); // it's", "14"},
         {"if (now >= 0) it.n += late(1); else it.n = 0;", "16"},
         {"const é = 'é'; it.s += late(é);", "abXé"},
         {"switch (name) { case 'n': it.n += late(1); }", "16"},
         {"({ add: () => it.n += late(1), }).add();", "16"},
         {"[() => it.n += late(1)][0]();", "16"},
         {"/[/}'\"]/.test('{'); `${it.n += late(1)}`;", "16"},
         {"(/[!-#]/ && it).n += late(1);", "16"},
         {"new class { #more = 1; constructor() { it.n = it.n + late(this.#more); } };", "16"},
         {"new class extends Array { constructor() { super(it.n += late(1)); } };", "16"},
         {"new class extends Array { constructor() { super(3), this.id = it.n += late(1); } };", "16"},
         {"new class { state = {\n  id: it.n += late(1),\n  more: 3 }; };", "16"},
         {"// one less :(\n  it.n -= late(1);", "14"},
         {"it.l = [...it.l, late(7)];", "[1,2,7]"},
         {"it.l = it.l.concat([late(7)]);", "[1,2,7]"},
         {"it.n = late(60);", "60"},
         {"it.s = late('news');", "news"},
         {"it.n *= late(2);", "10"},
         {"it.n = (it.n + late(1)) % 3;", "0"},
         {"it.n = it.n + late(1) === 6 ? 60 : 0;", "60"},
         {"it.n = (it.n && 7) + late(1);", "8"},
         {"it.n = (it.n || 100) + late(1);", "6"},
         {"it.n = Math.max(it.n + late(1), 0);", "6"},
         {"it.s = (it.s + late('c')).slice(-2);", "bc"},
         {"it.l = it.l.concat(late(7)).slice(-1);", "[7]"},
         {"if (now < 0) it.n += 1; else it.n = late(60);", "60"},
         {"const a = 1; if (now < 0) it.n += a; else it.n = late(60);", "60"},
         {"now < 0 ? it.n += 1 : it.n = late(60);", "60"},
     }},
};

class Adding : public testing::TestWithParam<Language> {};
INSTANTIATE_TEST_SUITE_P(InEachLanguage, Adding, testing::ValuesIn(languages), testing::PrintToStringParamName());

TEST_P(Adding, keepsWhatOthersHaveWrittenMeanwhileAndSettingReplacesIt) {
    const auto& [name, main_file, before, one, after, forms] = GetParam();
    std::string text = before;
    for (std::size_t i = 0; i < forms.size(); ++i)
        text += with(with(one, "#", "f" + std::to_string(i)), "@", forms[i].statement);
    const std::string data = R"({"playerData": {"n": "integer", "s": "string", "l": "string", "go": "integer",
                                                "done": "integer"}})";
    RunningServer server(Files{{main_file, text + after}, {"vorexnet.json", data}});
    Player ann(server, "Ann");
    for (std::size_t i = 0; i < forms.size(); ++i) {
        ann.signal_host("f" + std::to_string(i));
        const auto& [statement, leaves] = forms[i];
        EXPECT_THAT(' ' + ann.hear() + ' ', testing::HasSubstr(' ' + leaves + ' ')) << statement;
    }
}

}  // namespace
}  // namespace vorex
