// Building songs, reading them, and handing them to the engine.
#include <thread>

#include "sounding_game.h"
#include "vorexaudio-protocol/commands.h"
#include "vorexaudio-protocol/songs.h"
#include "vorexcore/value/array.h"
#include "vorexcore/value/object.h"
#include "vorexcore/value/shapes.h"

namespace vorex {
namespace {

using namespace testing;
using C = AudioCommand;

const std::string theme = R"(
MUSIC "Theme"
  TEMPO 90
  LOOP ON
  TIMESIG 3, 8
  PATTERN "verse" LENGTH 16
    TRACK CHANNEL 2 INSTRUMENT 300 VOLUME(70) PAN -0.5 NAME "lead" NOTES "cde" REPEAT
    TRACK NOTES "g"
  END PATTERN
  PATTERN "Chorus"
    AUDIO "old"
    AUDIO "choir" VOLUME 50 PAN 1 SECTION(2, 4) REPEAT OFFSET 0.5
  END PATTERN
  ARRANGEMENT
    PLAY "verse" REPEAT 2 WITH "chorus" WITH("VERSE")
    PLAY "chorus"
  END ARRANGEMENT
END MUSIC
)";

const std::string theme_json =
    R"({"name":"Theme","tempo":90,"loop":true,"timeSignature":[3,8],"patterns":{"Chorus":{"tracks":[],"audio":)"
    R"({"handle":"choir","volume":50,"pan":1.0,"section":[2.0,4.0],"repeat":true,"offset":0.5}},"verse":{"length":16,)"
    R"("tracks":[{"channel":2,"instrument":300,"volume":70,"pan":-0.5,"notes":"cde","name":"lead","repeat":true},)"
    R"({"channel":1,"instrument":0,"volume":80,"notes":"g"}]}},"arrangement":[{"pattern":"verse","repeat":2,)"
    R"("with":["chorus","VERSE"]},{"pattern":"chorus","repeat":1}]})";

std::string stored(SoundingGame& game, std::string_view song = "theme") {
    const auto copy = MusicBank::of(game.program).copy(song);
    return copy ? record::to_json(copy->song) : copy.error();
}

/// What the engine got, as "pattern*repeat(notes,notes)+with(notes) ...".
std::string handed_over(SoundingGame& game) {
    std::string text;
    for (const auto& update : game.heard_of<C::UpdateMusicSong>()) {
        SongDefinition song;
        EXPECT_EQ(record::read_json(update.json, song), std::nullopt);
        const auto add = [&](const std::string& name) {
            text += name + '(';
            for (const auto& track : get_by_name_ignore_case(song.patterns, name)->tracks)
                text += track.generator.value_or("") + track.notes + ',';
            text += ')';
        };
        for (const ArrangementStep& step : song.arrangement) {
            text += (text.empty() ? "" : " ") + std::to_string(step.repeat) + '*';
            add(step.pattern);
            for (const std::string& name : step.with) add(name);
        }
    }
    return text;
}

TEST(Songs, AreBuiltAndAppliedOnTheServer) {
    SoundingGame game(TestBasic::on_server);
    ASSERT_EQ(game.run(theme + "APPLY MUSIC \"theme\""), "");
    EXPECT_THAT(game.heard_of<C::UpdateMusicSong>(), ElementsAre(FieldsAre("THEME", theme_json)));
}

TEST(Songs, AreBuiltFromAScriptsPlainValues) {
    SoundingGame game;
    const auto list = [](std::vector<GameValue> values) { return make_list(std::move(values)); };
    const GameValue lead = make_object({{"Channel", 2},
                                        {"instrument", 300},
                                        {"volume", 70},
                                        {"pan", -0.5},
                                        {"name", "lead"},
                                        {"notes", "cde"},
                                        {"repeat", 1}});
    const GameValue choir = make_object({{"handle", "choir"},
                                         {"volume", 50},
                                         {"pan", 1},
                                         {"repeat", 1},
                                         {"section", GameValue::make<Range>(Components{2}, Components{4})},
                                         {"offset", 0.5}});
    const GameValue verse =
        make_object({{"name", "verse"}, {"length", 16}, {"tracks", list({lead, make_object({{"notes", "g"}})})}});
    const GameValue step = make_object({{"pattern", "verse"}, {"repeat", 2}, {"with", list({"chorus", "VERSE"})}});
    game.operate("music", {{"song", "Theme"},
                           {"tempo", 90},
                           {"loop", 1},
                           {"timesig", coordinate(3, 8)},
                           {"patterns", list({verse, make_object({{"name", "Chorus"}, {"audio", choir}})})},
                           {"arrangement", list({step, make_object({{"pattern", "chorus"}})})}});
    EXPECT_EQ(stored(game), theme_json);
}

TEST(Songs, AnswerEveryQuery) {
    SoundingGame game(TestBasic::on_server);
    ASSERT_EQ(game.run(theme + "MUSIC \"alpha\"\nEND MUSIC\ns = \"THEME\"\np = \"Verse\""), "");
    EXPECT_EQ(game.values({"SONGCOUNT()", "SONGNAME$(0)", "SONGNAME$(1)", "MUSICEXISTS(s)", "MUSICEXISTS(p)"}),
              "2 alpha Theme 1 0");
    EXPECT_EQ(
        game.values({"MUSICTEMPO(s)", "MUSICLOOP(s)", "MUSICBEATS(s)", "MUSICBEATUNIT(s)", "MUSICTEMPO(\"alpha\")",
                     "MUSICPATTERNCOUNT(s)", "MUSICPATTERNNAME$(s, 0)", "ARRANGEMENTCOUNT(s)"}),
        "90 1 3 8 120 2 Chorus 2");
    EXPECT_EQ(game.values({"MUSICPATTERNLENGTH(s, p)", "MUSICPATTERNLENGTH(s, \"chorus\")", "TRACKCOUNT(s, p)",
                           "PATTERNAUDIO$(s, \"chorus\")", "PATTERNAUDIOVOLUME(s, \"chorus\")", "PATTERNAUDIO$(s, p)",
                           "PATTERNAUDIOVOLUME(s, p)"}),
              "16 0 2 choir 50  0");
    EXPECT_EQ(game.values({"TRACKCHANNEL(s, p, 0)", "TRACKINSTRUMENT(s, p, 0)", "TRACKVOLUME(s, p, 0)",
                           "TRACKPAN(s, p, 0)", "TRACKREPEAT(s, p, 0)", "TRACKMUTED(s, p, 0)", "TRACKSOLOED(s, p, 0)",
                           "TRACKNOTES$(s, p, 0)", "TRACKGENERATOR$(s, p, 0)", "TRACKNAME$(s, p, 0)"}),
              "2 300 70 -0.5 1 0 0 cde  lead");
    EXPECT_EQ(game.values({"ARRANGEMENTPATTERN$(s, 0)", "ARRANGEMENTREPEAT(s, 0)", "ARRANGEMENTLAYERCOUNT(s, 0)",
                           "ARRANGEMENTLAYER$(s, 0, 1)"}),
              "verse 2 2 VERSE");
}

TEST(Songs, ChangeOnlyWhereAStatementSays) {
    const Example examples[] = {
        {"SET MUSIC s NOLOOP", R"("tempo":90,"loop":false,"timeSignature":[3,8])"},
        {"SET MUSIC s TIMESIG(6, 4) TEMPO 100", R"("tempo":100,"loop":true,"timeSignature":[6,4])"},
        {"SET MUSIC PATTERN s, p LENGTH 4 LENGTH 8", R"("verse":{"length":8,)"},
        {R"(CREATE MUSIC PATTERN s, "a" LENGTH 2)", R"("a":{"length":2,"tracks":[]})"},
        {R"(DELETE MUSIC PATTERN s, "CHORUS")", R"("arrangement":[{"pattern":"verse","repeat":2,"with":["VERSE"]}]})"},
        {"CREATE TRACK s, p GENERATOR \"f\"",
         R"({"channel":1,"instrument":0,"volume":80,"notes":"","generator":"f"}])"},
        {"SET TRACK s, p, 0 GENERATOR \"f\"\nSET TRACK s, p, 0 NOREPEAT GENERATOR \" \" PAN 0",
         R"("volume":70,"notes":"cde","name":"lead"},)"},
        {"DELETE TRACK s, p, 0", R"("length":16,"tracks":[{"channel":1,)"},
        {"MUTE TRACK s, p, 1\nSOLO TRACK s, p, 1\nUNSOLO TRACK s, p, 1", R"("g","muted":true})"},
        {"MUTE TRACK s, p, 1\nSOLO TRACK s, p, 1\nUNMUTE TRACK s, p, 1", R"("g","soloed":true})"},
        {"SET ARRANGEMENT s", R"("arrangement":[])"},
        {"SET ARRANGEMENT s, p, p", R"([{"pattern":"Verse","repeat":1},{"pattern":"Verse","repeat":1}])"},
        {"ADD ARRANGEMENT s, p WITH p, p REPEAT 4", R"({"pattern":"Verse","repeat":4,"with":["Verse","Verse"]}]})"},
        {"INSERT ARRANGEMENT s, 0, p", R"("arrangement":[{"pattern":"Verse","repeat":1},{"pattern":"verse")"},
        {"INSERT ARRANGEMENT s, 2, p", R"({"pattern":"Verse","repeat":1}]})"},
        {"DELETE ARRANGEMENT s, 0", R"("arrangement":[{"pattern":"chorus","repeat":1}])"},
        {"DELETE MUSIC s", "is not in the music bank"},
        {"MUSIC s\nPATTERN p\nEND PATTERN\nARRANGEMENT\nEND ARRANGEMENT\nEND MUSIC",
         R"("verse":{"length":16,"tracks":[]}},"arrangement":[])"},
    };
    for (const auto& [text, expected] : examples) {
        SoundingGame game;
        EXPECT_EQ(game.run(theme + "s = \"THEME\"\np = \"Verse\"\n" + text), "");
        EXPECT_THAT(stored(game), HasSubstr(expected)) << text;
    }
}

TEST(Songs, StayAsTheyWereAfterAFault) {
    const auto in_pattern = [](std::string line) { return "MUSIC s\nPATTERN p\n" + line + "\nEND PATTERN\nEND MUSIC"; };
    const std::string song = " song \"theme\"";
    const Example examples[] = {
        {"MUSIC s\nLOOP OFF\nTEMPO 0\nTEMPO 5\nEND MUSIC", "MUSIC: TEMPO must be at least 1 (got 0)"},
        {"MUSIC s\nTEMPO 5\nARRANGEMENT\nPLAY p WITH \"x\"\nEND ARRANGEMENT\nEND MUSIC",
         "MUSIC:" + song + " arranges pattern \"x\", which it doesn't define"},
        {"MUSIC 5\nARRANGEMENT\nPLAY p\nEND ARRANGEMENT\nEND MUSIC", "MUSIC: song \"5\" arranges pattern \"verse\""},
        {in_pattern("AUDIO \" \""), "MUSIC: AUDIO needs the handle"},
        {in_pattern("AUDIO p SECTION 2, 2"), "MUSIC: AUDIO SECTION end must be after its start (got 2 to 2)"},
        {in_pattern("AUDIO p OFFSET -1"), "MUSIC: AUDIO OFFSET must not be negative (got -1)"},
        {in_pattern("AUDIO p VOLUME 101"), "MUSIC: AUDIO VOLUME must be 0 to 100 (got 101)"},
        {in_pattern("TRACK CHANNEL 17"), "MUSIC: CHANNEL must be 1 to 16 (got 17)"},
        {"SET MUSIC s TIMESIG 2, 2 TEMPO 0", "SET MUSIC: value must be at least 1 (got 0)"},
        {"SET MUSIC s TIMESIG 2, 0", "SET MUSIC: TIMESIG unit must be at least 1 (got 0)"},
        {"SET MUSIC PATTERN s, p LENGTH 0", "SET MUSIC PATTERN: LENGTH must be at least 1 (got 0)"},
        {"SET TRACK s, p, 0 PAN 1.01", "SET TRACK: PAN must be -1.0 to 1.0 (got 1.01)"},
        {"SET TRACK s, p, 0 INSTRUMENT 4294967301", "SET TRACK: INSTRUMENT 4294967301 is out of range"},
        {"ADD ARRANGEMENT s, p REPEAT 4294967297", "ADD ARRANGEMENT: REPEAT 4294967297 is out of range"},
        {"ADD ARRANGEMENT s, p REPEAT 0", "ADD ARRANGEMENT: REPEAT must be at least 1 (got 0)"},
        {"CREATE MUSIC PATTERN s, \"VERSE\"",
         "CREATE MUSIC PATTERN:" + song + " already has a pattern named \"VERSE\""},
        {"DELETE MUSIC PATTERN s, \"x\"", "DELETE MUSIC PATTERN:" + song + " has no pattern \"x\" |"},
        {"SET ARRANGEMENT s, p, \"x\"", "SET ARRANGEMENT:" + song + " has no pattern \"x\" (it has: Chorus, verse)"},
        {"UNMUTE TRACK s, p, 2",
         "UNMUTE TRACK: track index 2 is out of range for pattern \"verse\" of" + song + " (valid indices are 0 to 1)"},
        {"INSERT ARRANGEMENT s, 3, p",
         "INSERT ARRANGEMENT: arrangement index 3 is out of range for" + song + " (0 to 2)"},
        {"DELETE ARRANGEMENT s, -1", "DELETE ARRANGEMENT: arrangement index -1 is out of range for" + song},
        {"APPLY MUSIC p", "APPLY MUSIC: song \"verse\" is not in the music bank | music.vbm could not be loaded: "},
        {"x = SONGNAME$(1)", "SONGNAME$: song index 1 is out of range (valid indices are 0 to 0)"},
        {"x = MUSICPATTERNNAME$(s, 2)", "MUSICPATTERNNAME$: pattern index 2 is out of range for" + song},
        {"x = TRACKPAN(s, \"chorus\", 0)",
         "TRACKPAN: track index 0 is out of range for pattern \"chorus\" of" + song + " (the pattern has no tracks)"},
        {"x = ARRANGEMENTLAYER$(s, 1, 0)",
         "ARRANGEMENTLAYER$: layer index 0 is out of range for step 1 of" + song + " (the step layers no patterns)"},
    };
    for (const auto& [text, expected] : examples) {
        SoundingGame game;
        EXPECT_THAT(game.run(theme + "s = \"theme\"\np = \"verse\"\n" + text), StartsWith(expected));
        EXPECT_EQ(stored(game), theme_json) << text;
        EXPECT_THAT(MusicBank::of(game.program).song_names(), ElementsAre("Theme"));
    }
}

// ---- the engine ----

std::string drifting(const std::string& repeat = "3") {
    return R"(
MUSIC "s"
  PATTERN "drift"
    TRACK NOTES "a"
    TRACK GENERATOR "Make"
  END PATTERN
  PATTERN "plain"
    TRACK NOTES "b"
  END PATTERN
  ARRANGEMENT
    PLAY "drift" REPEAT )" +
           repeat + R"(
    PLAY "Plain" REPEAT 2
  END ARRANGEMENT
END MUSIC
)";
}

