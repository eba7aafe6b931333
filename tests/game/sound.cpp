// Songs and shaders reach the players of a real server; alone, every command of sound and video is shown.
#include <sstream>

#include "running_server.h"

namespace vorex {
namespace {

using namespace testing;

// Checks how sound, shaders and video get from a script to those who should see or hear them. On a
// server, the tests read the commands each player receives and answer queries in the client's
// place. Alone, they run a game folder as a process and search its printed output. Names of songs,
// sounds and shader parameters come out in capitals, which the expected texts rely on.
TEST(Shaders, ReachAPlayerWhoJoinsLater) {
    RunningServer server(R"(
IF ME.ISHOST THEN
  SHADER "glow"
    USE NUMBER a
    USE COLOR c
    USE NUMBER b
  END SHADER
  DELAY UNTIL "go"
  EVENT CLIENT 1 "Say" (INSTRUMENTNAME$(30))
END IF)" + stay);
    Player ann(server, "Ann");
    ann.await("glow");
    // Bob joins after the host has defined the shader, so he must be given it on arrival.
    Player bob(server, "Bob");
    EXPECT_THAT(bob.await("CreateShader"), HasSubstr(R"("name":"__vorexbasic_passthrough")"));
    // The colour starts at 4 and fills 4 to 7 as R, G, B and A, which puts b at 8. Slots 1 to 3
    // stay empty after a.
    EXPECT_THAT(bob.await("CreateShader"), HasSubstr(R"("param_slots":{"A":0,"B":8,"C.A":7,"C.B":6,"C.G":5,"C.R":4})"));
    ann.signal_host("go");
    // The host's program is still running after the shader, and can look up an instrument's name
    // without a client.
    EXPECT_EQ(ann.hear(), "Kick Drum");
}

TEST(Songs, ofTheHostReachEveryPlayerAndThoseOfAPlayerOnlyThem) {
    RunningServer server(R"(
FUNCTION Notes$()
  RETURN "cde"
END FUNCTION
MUSIC "Theme"
  PATTERN "drift"
    TRACK GENERATOR "Notes"
  END PATTERN
  ARRANGEMENT
    PLAY "drift" REPEAT 3
  END ARRANGEMENT
END MUSIC
IF ME.ISHOST THEN
  DELAY UNTIL "go"
  APPLY MUSIC "Theme"
ELSEIF ME.SLOT = 2 THEN
  EVENT CLIENT 2 "Say" (STR$(MUSICLENGTH("other") + MUSICPOSITION()))
END IF)" + stay);
    Player ann(server, "Ann"), bob(server, "Bob");
    bob.await("Init");
    EXPECT_EQ(bob.await("Music"), R"({"cmd":"QueryMusicLength","song_name":"OTHER"})");
    // Only the length is answered. The position stays open, counts as 0 and gives 960 + 0.
    bob.send(R"({"type":"audio","event":{"event":"MusicLength","song_name":"OTHER","length_ticks":960}})");
    bob.await("QueryMusicPosition");
    EXPECT_THAT(bob.hear(), EndsWith("960")) << "the program goes on without the second answer";
    bob.signal_host("go");
    for (Player* player : {&ann, &bob}) {
        // Had Ann been sent Bob's queries as well, her first music command here would be
        // QueryMusicLength. The song holds a pattern for each of the three repeats, numbered 0 to
        // 2.
        player->await("Init");
        EXPECT_THAT(player->await("Music"), AllOf(StartsWith(R"({"cmd":"UpdateMusicSong","name":"THEME")"),
                                                  HasSubstr("drift#0#0"), HasSubstr("drift#0#2")));
    }
}

TEST(Songs, areAskedForAgainOnceAClientHasAnsweredTooLate) {
    RunningServer server(R"(
SUB Ask()
  EVENT CLIENT 1 "Say" (STR$(MUSICPOSITION()))
END SUB
CALL EVENT Ask() AS "ask")" +
                         stay);
    Player ann(server, "Ann");
    // Stands in for the client's reply, which carries no mark of the query it belongs to.
    const auto answer = [&] { ann.send(R"({"type":"audio","event":{"event":"MusicPosition","position_ticks":48}})"); };
    ann.signal_own("ask");
    ann.await("QueryMusicPosition");
    // No query has been answered yet, so three calls in a row, with the one below, must return 0
    // and not hang.
    for (int i = 0; i < 2; ++i, ann.signal_own("ask")) EXPECT_EQ(ann.hear(), "0");
    EXPECT_EQ(ann.hear(), "0");
    std::string position = "0";
    // The first answer() is the late one, to the query from the start. After it the server asks
    // anew, and that query is answered in time.
    for (answer(); position == "0"; position = ann.hear()) {  // a slow machine may be late again
        ann.signal_own("ask");
        ann.await("QueryMusicPosition");
        answer();
    }
    EXPECT_EQ(position, "48");
}

TEST(PlayingAlone, aScriptReachesShadersSongsAndInstruments) {
    // The generator picks its note by the repeat, so "e" in the output means that the count
    // reached 2 within "repeat": 3. The song is defined as "Theme" and found as "theme".
    const auto game = make_folder_with({{"main.py", R"(import vorex
vorex.shader("glow", """
    USE NUMBER a
    WHEN DRAWING
        SET COLOR = IMAGE * a
    END WHEN
""")
def notes(pattern, track, repeat): return "cde"[int(repeat)]
vorex.instrument(70, envelope={"attack": 0.3}, layers=[{"wave": "sine", "sample": {"path": "", "loop": [1, 2]}}])
vorex.music("Theme", patterns=[{"name": "p", "tracks": [{"generator": notes}], "audio": "choir"}],
            arrangement=["p", {"pattern": "p", "repeat": 3}])
vorex.basic('APPLY MUSIC "theme"')
vorex.playmusic("theme", loop=False)
vorex.mute_track("theme", "p", 1, muted=False)
)"}});
    // The last call of the script fails, hence status 1 and an error that names its line. What the
    // earlier calls did must be in the output all the same.
    Process alone("play-alone", {game.path()});
    EXPECT_EQ(alone.status(), 1);
    for (const char* part :
         {"let balpha_out = (IMAGE * a);", R"("cmd":"LoadInstrument","number":70)", R"(\"notes\":\"e\")",
          R"("handles":["CHOIR"])", R"("loop_override":false)", "UNMUTE TRACK error at main.py:14"})
        EXPECT_THAT(alone.output(), HasSubstr(part));
}

TEST(PlayingAlone, showsSoundAndVideo) {
    // The files needn't be real media: "abc" is passed on as it is and appears below as YWJj, its
    // base64 form.
    const auto game = make_folder_with({{"shot.wav", "abc"}, {"intro.mp4", "abc"}, {"main.bas", R"(
LOADWAV "shot.wav", "shot"
PLAYWAV "Shot"
LOADVIDEO "intro.mp4", "intro"
PLAYVIDEO "intro"
SEEKVIDEO "intro", 1.5
WAITVIDEO "intro"
)"}});
    Process alone("play-alone", {game.path()});
    EXPECT_EQ(alone.status(), 0);
    std::vector<std::string> lines;
    std::istringstream output(alone.output());
    for (std::string line; std::getline(output, line);) lines.push_back(line);
    // The list is complete, so an extra command fails too. WAITVIDEO leaves no trace and doesn't
    // hang although no video plays, and the sounds are stopped at the end.
    EXPECT_THAT(
        lines,
        ElementsAre(HasSubstr("saves"), HasSubstr("CreateWindow"), HasSubstr("CreateShader"), R"({"cmd":"Init"})",
                    StartsWith(R"({"cmd":"LoadAudioData","name":"SHOT","data":"data:audio/wav;base64,YWJj")"),
                    StartsWith(R"({"cmd":"PlayWav","name":"SHOT")"), HasSubstr("LoadVideo"),
                    StartsWith(R"({"cmd":"Play",)"), R"({"cmd":"Seek","name":"intro","seconds":1.5})",
                    HasSubstr("StopWav"), HasSubstr("StopMp3"), HasSubstr("StopMml")));
}

}  // namespace
}  // namespace vorex
