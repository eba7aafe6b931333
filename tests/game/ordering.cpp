// Events are handled in the order in which they came, in each language, while the program computes beside its handlers.
#include <fmt/format.h>

#include <ostream>

#include "running_server.h"
#include "tests/support/program.h"

namespace vorex {
namespace {

/// "note" adds a number to a text, "clear" empties that, and "ask" tells it. The main program never rests.
struct Version {
    std::string language, main_file, text;
};
void PrintTo(const Version& version, std::ostream* out) { *out << version.language; }

// Each number is followed by a space, so 1 and 2 give "1 2 " in each language. "ready" is saved
// once the three handlers are registered and just before the loop that never waits, so the
// handlers have to get their turn while that runs.
const Version versions[] = {
    {"VorexBasic", "main.bas", R"(
all$ = ""
SUB Note(n)
  all$ = all$ + STR$(n) + " "
END SUB
SUB Clear()
  all$ = ""
END SUB
SUB Ask()
  EVENT CLIENT 1 "Say" (all$)
END SUB
CALL EVENT Note() AS "note"
CALL EVENT Clear() AS "clear"
CALL EVENT Ask() AS "ask"
SAVETEXT "ready", ""
DO
LOOP)"},
    {"VorexBasic2", "main.vorex", R"(
all = ""
FUNCTION Note(n)
  all = all + n + " "
END FUNCTION
FUNCTION Clear()
  all = ""
END FUNCTION
FUNCTION Ask()
  EVENT "Say" !! args([all]) target("client") slot(1)
END FUNCTION
CALL EVENT Note, "note"
CALL EVENT Clear, "clear"
CALL EVENT Ask, "ask"
SAVETEXT "ready", ""
WHILE TRUE
WEND)"},
    {"Python", "main.py", R"(
import vorex
all = []
def ask(): vorex.event("Say", args=["".join(f"{n} " for n in all)], target="client", slot=1)
vorex.call_event(lambda n: all.append(n), "note")
vorex.call_event(lambda: all.clear(), "clear")
vorex.call_event(ask, "ask")
with open("ready", "w"): pass
while True: pass)"},
    {"Luau", "main.luau", R"lua(
local all = {}
vorex.call_event(function(n) table.insert(all, `{n} `) end, "note")
vorex.call_event(function() all = {} end, "clear")
vorex.call_event(function() vorex.event("Say", { args = { table.concat(all) }, target = "client", slot = 1 }) end, "ask")
vorex.save_text("ready", "")
while true do end)lua"},
    {"JavaScript", "main.js", R"js(
let all = [];
vorex.call_event((n) => { all.push(`${n} `); }, "note");
vorex.call_event(() => { all = []; }, "clear");
vorex.call_event(() => { vorex.event("Say", { args: [all.join("")], target: "client", slot: 1 }); }, "ask");
vorex.save_text("ready", "");
while (true);)js"},
};

class Ordering : public testing::TestWithParam<Version> {};
INSTANTIATE_TEST_SUITE_P(InEachLanguage, Ordering, testing::ValuesIn(versions), testing::PrintToStringParamName());

TEST_P(Ordering, isThatOfTheEvents) {
    RunningServer server(Files{{GetParam().main_file, GetParam().text}});
    // Signals sent from here on find their handlers registered. The file is empty, so only its
    // presence counts.
    ASSERT_TRUE(eventually([&] { return server.saved("ready").has_value(); }));
    Player ann(server, "Ann");
    // Short and long bursts follow each other in the same game, so numbers left over from one
    // would show in the next.
    for (const int burst : {2, 30, 2, 2, 30, 2, 2, 2, 30, 2}) {
        std::string expected;
        // Is an event like the others: handled after a note of its own burst, it would wipe out
        // that number.
        ann.signal_host("clear");
        for (std::int64_t n = 1; n <= burst; ++n) {
            ann.signal_host("note", {{n}});
            expected += fmt::format("{} ", n);
        }
        // Follows the notes without a wait, so if it were handled too early, the answer would lack
        // the last numbers.
        ann.signal_host("ask");
        // Waiting for the answer ends the burst, so its events are done with before the next
        // "clear".
        EXPECT_EQ(ann.hear(), expected);
    }
}

}  // namespace
}  // namespace vorex