std::string function(const std::string& heading, const std::string& result) {
    return "FUNCTION " + heading + "\nRETURN " + result + "\nEND FUNCTION\n";
}

TEST(Generators, MakeEachPassAPatternOfItsOwn) {
    const std::string all = function("Make$(p$, track, pass)", "p$ + TRIM$(STR$(track * 10 + pass))");
    const Example examples[] = {
        {all + drifting(), "1*drift#0#0(a,drift10,) 1*drift#0#1(a,drift11,) 1*drift#0#2(a,drift12,) 2*Plain(b,)"},
        {all + drifting("1") + R"(MUTE TRACK "s", "drift", 0)", "1*drift#0#0(drift10,) 2*Plain(b,)"},
        {drifting("1") + R"(SOLO TRACK "s", "plain", 0)", "1*drift#0#0() 2*Plain(b,)"},
        {function("Make()", "\"z\"") + drifting("1") + R"(ADD ARRANGEMENT "s", "plain" WITH "DRIFT")",
         "1*drift#0#0(a,z,) 2*Plain(b,) 1*plain#2#0(b,)DRIFT#2#0(a,z,)"},
        {drifting() + "DELETE TRACK \"s\", \"drift\", 1\nMUTE TRACK \"s\", \"plain\", 0", "3*drift(a,) 2*Plain()"},
    };
    for (const auto& [text, expected] : examples) {
        SoundingGame game;
        EXPECT_EQ(game.run(text + "\nAPPLY MUSIC \"s\""), "");
        EXPECT_EQ(handed_over(game), expected);
    }
}

