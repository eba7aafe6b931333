/*
 * Checks that adds_to_field can tell, from source text alone, whether the statement at a position
 * adds to a given field. Each case is set between two other lines, and its text is handed over
 * through a lookup by file name. The question is then asked for every line in and around the
 * statement, and once more for a field that the code doesn't name. The cases mix the syntax of
 * several languages, since the function isn't told which one it reads.
 */
#include "vorexcore/script/adding.h"

#include <gtest/gtest.h>

namespace vorex::script {
namespace {

TEST(AddsToField, isToldByTheTextOfTheLine) {
    struct Case {
        const char* code;
        bool adds = true;
        std::uint32_t lines = 1;  // of the statement, which begins in line 2
    };
    // Subtracting and joining texts count as adding, too. What limits or replaces the sum
    // afterwards, such as a modulo, a slice or a condition, makes it no longer an addition, and
    // the field has to come first on the right.
    const Case cases[] = {
        {"host.hits += 1"},
        {"vorex.host[\"hits\"] += 1"},
        {"HOST.Hits = host.hits + 1"},
        {"players[slot].hits++;"},
        {"++players[slot].hits;"},
        {"players(slot)(\"hits\") = players(slot)(\"hits\") - one(2)"},
        {"me.hits ..= '!'"},
        {"me.hits = me.hits .. '!'"},
        {"host[name] += 1"},
        {"PUSH players(slot).hits, 5"},
        {"host.hits = [...host.hits, 5]"},
        {"host[\"hits\"] = [*host[\"hits\"], 5]"},
        {"const a=1;let b=2;if(a)host.hits+=a;else host.hits=0"},
        {"host.hits = host.hits.concat([\n  name,\n]);", true, 3},
        {"host.hits =\n  host.hits + 1\n", true, 2},
        {"host.hits = (host.hits + 1)"},
        {"host.hits = host.hits + (2) * 3  # one or more"},
        {"host.hits = host.hits + ' or ' + name"},
        {"run(() => { host.hits = host.hits + 1 }).then(a ? b : c)"},
        {"if a then host.hits = host.hits + 1 else b = c < 2 or d end"},
        {"host.hits = (host.hits + 1) % 3", false},
        {"host.hits = (host.hits + 1) MOD 3", false},
        {"host.hits = host.hits + 1 if host.hits < 2 else 0", false},
        {"host.hits = host.hits - 1 || 3", false},
        {"host.hits = [...host.hits, 5].slice(-9)", false},
        {"host.hits = host.hits.concat(5).slice(-9)", false},
        {"host.hits = 1", false},
        {"host.hits = 1 + host.hits", false},
        {"host.hits = host.hits * 2", false},
        {"host.hits = max(host.hits, 5)", false},
        {"host.hits = players[1].hits + 1", false},
        {"last = POP(host.hits)", false},
        {"host.n += host.hits", false},
        {"hits += 1", false},
        {"if host.hits == host.hits then", false},
    };
    const std::string file = "main.js";
    for (const auto& [code, adds, lines] : cases) {
        const std::string text = std::string("first line\n") + code + "\nlast line\n";
        const FindText find = [&](const std::string& name) { return name == file ? &text : nullptr; };
        // Goes from the line before the statement to the one after it: with three lines it asks
        // for 1 to 5 and expects yes for 2, 3 and 4.
        for (std::uint32_t line = 1; line <= lines + 2; ++line) {
            const bool is_inside = line > 1 && line <= lines + 1;
            EXPECT_EQ(adds_to_field(find, {&file, line}, "hits"), adds && is_inside) << code << ", line " << line;
        }
        // A name worked out at run time could be any field, so only those cases may say yes here.
        EXPECT_FALSE(adds_to_field(find, {&file, 2}, "quiet") && text.find("[name]") == text.npos) << code;
    }
}

}  // namespace
}  // namespace vorex::script
