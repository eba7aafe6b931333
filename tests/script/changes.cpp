/*
 * Checks how Changes finds, in a source text, the statements that change a field based on what
 * they read from it. A text is first looked through, and then the same object is asked by field
 * name and by position. Unlike mere adding, any new value that depends on the old one counts, even
 * if only a condition reads it.
 */
#include "vorexcore/script/changes.h"

#include <gtest/gtest.h>

namespace vorex::script {
namespace {

TEST(Changes, areFoundByTheirTexts) {
    struct Case {
        const char* code;
        const char* field;  // empty: nothing changes from what it reads there
        std::uint32_t last_line = 1;
    };
    // A field named by an expression is expected as "any", since it may be whichever field is
    // asked for. Plain writes, comparisons and changes of local variables expect nothing.
    const Case cases[] = {
        {"host.hits += 1", "hits"},
        {"vorex.host[\"hits\"] += 1", "hits"},
        {"HOST.Hits = host.hits + 1", "hits"},
        {"if host.ammo > 0: host.ammo = 0", "ammo"},
        {"players[slot].n++;", "n"},
        {"++players[slot].n;", "n"},
        {"players(slot)(\"n\") = players(slot)(\"n\") * 2", "n"},
        {"me.name ..= '!'", "name"},
        {"host.list(i) = host.list(i) + 1", "list"},
        {"host[\"team\" + n] += 1", "any"},
        {"host[name] = host[name] + 1", "any"},
        {"PUSH players(slot).bag, 5", "bag"},
        {"last = POP(host.list)", "list"},
        {"host.log = host.log.concat([\n  name,\n]);\nhost.over = true;", "log", 3},
        {"host.hits =\n  host.hits + 1\n", "hits", 2},
        {"host.hits = 1", ""},
        {"host.n = host.name", ""},
        {"menu[i] += host.hits", ""},
        {"hits += host.hits", ""},
        {"list[i] = list[i] + host.hits", ""},
        {"if host.hits == host.hits then", ""},
        {"if host.hits <= 5 then", ""},
        {"const f = (host) => host.hits", ""},
        {"x = host.hits -- the count", ""},
    };
    const std::string file = "main.js";
    for (const auto& [code, field, last_line] : cases) {
        Changes changes;
        changes.look_through(file, std::string("first line\n") + code);
        const std::string_view wanted = field;
        EXPECT_EQ(changes.any_of(wanted), !wanted.empty()) << code;
        EXPECT_FALSE(changes.any_of("quiet") && wanted != "any") << code;
        EXPECT_FALSE(changes.at({&file, 1})) << code;
        const Change* const found = changes.at({&file, 1 + last_line});
        EXPECT_EQ(!!found, !wanted.empty()) << code;
        EXPECT_FALSE(changes.at({&file, 2 + last_line})) << code;
    }
}

}  // namespace
}  // namespace vorex::script