TEST(Generators, ThatFailSendNothing) {
    const Example examples[] = {
        {drifting(), "APPLY MUSIC: GENERATOR \"Make\" names a function that doesn't exist"},
        {function("Make(a, b, c, d)", "1") + drifting(), "APPLY MUSIC: generator function \"Make\" takes 4 parameters"},
        {function("Make()", "5") + drifting(), "must return a string of MML notes, got FLOAT"},
        {function("Make()", "\"  \"") + drifting(), "returned an empty string"},
        {function("Make()", "1 / 0") + drifting(), "Division by zero"},
        {function("Make()", "1 / 0") + drifting("65537"), "would make 65537 steps, and they can make at most 65536"},
        {"FUNCTION Make()\nAPPLY MUSIC \"s\"\nEND FUNCTION" + drifting(), "Too many calls inside each other"},
    };
    for (const auto& [text, expected] : examples) {
        SoundingGame game;
        EXPECT_THAT(game.run(text + "APPLY MUSIC \"s\""), HasSubstr(expected));
        EXPECT_EQ(game.heard(), "");
    }
}

TEST(Songs, ReachTheEngineAgainOnlyWhenTheyMayHaveChanged) {
    SoundingGame game;
    const auto heard_after = [&](const std::string& text) {
        const std::string reported = game.run(text);
        return reported + game.heard_kinds();
    };
    EXPECT_EQ(heard_after(theme + "PLAYMUSIC \"theme\""), "Init UpdateMusicSong PrepareSongClips PlayMusic");
    EXPECT_EQ(heard_after("PLAYMUSIC \"theme\""), "PrepareSongClips PlayMusic");
    EXPECT_EQ(heard_after("SET MUSIC \"Theme\" TEMPO 5\nFADEMUSIC IN \"THEME\" DURATION 1"),
              "UpdateMusicSong FadeMusic");
    EXPECT_EQ(heard_after(function("Make()", "\"z\"") + drifting() + "PLAYMUSIC \"s\"\nx = MUSICLENGTH(\"s\")"),
              "UpdateMusicSong PlayMusic UpdateMusicSong QueryMusicLength");

    MusicBank& bank = MusicBank::of(game.program);
    game.run("SET MUSIC \"theme\" TEMPO 6");
    const auto on_its_way = bank.copy("theme");
    game.run("SET MUSIC \"theme\" TEMPO 7");
    bank.record_sent("theme", on_its_way->edit);
    EXPECT_TRUE(bank.needs_send("theme"));
}

