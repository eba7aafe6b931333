// What never runs on the server is refused there by its name; what this version can't run says so.
#include <gmock/gmock.h>

#include <regex>

#include "tests/support/basic.h"

namespace vorex {
namespace {

using testing::StartsWith;

/// A program's report bears the words that it begins with, or the name in front of a bar.
void expect_reports(TestBasic::Side side, const std::string& message, std::initializer_list<std::string> programs) {
    for (const std::string& entry : programs) {
        std::smatch name;
        std::regex_search(entry, name, std::regex("^([A-Z][A-Z0-9]*(?: [A-Z][A-Z0-9]*)*)(\\|)?"));
        EXPECT_THAT(TestBasic(side).run(name[2].matched ? name.suffix().str() : entry),
                    StartsWith(name.str(1) + ": " + message));
    }
}

TEST(Roles, TheServerHasNoScreenAndNoSpeakers) {
    expect_reports(TestBasic::on_server, "Render-only statements are not allowed on the server side in multiplayer. |",
                   {"PRINT \"\"", "CLS", "COLOR \"\"", "LOCATE", "BEGIN FRAME", "END FRAME", "FONT|FONT RESET",
                    "SETFONT|FONT \"a\", 8"});
    expect_reports(TestBasic::on_server, "Audio statements are not allowed on the server side in multiplayer. |",
                   {"PLAY \"c\"",
                    "PLAY|PLAY BACKGROUND \"c\"",
                    "SOUND 1, 1",
                    "BEEP",
                    "STOP PLAY",
                    "PLAYWAV \"a\"",
                    "PLAYMP3 \"a\"",
                    "FADEMP3|FADEMP3 IN \"a\" DURATION 1",
                    "STOPWAV",
                    "STOPMP3",
                    "FREE WAV \"a\"",
                    "FREE MP3 \"a\"",
                    "SET AUDIO \"a\" VOLUME(1)",
                    "PLAYMUSIC \"a\"",
                    "STOPMUSIC",
                    "PAUSEMUSIC",
                    "RESUMEMUSIC",
                    "FADEMUSIC|FADEMUSIC OUT \"a\" DURATION 1",
                    "SETINSTRUMENTWAV 1, \"a\"",
                    "INSTRUMENTMODE \"retro\""});
    expect_reports(
        TestBasic::on_server, "Resource loads are not allowed on the server side in multiplayer. |",
        {"LOADWAV \"f\", \"a\"", "LOADMP3 \"f\", \"a\"", "LOADMUSIC", "LOADVIDEO \"f\", \"a\"",
         "INSTRUMENT 70\nLAYER SINE\nEND INSTRUMENT", "SET INSTRUMENT 1 VOLUME 1", "SET INSTRUMENT LAYER 1, 0 VOLUME 1",
         "CREATE INSTRUMENT LAYER 1", "DELETE INSTRUMENT LAYER 1, 0", "DELETE INSTRUMENT 1", "APPLY INSTRUMENT 1",
         "LOADINSTRUMENTS", "SAVEINSTRUMENTS \"f\"", "BASE64TOWAV|x = BASE64TOWAV(\"\", \"a\")"});
    expect_reports(TestBasic::on_server, "IAP commands cannot be initiated from the server side in multiplayer. |",
                   {"PURCHASE NEW \"a\"", "PURCHASE RESTORE", "PURCHASE LOGIN", "PURCHASE LOGOUT"});
    expect_reports(TestBasic::on_server, "Video playback is not available",
                   {"PLAYVIDEO \"a\"", "PAUSEVIDEO \"a\"", "RESUMEVIDEO \"a\"", "STOPVIDEO \"a\"", "SEEKVIDEO \"a\", 1",
                    "WAITVIDEO \"a\""});
}

TEST(Roles, WithoutSoundOnlyStoppingItPasses) {
    expect_reports(TestBasic::alone, "Audio not available |", {"BEEP", "LOADWAV \"f\", \"a\"", "FREE MP3 \"a\""});
    EXPECT_EQ(TestBasic().run("STOP PLAY\nSTOPWAV\nSTOPMP3\nPAUSEMUSIC\nRESUMEMUSIC\nSTOPMUSIC"), "");
}

}  // namespace
}  // namespace vorex
