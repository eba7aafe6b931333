// The examples of docs/basic.md, docs/basic2-games.md and docs/scripting.md do what these say of them.
#include <map>
#include <sstream>

#include "running_server.h"
#include "tests/support/folders.h"
#include "tests/support/program.h"
#include "tests/support/scratch.h"

namespace vorex {
namespace {

using namespace testing;

struct Example {
    std::string kind, text;
};

std::vector<Example> examples(const std::string& name = "basic.md") {
    std::istringstream page(file_content(source_folder() + "/docs/" + name));
    std::vector<Example> all;
    bool inside = false;
    for (std::string line; std::getline(page, line);) {
        const bool fence = line.starts_with("```");
        if (fence && !inside) all.push_back({line.substr(3)});
        if (!fence && inside) all.back().text += line + '\n';
        inside ^= fence;
    }
    return all;
}

/// Without the commands for the screen and the speakers.
std::string printed(const std::string& output) {
    std::istringstream lines(output);
    std::string text;
    for (std::string line; std::getline(lines, line);)
        if (!line.starts_with(R"({"cmd":)") && !line.starts_with("What the game saves ")) text += line + '\n';
    return text;
}

TEST(BasicGuide, printsWhatItShows) {
    const auto all = examples();
    ASSERT_THAT(all, Contains(Field(&Example::kind, "basic")));
    for (std::size_t i = 0; i < all.size(); ++i) {
        if (all[i].kind != "basic") continue;
        const auto game = make_folder_with({{"main.bas", all[i].text}});
        Process alone("play-alone", {game.path()});
        EXPECT_EQ(alone.status(), 0);
        EXPECT_EQ(printed(alone.output()), all.at(i + 1).text);
    }
}

const SignalValueProto one{std::int64_t(1)};

/// Somebody comes and goes, and a player sends the host and their own program what no handler expects.
void trouble(const RunningServer& server, Player& player, std::initializer_list<const char*> events) {
    const SignalValueProto odd[] = {
        {std::string("1")},       {std::string("count")}, {std::int64_t(-1)}, {std::int64_t(99)}, {0.5},
        {SignalArrayProto{{one}}}};
    Player(server, "Bob");
    for (const char* event : events)
        for (const SignalValueProto& value : odd) {
            player.signal_host(event, {value});
            player.signal_own(event, {value});
        }
}

TEST(BasicGuide, hasGamesThatOutliveWhateverPlayersDo) {
    const auto all = examples();
    ASSERT_THAT(all, Contains(Field(&Example::kind, "basic server")));
    for (const auto& [kind, text] : all) {
        if (kind != "basic server") continue;
        SCOPED_TRACE(text);
        RunningServer server(text + R"(
SUB Answer()
  EVENT CLIENT ME.SLOT "Say" ("here")
END SUB
IF NOT ME.ISHOST THEN
  CALL EVENT Answer() AS "ask"
  EVENT CLIENT ME.SLOT "Say" ("done")
END IF)" + stay);
        Player ann(server, "Ann");
        EXPECT_EQ(ann.hear(), "done");
        trouble(server, ann, {"chat", "arrivals", "tell"});
        ann.signal_own("ask");
        EXPECT_EQ(ann.hear(), "here");
        EXPECT_THAT(server.log(), Not(HasSubstr(" error at ")));
    }
}

/// The example on the page that says this, with a change and some lines behind it.
std::string example_with(const std::string& words, const std::string& from, const std::string& to,
                         const std::string& more) {
    for (auto [kind, text] : examples()) {
        if (text.find(words) == text.npos) continue;
        if (const auto at = text.find(from); at != text.npos) text.replace(at, from.size(), to);
        return text + more + "\nIF NOT ME.ISHOST THEN EVENT CLIENT ME.SLOT \"Say\" (\"ready\")" + stay;
    }
    ADD_FAILURE() << words;
    return {};
}

TEST(BasicGuide, losesNoLineOfAChat) {
    RunningServer server(example_with("SUB Tell()", "HOST.newest = ", "HOST.newest = HOST.newest + ", ""));
    Player ann(server, "Ann"), bob(server, "Bob");
    for (Player* player : {&ann, &bob}) EXPECT_EQ(player->hear(), "ready");
    for (const char* line : {"a", "b", "c", "d"}) ann.signal_own("chat", {{std::string(line)}});
    ann.await("Ann: aAnn: bAnn: cAnn: d");
    bob.signal_own("chat", {{std::string("e")}});
    ann.await("dBob: e");
}

TEST(BasicGuide, keepsWhatAPlayerEarnsInTwoWindows) {
    RunningServer server(example_with("SUB Earn(", "", "", R"(
SUB Win(points)
  CALL Earn(points)
  EVENT CLIENT ME.SLOT "Say" ("" + ME.score)
END SUB
CALL EVENT Win() AS "earn")"));
    const auto earn = [](Player& player, std::int64_t points) {
        player.signal_own("earn", {{points}});
        return player.hear();
    };
    Player first(server, "Ann");
    EXPECT_EQ(first.hear(), "ready");
    EXPECT_EQ(earn(first, 10), "11");
    {
        Player second(server, "Ann");
        EXPECT_EQ(second.hear(), "ready");
        EXPECT_EQ(earn(second, 100), "112");
        for (int i = 0; i < 20; ++i)  // both at the same moment
            for (Player* player : {&first, &second}) player->signal_own("earn", {one});
        for (int i = 0; i < 20; ++i) first.hear(), second.hear();
    }
    EXPECT_EQ(earn(first, 1000), "1152");
}

TEST(BasicTwoGuide, hasAGameThatOutlivesWhateverPlayersDo) {
    const auto all = examples("basic2-games.md");
    const auto settings = std::ranges::find(all, "json", &Example::kind);
    const auto game = std::ranges::find(all, "vorex server", &Example::kind);
    ASSERT_TRUE(settings != all.end() && game != all.end());
    RunningServer server(Files{{"vorexnet.json", settings->text}, {"main.vorex", game->text}});
    Player ann(server, "Ann");
    trouble(server, ann, {"buy"});
    ann.signal_host("buy", {one});
    ann.await(R"("SOLD":8)");
    EXPECT_THAT(server.log(), Not(HasSubstr(" error at ")));
}

/// How a program answers a player who asks whether it still runs, and stays for that.
struct Script {
    std::string main_file, answer, stay;
};
const std::map<std::string, Script> scripts{
    {"python",
     {"main.py", "import vorex\nvorex.call_event(lambda: vorex.event('Say', args=['here'], target='clients'), 'ask')\n",
      "while True: vorex.delay(60000)"}},
    {"lua",
     {"main.luau",
      "vorex.call_event(function() vorex.event('Say', { args = { 'here' }, target = 'clients' }) end, 'ask')\n",
      "while true do vorex.delay(60000) end"}},
    {"js",
     {"main.js", "vorex.call_event(() => vorex.event('Say', { args: ['here'], target: 'clients' }), 'ask');\n",
      "await new Promise(() => {});"}},
};

TEST(ScriptingGuide, hasGamesThatOutliveWhateverPlayersDo) {
    const auto all = examples("scripting.md");
    const auto settings = std::ranges::find(all, "json", &Example::kind);
    ASSERT_NE(settings, all.end());
    std::size_t played = 0;
    for (const auto& [kind, text] : all) {
        const auto script = scripts.find(kind);
        if (script == scripts.end()) continue;
        SCOPED_TRACE(text);
        const auto& [main_file, answer, stay] = script->second;
        RunningServer server(Files{{"vorexnet.json", settings->text}, {main_file, answer + text + stay}});
        Player ann(server, "Ann");
        trouble(server, ann, {"found", "dig"});
        const auto has_scored = [&] {  // at first their own program doesn't know the function yet
            ann.signal_host("found", {one});
            ann.signal_host("ask");
            return HasFailure() || std::ranges::any_of(ann.up_to(R"("here")"), [](const std::string& message) {
                       return message.find(R"("SCORE":1)") != message.npos;
                   });
        };
        EXPECT_TRUE(text.find("\"found\"") == text.npos || eventually(has_scored));
        ann.signal_host("ask");
        EXPECT_EQ(ann.hear(), "here");
        EXPECT_THAT(server.log(), Not(HasSubstr(" error at ")));
        ++played;
    }
    EXPECT_GT(played, 4u);
}

}  // namespace
}  // namespace vorex
