// Callbacks that compute in JavaScript and Luau. Libraries rely on ending before anything else of the game begins.
#include <gtest/gtest.h>

#include <ostream>

#include "tests/support/game.h"

namespace vorex {
namespace {

struct Version {
    std::string_view main_file;
    std::string_view alone;    // three threads look whether another one computes; saves how often that was so
    std::string_view endless;  // saves "2" while another thread never ends
    std::string_view working;  // the same while it computes for 50 ms, after it has done so before and waited
    std::string_view meeting;  // saves "2" while sprites meet faster than their handlers are done
    friend void PrintTo(const Version& version, std::ostream* out) { *out << version.main_file; }
};

const Version versions[] = {
    {"main.js",
     R"js(
let computing = 0, met = 0, ended = 0;
const work = () => {
  for (let i = 0; i < 5; i++) {
    if (computing++) met++;
    for (const began = Date.now(); Date.now() - began < 20;);
    computing--;
    vorex.delay(1);
  }
  ended++;
};
for (const id of ["a", "b", "c"]) vorex.call_thread(work, { id });
while (ended < 3) vorex.delay(1);
vorex.save_text("out.txt", String(met));)js",
     R"js(
vorex.call_thread(() => {
  for (;;);
});
vorex.call_timer(() => vorex.save_text("out.txt", "2"), 1, { unit: "milliseconds" });
await new Promise(() => {});)js",
     R"js(
let computing = false;
vorex.call_thread(() => {
  for (;;) {
    computing = true;
    for (const began = Date.now(); Date.now() - began < 50;);
    computing = false;
    vorex.delay(1);
  }
});
vorex.call_timer(() => computing && vorex.save_text("out.txt", "2"), 1, { unit: "milliseconds" });
await new Promise(() => {});)js",
     R"js(
let met = 0;
const hit = () => {
  for (const began = Date.now(); Date.now() - began < 5;);
  met++;
};
vorex.behavior("meet", vorex.bvelocity(0, 0), { on_collision: hit });
vorex.newimage(8, 8, 0, "box");
for (let i = 0; i < 100; i++) {
  vorex.set_sprite(i, 9, 9, "box", { behavior: "meet" });
  vorex.show_sprite(i);
}
while (met < 99) vorex.delay(1);
vorex.save_text("out.txt", "2");
await new Promise(() => {});)js"},
    {"main.luau",
     R"lua(
local computing, met, ended = 0, 0, 0
local function work()
  for i = 1, 5 do
    if computing > 0 then met += 1 end
    computing += 1
    local began = os.clock()
    while os.clock() - began < 0.02 do end
    computing -= 1
    vorex.delay(1)
  end
  ended += 1
end
for _, id in { "a", "b", "c" } do vorex.call_thread(work, { id = id }) end
while ended < 3 do vorex.delay(1) end
vorex.save_text("out.txt", tostring(met)))lua",
     R"lua(
vorex.call_thread(function() while true do end end)
vorex.delay(1)
vorex.save_text("out.txt", "2")
vorex.delay(1e9))lua",
     R"lua(
local computing = false
vorex.call_thread(function()
  while true do
    computing = true
    local began = os.clock()
    while os.clock() - began < 0.05 do end
    computing = false
    vorex.delay(1)
  end
end)
repeat vorex.delay(1) until computing
vorex.save_text("out.txt", "2")
vorex.delay(1e9))lua",
     R"lua(
local met = 0
local function hit()
  local began = os.clock()
  while os.clock() - began < 0.005 do end
  met += 1
end
vorex.behavior("meet", vorex.bvelocity(0, 0), { on_collision = hit })
vorex.newimage(8, 8, 0, "box")
for i = 1, 100 do
  vorex.set_sprite(i, 9, 9, "box", { behavior = "meet" })
  vorex.show_sprite(i)
end
while met < 99 do vorex.delay(1) end
vorex.save_text("out.txt", "2")
vorex.delay(1e9))lua"},
};

class Turns : public testing::TestWithParam<Version> {};
INSTANTIATE_TEST_SUITE_P(Languages, Turns, testing::ValuesIn(versions));

TEST_P(Turns, aCallbackThatComputesIsLeftAlone) {
    TestGame game;
    EXPECT_EQ(game.play(GetParam().main_file, GetParam().alone), "");
    EXPECT_EQ(game.file("out.txt"), "0");
}

TEST_P(Turns, oneThatNeverEndsLetsOthersGoOn) {
    BackgroundGame playing(GetParam().main_file, GetParam().endless);
    EXPECT_TRUE(playing.has_saved("2"));
}

TEST_P(Turns, workInTheBackgroundDoes) {
    BackgroundGame playing(GetParam().main_file, GetParam().working);
    EXPECT_TRUE(playing.has_saved("2"));
}

TEST_P(Turns, handlersOfManyCollisionsDo) {
    BackgroundGame playing(GetParam().main_file, GetParam().meeting);
    EXPECT_TRUE(playing.has_saved("2"));
}

}  // namespace
}  // namespace vorex
