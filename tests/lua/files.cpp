// The files of judged/ and slips.txt hold here and in the real Luau; those of games/ are about the `vorex` module.
#include <fmt/format.h>
#include <gmock/gmock.h>

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <sstream>

#include "tests/support/folders.h"
#include "tests/support/game.h"
#include "vorexcore/lua/luau/translate.h"

namespace vorex {
namespace {

namespace fs = std::filesystem;

fs::path here(std::string_view name) { return fs::path(source_folder()) / "tests/lua" / name; }

auto files_in(std::string_view folder) {
    std::vector<fs::path> found(fs::directory_iterator(here(folder)), {});
    std::ranges::sort(found);
    return testing::ValuesIn(found);
}
std::string name_of(const testing::TestParamInfo<fs::path>& test) { return test.param.stem().string(); }

bool holds_in_the_real_luau(const fs::path& file) {
    const auto command =
        fmt::format("NODE_PATH='{}' node '{}' '{}'", npm_folder(), here("judge.cjs").string(), file.string());
    return std::system(command.c_str()) == 0;
}

using LuauFile = testing::TestWithParam<fs::path>;

TEST_P(LuauFile, holds) {
    TestGame game;
    game.add_file("checks.luau", file_content(here("checks.luau")));
    game.add_file("file.luau", file_content(GetParam()));
    EXPECT_EQ(game.play("main.luau", "require('checks') require('file') done() vorex.save_text('out.txt', 'end')"), "");
    EXPECT_EQ(game.file("out.txt"), "end");
    EXPECT_TRUE(GetParam().parent_path() != here("judged") || holds_in_the_real_luau(GetParam()));
}

INSTANTIATE_TEST_SUITE_P(Judged, LuauFile, files_in("judged"), name_of);
INSTANTIATE_TEST_SUITE_P(Games, LuauFile, files_in("games"), name_of);

TEST(LuauModules, runOnceAndLieInsideTheGame) {
    TestGame game;
    game.add_file("checks.luau", file_content(here("checks.luau")));
    game.add_file("count.lua", "runs = (runs or 0) + 1 vorex.delay(20) return { runs = runs }, 2");
    game.add_file("count.luau", "error('the second choice')");
    game.add_file("lib/near.luau", "return require('./far') + require('../count').runs + require('count.lua').runs");
    game.add_file("lib/far.lua", "return 10 :: number");
    game.add_file("silent.lua", "");
    game.add_file("no.lua", "return false");
    game.add_file("ring.lua", "require('lib/../ring')");
    game.add_file("slip.lua", "\nlocal = 1");
    game.add_file("binary.lua", "\x1bLuaR");
    std::filesystem::create_directory_symlink(".", game.folder() / "round");
    EXPECT_EQ(game.play("main.luau", R"lua(require("checks")
local own = {}
vorex.call_thread(function() own.count = require("count") end)
is("1 12 true false", require("count").runs, require("lib/near"), require("silent"), require("no"))
repeat vorex.delay(1) until own.count
is("true", own.count == require("count"))
is("false no module 'nope' in the game (looked for nope.lua and nope.luau)", pcall(require, "nope"))
for _, outside in { "/etc/passwd", "../game/count", "./../../../../etc/passwd", "count\0", "round/count" } do fails("no module", require, outside) end
for _ = 1, 2 do fails("module 'lib/../ring' requires itself", require, "ring") end
fails("module 'main' requires itself", require, "main")
fails("slip.lua:2: Expected", require, "slip")
fails("binary.lua:1: Unexpected byte 0x1B", require, "binary")
done() vorex.save_text("out.txt", "end"))lua"),
              "");
    EXPECT_EQ(game.file("out.txt"), "end");
}

TEST(LuauPlayers, areFoundByTheirSlots) {
    TestGame host(TestGame::on_server), ann(host, "Ann"), bob(host, "Bob");
    EXPECT_EQ(host.play("main.luau", R"lua(
local players = vorex.players
local seen = `{players.count} {#players} {players[2].name} {players[3]} {players[1] == players["1"]}`
for slot, player in players do seen ..= ` {slot}:{player.ishost}` end
vorex.save_text("out.txt", seen))lua"),
              "");
    EXPECT_EQ(host.file("out.txt"), "3 3 Bob nil true 0:1 1:0 2:0");
}

TEST(LuauSlips, areFoundAtTheirLines) {
    std::istringstream rows(file_content(here("slips.txt")));
    for (std::string row; std::getline(rows, row);) {
        if (row.starts_with('#')) continue;
        SCOPED_TRACE(row);
        constexpr std::string_view between = " | ", new_line = "⏎";
        const std::size_t words = row.find(between) + between.size(), words_end = row.find(between, words);
        std::string source = row.substr(words_end + between.size());
        for (std::size_t at; (at = source.find(new_line)) != source.npos;) source.replace(at, new_line.size(), "\n");

        const auto translated = lua::translate(source);
        const auto* slip = std::get_if<lua::Slip>(&translated);
        ASSERT_TRUE(slip);
        EXPECT_EQ(slip->line, std::stoul(row));
        EXPECT_THAT(slip->message, testing::HasSubstr(row.substr(words, words_end - words)));
    }
    EXPECT_TRUE(holds_in_the_real_luau(here("slips.txt")));
}

}  // namespace
}  // namespace vorex