std::string bank_file(const std::string& song, int tempo) {
    return R"({"songs": {")" + song + R"(": {"name": "", "tempo": )" + std::to_string(tempo) +
           R"(, "patterns": {}, "arrangement": []}}})";
}

TEST(MusicFiles, AreMergedOnce) {
    SoundingGame game;
    game.add_file("music.vbm", bank_file("Theme", 60));
    game.add_file("more.vbm", bank_file("THEME", 70));
    std::vector<std::jthread> threads;
    for (int i = 0; i < 4; ++i)
        threads.emplace_back([&] { EXPECT_TRUE(MusicBank::of(game.program).contains("theme")); });
    threads.clear();

    EXPECT_EQ(game.run("LOADMUSIC \"more.vbm\""), "");
    EXPECT_EQ(game.heard_kinds(), "Init LoadMusicBank PrerenderMusic");
    EXPECT_EQ(game.values({"SONGCOUNT()", "SONGNAME$(0)", "MUSICTEMPO(\"theme\")"}), "1 Theme 70");
    EXPECT_EQ(game.run("SET MUSIC \"theme\" TEMPO 80\nLOADMUSIC \"more.vbm\" SONG \"theme\""), "");
    EXPECT_EQ(game.heard_kinds(), "UpdateMusicSong PrerenderMusic");
    for (int attempt = 0; attempt < 2; ++attempt) EXPECT_FALSE(MusicBank::of(game.program).merge("{"));
}

TEST(MusicFiles, ThatAreBrokenGiveTheHint) {
    SoundingGame game;
    game.add_file("music.vbm", "42");
    EXPECT_THAT(game.values({"MUSICTEMPO(1)"}),
                HasSubstr("| music.vbm could not be loaded: music.vbm is not a valid music bank: invalid type"));
}

}  // namespace
}  // namespace vorex
