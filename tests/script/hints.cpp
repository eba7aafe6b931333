// What a report advises can be done in a script, whose author knows no statements of BASIC.
#include <gmock/gmock.h>

#include "tests/media/pictures.h"
#include "tests/support/game.h"

namespace vorex {
namespace {

using testing::HasSubstr;

/// A program that is reported, words of the hint, and the program of an author who has followed it.
struct Advice {
    // Each program is played in a game of its own, so `followed` has to repeat whatever `refused`
    // had set up before its mistake.
    std::string_view refused, hint, followed;
};

// The rows build on what hint_of() prepares: the image "hero", and sprite 1, which shows it.
// Nothing has set sprite 2, so the rows about parents first give it x, y and an image. The sixth
// row makes 1 the parent of 2 and then 2 the parent of 1, which would close a ring; its last
// program clears the parent of sprite 2 in between. A doubled backslash reaches Python as `\n`,
// which breaks the line in the shader's text and not in the program.
const Advice advice[] = {
    {"vorex.mod(1, 0)", "divisor isn't 0", "vorex.mod(1, 2)"},
    {"vorex.set_sprite(2, alpha=1)", "x, y and image", "vorex.set_sprite(2, 0, 0, 'hero')"},
    {"vorex.set_sprite(1, shader='s')", "Define the shader first",
     "vorex.shader('s', 'WHEN DRAWING\\nSET COLOR = OWNTEXTURE(UV)\\nEND WHEN'); vorex.set_sprite(1, shader='s')"},
    {"vorex.set_sprite(1, behavior='b')", "Define the behavior first",
     "vorex.behavior('b', vorex.bstop()); vorex.set_sprite(1, behavior='b')"},
    {"vorex.set_sprite(1, pattern='p')", "Define the pattern first",
     "vorex.pattern('p', vorex.hide()); vorex.set_sprite(1, pattern='p')"},
    {"vorex.set_sprite(2, 0, 0, 'hero', parent=1); vorex.set_sprite(1, parent=2)", "clear_parent on sprite 2",
     "vorex.set_sprite(2, 0, 0, 'hero', parent=1); vorex.set_sprite(2, clear_parent=True); "
     "vorex.set_sprite(1, parent=2)"},
    {"vorex.pattern('p', vorex.hide(when=lambda sprite: 1)); vorex.save_pattern('p', 'p')", "without functions",
     "vorex.pattern('p', vorex.hide()); vorex.save_pattern('p', 'p')"},
    {"vorex.behavior('b', vorex.bstop()); vorex.save_behavior('b', 'b'); vorex.load_rig('b', onto=1)",
     "Leave out `onto`", "vorex.behavior('b', vorex.bstop()); vorex.save_behavior('b', 'b'); vorex.load_rig('b')"},
    {"vorex.putimage((0, 0), 'hero', scale=2, scale_to=(8, 8))", "`scale` multiplies the size",
     "vorex.putimage((0, 0), 'hero', scale=2)"},
    {"vorex.loadimg('hero.png', 'run', tag='run')", "leave out `tag`", "vorex.loadimg('hero.png', 'run')"},
    {"vorex.tospritesheet('run', ['hero'])", "at least two images", "vorex.tospritesheet('run', ['hero', 'hero'])"},
    {"vorex.palette(1, 2, 3)", "r, g and b", "vorex.palette(1, 2, 3, 4); vorex.palette(1, 0x020304)"},
    {"vorex.screen(mode=99)", "Or give a width and a height", "vorex.screen(320, 200)"},
    {"vorex.call_timer('tick', 1)", "the function itself", "vorex.call_timer(lambda: 0, 1)"},
    {"vorex.call(lambda: 0, guard=['host'], guard_fails=True)", "add SINGLE for solo",
     "vorex.call(lambda: 0, guard=['host', 'single'], guard_fails=True); vorex.call(lambda: 0, guard=['host'])"},
    {"vorex.call_event(lambda: 0, 'hit'); vorex.event('hit', args=[1])", "signature",
     "vorex.call_event(lambda sprite: 0, 'hit'); vorex.event('hit', args=[1])"},
    {"vorex.tilemap('m', tileset='hero', tilesize=8, size=(4, 3), tiles=[{'index': 0, 'from': 5}])", "Give it a grid",
     "vorex.tilemap('m', tileset='hero', tilesize=8, size=(4, 3), tiles=[{'index': 0, 'from': vorex.Grid(4, 3)}])"},
    {R"(
vorex.define_sql("seconds", "SELECT NULL AS seconds")
vorex.open_database("runs.db", "rw").call("seconds"))",
     "`nulls` in define_sql()", R"(
vorex.define_sql("seconds", "SELECT NULL AS seconds", nulls={"seconds": 0})
vorex.open_database("runs.db", "rw").call("seconds"))"},
    {R"(
with vorex.memorybuffer("one", 8, 8):
    with vorex.memorybuffer("two", 8, 8): pass)",
     "Let the first buffer end", R"(
with vorex.memorybuffer("one", 8, 8): pass
with vorex.memorybuffer("two", 8, 8): pass)"},
    {"vorex.me.score = 1", "in brackets", "vorex.me['score'] = 1"},
};

// Tells three outcomes apart: "" when nothing is reported, the hint of the last report, or "no
// hint" for a report that has none.
std::string hint_of(std::string_view text) {
    TestGame game;
    game.add_file("hero.png", png_file(32, 16));
    // These lines end with a line break, so the text starts in the first column, as Python needs
    // for the rows with `with` blocks.
    const std::string reported = game.play("main.py", R"(import vorex
vorex.loadimg("hero.png", "hero")
vorex.set_sprite(1, 0, 0, "hero")
)" + std::string(text));
    // The last error is read only if there was a report. "no hint" contains none of the table's
    // hints and isn't empty, so a report without a hint fails either check below.
    return reported.empty() ? "" : game.last_error().hint.value_or("no hint");
}

TEST(Hints, workWhenTheyAreFollowed) {
    // EXPECT lets the other rows run after one has failed, and the program that is streamed in
    // tells which row it was.
    for (const auto& [refused, hint, followed] : advice) {
        EXPECT_THAT(hint_of(refused), HasSubstr(hint)) << refused;
        EXPECT_EQ(hint_of(followed), "") << followed;
    }
}

}  // namespace
}  // namespace vorex
