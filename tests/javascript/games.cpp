// Plays the games of games/, which check themselves, and what needs somebody to look from outside.
#include <gmock/gmock.h>

#include "tests/support/canned_server.h"
#include "tests/support/folders.h"
#include "tests/support/game.h"

namespace vorex {
namespace {

using namespace testing;

class JavaScriptGame : public TestWithParam<std::string> {};
INSTANTIATE_TEST_SUITE_P(Checks, JavaScriptGame, Values("values", "helpers", "library"),
                         [](const auto& test) { return test.param; });

TEST_P(JavaScriptGame, passes) {
    TestGame game;
    std::filesystem::copy(source_folder() + "/tests/javascript/games", game.folder(),
                          std::filesystem::copy_options::recursive);
    EXPECT_EQ(game.play("main.js", game.file(GetParam() + ".js")), "");
    EXPECT_EQ(game.file("out.txt"), "passed");
}

TEST(JavaScript, endsWhenNothingIsOpen) {
    TestGame game;
    EXPECT_EQ(game.play("main.mjs", R"js(
        vorex.call_timer(() => new Set(), 1, { unit: "milliseconds" });
        setTimeout(() => setTimeout(vorex.save_text, 5, "out.txt", "last"), 5);
        clearInterval(setInterval(() => {}, 1e9));)js"),
              "");
    EXPECT_EQ(game.file("out.txt"), "last");

    TestGame cleared;  // while the game sleeps until then
    EXPECT_EQ(cleared.play("main.js", R"js(
        const last = setTimeout(() => {}, 1e9);
        vorex.call_timer(() => clearTimeout(last), 5, { unit: "milliseconds" });)js"),
              "");
}

TEST(JavaScript, printsAsBasicDoes) {
    TestGame basic, game;
    basic.add_file("quoted.txt", R"([1,"x"] {"n":"2"} (1, 2) null undefined true Error: e [object Object])");
    EXPECT_EQ(basic.play("main.bas",
                         "PRINT \"a\"\nPRINT \"\"\nPRINT \"b\";\n"
                         "OPEN \"quoted.txt\" FOR INPUT AS #1\nLINE INPUT #1, line$\nPRINT line$"),
              "");
    EXPECT_EQ(game.play("main.js", R"js(
        const ring = {};
        ring.ring = ring;
        console.log("a\n");
        vorex.print("b", { newline: false });
        console.warn([1, "x"], { n: 2n }, vorex.coord(1, 2), null, undefined, true, new Error("e"), ring);)js"),
              "");
    EXPECT_EQ(game.sent(), basic.sent());
}

TEST(JavaScript, writesWarningsToTheServersLog) {
    TestGame game(TestGame::on_server);
    internal::CaptureStderr();
    const std::string reported = game.play("main.js", "console.warn('old', [1]);\nconsole.error('a\\n\x1b[2Jb');");
    EXPECT_EQ(internal::GetCapturedStderr(), "[Host] old [1]\n[Host] a\n[Host] \\x1b[2Jb\n");
    EXPECT_EQ(reported, "");
}

TEST(JavaScript, fetchesBesideTheScriptAndLivesUntilTheAnswerHasCome) {
    const std::string answer = "HTTP/1.1 404 Not Found\r\nContent-Length: 7\r\nConnection: close\r\n\r\n{\"n\":7}";
    std::optional<CannedServer> server(std::in_place, std::vector{answer, answer});
    TestGame game;
    game.add_file("url", server->url);
    EXPECT_EQ(game.play("main.js", R"js(
        const url = vorex.load_text("url"), log = [vorex.fetch(url).statuscode];
        fetch(url, { method: "post", body: "hello", headers: { "X-Key": "k" } }).then(async (answer) => {
          log.push(answer.status, answer.ok, (await answer.json()).n, await answer.text());
          vorex.save_text("out.txt", log.join(" "));
        });
        log.push("asked");)js"),
              "");
    EXPECT_EQ(game.file("out.txt"), R"(404 asked 404 false 7 {"n":7})");
    EXPECT_THAT(server->requests,
                ElementsAre(StartsWith("GET"), AllOf(StartsWith("POST"), HasSubstr(": k\r\n"), EndsWith("hello"))));
}

TEST(JavaScript, tellsTheEngineHowManyParametersAFunctionHasAndKeepsItsName) {
    TestGame game;
    EXPECT_EQ(game.play("main.js", R"js(
        function two(a, { b }) {}
        for (const fn of [two, two, () => {}, (a) => {}, (a, b = 1) => {}, (a, ...more) => {}, two.bind(null), Math.max, two])
          vorex.call_event(fn, "go");)js"),
              "");
    std::vector<int> counts;
    while (const Symbol* name = game.program.find("__JS_" + std::to_string(counts.size() + 1)))
        counts.push_back(static_cast<int>(game.program.host_function(*name)->arity().value_or(-1)));
    EXPECT_THAT(counts, ElementsAre(2, -1, 1, -1, -1, -1, -1));
}

}  // namespace
}  // namespace vorex
