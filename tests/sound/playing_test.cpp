// Loading and playing sounds, tunes, songs and videos.
#include <thread>

#include "sounding_game.h"
#include "vorexaudio-protocol/commands.h"
#include "vorexaudio-protocol/events.h"
#include "vorexcore/media/sound/video_bus.h"

namespace vorex {
namespace {

using namespace testing;
using C = AudioCommand;
using E = AudioEvent;

const std::string hash_of_abc = "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad";

void load_shot(SoundingGame& game) {
    game.add_file("shot.wav", "abc");
    ASSERT_EQ(game.run(R"(LOADWAV "shot.wav", "shot")"), "");
    game.heard();
}

TEST(Playing, SendsEachStatementsCommand) {
    const Example examples[] = {
        {R"(PLAY "cde")", R"({"cmd":"PlayMml","mml":"cde"})"},
        {R"(PLAY BACKGROUND "c")", R"({"cmd":"PlayMmlBackground","mml":"c"})"},
        {"SOUND 880, 9", R"({"cmd":"PlaySound","frequency":880.0,"duration_ticks":9.0})"},
        {"BEEP\nSTOP PLAY", "{\"cmd\":\"Beep\"}\n{\"cmd\":\"StopMml\"}"},
        {R"(PLAYWAV "Shot")",
         R"({"cmd":"PlayWav","name":"SHOT","looping":false,"volume":1.0,"pan_x":0.0,"pan_y":0.0})"},
        {R"(PLAYWAV "shot", 1, 1.5 AT (-1, 0.5))",
         R"({"cmd":"PlayWav","name":"SHOT","looping":true,"volume":1.5,"pan_x":-1.0,"pan_y":0.5})"},
        {R"x(PLAYMP3 "shot" LOOP SECTION(2, 6) CROSSFADE(0.5) VOLUME(0.1) EVENTSON(1, 2.5))x",
         R"({"cmd":"PlayMp3","name":"SHOT","looping":true,"volume":0.1,"events_on":[1.0,2.5],"section":[2.0,6.0],)"
         R"("crossfade_secs":0.5})"},
        {R"(PLAYMP3 "shot", 0, 0.8 EVENTSON())",
         R"({"cmd":"PlayMp3","name":"SHOT","looping":false,"volume":0.8,"events_on":[],"section":null,)"
         R"("crossfade_secs":0.0})"},
        {R"(FADEMP3 in "shot" DURATION 2)", R"({"cmd":"FadeMp3","name":"SHOT","direction":"in","duration_secs":2.0})"},
        {"STOPWAV", R"({"cmd":"StopWav","name":null})"},
        {R"(STOPMP3 "ä")", R"({"cmd":"StopMp3","name":"Ä"})"},
        {R"(FREE WAV "other")",
         "{\"cmd\":\"StopWav\",\"name\":\"OTHER\"}\n{\"cmd\":\"UnloadSound\",\"name\":\"OTHER\"}"},
        {R"(SET AUDIO "a" VOLUME(1.7) PAN(0.5))",
         R"({"cmd":"SetAudioParams","name":"A","volume":1.0,"pan_x":0.5,"pan_y":null})"},
        {R"(SET AUDIO "a" PAN(1, 1) PAN((0.5, 0.2)))",
         R"({"cmd":"SetAudioParams","name":"A","volume":null,"pan_x":0.5,"pan_y":0.2})"},
        {R"(PLAYMUSIC "a")", R"({"cmd":"PlayMusic","song_name":"A","start_ticks":0,"loop_override":null})"},
        {R"(PLAYMUSIC "a" NOLOOP)", R"({"cmd":"PlayMusic","song_name":"A","start_ticks":0,"loop_override":false})"},
        {R"(FADEMUSIC OUT "a" DURATION 3)",
         R"({"cmd":"FadeMusic","song_name":"A","direction":"out","duration_secs":3.0})"},
        {R"(INSTRUMENTMODE "Retro")", R"({"cmd":"SetInstrumentMode","mode":"retro"})"},
        {R"(x = BASE64TOMP3(" YWJjZA= ", "b"))",
         R"({"cmd":"LoadAudioData","name":"B","data":"data:audio/mpeg;base64,YWJjZA=","format":"Mp3"})"},
        {R"(x = BASE64TOWAV("data:audio/ogg;base64,YWJj", "shot"))",
         R"({"cmd":"LoadAudioData","name":"SHOT","data":"data:audio/ogg;base64,YWJj","format":"Wav","hash":")" +
             hash_of_abc + "\"}"},
    };
    for (const auto& [text, expected] : examples) {
        SoundingGame game;
        load_shot(game);
        EXPECT_EQ(game.run(text), "");
        EXPECT_EQ(game.heard(), expected);
    }
}

TEST(Playing, SendsNothingAfterAFault) {
    const Example examples[] = {
        {R"(PLAYMP3 "other")", "PLAYMP3: sound \"other\" not loaded | Load it first"},
        {R"(PLAYMP3 "shot" SECTION(3, 3))", "PLAYMP3: SECTION(3, 3) is invalid | SECTION needs"},
        {R"(PLAYMP3 "shot" SECTION(-0.1, 2))", "PLAYMP3: SECTION(-0.1, 2) is invalid"},
        {R"(PLAYWAV "shot" AT "x")", "PLAYWAV: AT expects a coordinate (x, y), got STRING"},
        {"SOUND 1 / 0, 1", ": Division by zero"},
        {R"(INSTRUMENTMODE "Old")", "INSTRUMENTMODE: unknown mode 'old'"},
        {R"(LOADMP3 "none.mp3", "a")", "LOADMP3: Failed to read audio file 'none.mp3': "},
        {R"(LOADWAV "a.b/clip.AIFF", "a")", "LOADWAV: Unsupported audio format: aiff"},
        {R"(x = BASE64TOWAV("  ", "a"))", "BASE64TOWAV: base64 payload is empty"},
        {R"(LOADMUSIC "none.vbm")", "LOADMUSIC: could not read none.vbm: "},
        {R"(LOADMUSIC "shot.wav")", "LOADMUSIC: shot.wav not a valid music bank: expected value"},
    };
    for (const auto& [text, expected] : examples) {
        SoundingGame game;
        load_shot(game);
        game.add_file("a.b/clip.AIFF", "");
        EXPECT_THAT(game.run(text), StartsWith(expected));
        EXPECT_EQ(game.heard(), "") << text;
    }
}

TEST(Playing, SendsASoundsBytesOnlyWhenTheClientLacksThem) {
    SoundingGame game;
    load_shot(game);
    game.add_file("copy.ogg", "abc");
    const auto loads = [&](const std::string& text) {
        std::string all = game.run(text);
        for (const auto& load : game.heard_of<C::LoadAudioData>()) all += load.data.value_or("hash") + ";";
        return all;
    };
    EXPECT_EQ(loads(R"(LOADWAV "Shot.WAV", "SHOT")"), "");
    EXPECT_EQ(loads(R"(LOADWAV "copy.ogg", "b")"), "hash;");
    EXPECT_EQ(loads(R"(LOADWAV "copy.ogg", "shot")"), "data:audio/ogg;base64,YWJj;");
    EXPECT_EQ(loads("FREE MP3 \"B\"\nLOADWAV \"copy.ogg\", \"b\""), "hash;");
    game.speakers->answers = {E::CacheMiss{}};
    EXPECT_EQ(loads(R"(LOADWAV "shot.wav", "c")"), "hash;data:audio/wav;base64,YWJj;");
    game.speakers->answers = {E::CacheMiss{}, E::CacheMiss{}};
    EXPECT_THAT(loads(R"(LOADWAV "shot.wav", "d")"), StartsWith("LOADWAV: Unexpected response to LoadAudioData retry"));
    EXPECT_FALSE(game.program.audio->is_loaded("d"));
}

TEST(Playing, ReportsWhatTheEngineAnswers) {
    const Example examples[] = {
        {R"(PLAY "c")", "PLAY: no"},
        {R"(LOADMUSIC SONG "a")", "LOADMUSIC: no | Check the song name"},
        {R"(x = MUSICLENGTH("a"))", "MUSICLENGTH: could not measure \"a\": no | Load the song first"},
    };
    for (const auto& [text, expected] : examples) {
        SoundingGame game;
        game.speakers->answers = {E::Error{"no"}};
        EXPECT_THAT(game.run(text), StartsWith(expected));
    }
    SoundingGame game;
    game.speakers->answers = {E::MusicLength{"A", 960}, E::MusicPosition{48}, E::Error{"no"}};
    EXPECT_EQ(game.values({"MUSICLENGTH(\"a\")", "MUSICPOSITION()", "MUSICPOSITION()"}), "960 48 0");
}

TEST(Playing, KnowsWhetherMusicPlays) {
    SoundingGame game;
    std::string states;
    for (const char* text : {"RESUMEMUSIC", "PLAYMUSIC \"a\"", "PAUSEMUSIC", "RESUMEMUSIC", "STOPMUSIC"}) {
        game.run(text);
        states += game.values({"MUSICPLAYING()"});
    }
    EXPECT_EQ(states, "01010");
}

TEST(TheAudioBus, StartsTheEngineOnceAheadOfEveryThread) {
    SoundingGame game;
    game.add_file("instruments.vbi", R"({"name": "", "instruments": {}})");
    game.program.audio->stop_all();
    {
        std::vector<std::jthread> threads;
        for (int i = 0; i < 4; ++i) threads.emplace_back([&] { EXPECT_TRUE(game.program.audio->send(C::Beep{})); });
    }
    game.program.audio->stop_all();
    EXPECT_EQ(game.heard_kinds(), "Init LoadInstrumentBank Beep Beep Beep Beep StopWav StopMp3 StopMml");
}

// ---- video ----

struct VideoEngine : VideoBackend {
    Result<> send(VideoCommand command) override {
        told.send(record::to_json(command));
        return {};
    }
    Result<VideoEvent> send_blocking(VideoCommand command, const std::stop_token&) override {
        told.send(record::to_json(command));
        return answer;
    }
    Result<std::optional<VideoEvent>> try_recv_event() override { return events.try_receive().message; }

    Queue<std::string> told;
    Queue<VideoEvent> events;
    VideoEvent answer = VideoEvent::VideoLoaded{};
};

struct Video : Test {
    Video() { game.program.video = std::make_shared<VideoBus>(game.program, engine); }
    SoundingGame game;
    const std::shared_ptr<VideoEngine> engine = std::make_shared<VideoEngine>();
};

TEST_F(Video, SendsEachStatementsCommand) {
    game.add_file("clip.MKV", "abc");
    EXPECT_EQ(game.run(R"(
LOADVIDEO "clip.MKV", "intro"
LOADVIDEO "clip.MKV", "again"
PLAYVIDEO "intro", 2.7 LOOP
PAUSEVIDEO "intro"
SEEKVIDEO "intro", "1.5"
RESUMEVIDEO "intro"
STOPVIDEO "intro"
WAITVIDEO "intro")"),
              "");
    const std::string file = R"("path":"clip.MKV","hash":")" + hash_of_abc + "\"}";
    EXPECT_THAT(
        engine->told.drain(),
        ElementsAre(R"({"cmd":"LoadVideo","name":"intro","data":"data:video/x-matroska;base64,YWJj",)" + file,
                    R"({"cmd":"LoadVideo","name":"again",)" + file,
                    R"({"cmd":"Play","name":"intro","layer":2,"width":640,"height":480,"loop":true,"mute":false})",
                    R"({"cmd":"Pause","name":"intro"})", R"({"cmd":"Seek","name":"intro","seconds":1.5})",
                    R"({"cmd":"Resume","name":"intro"})", R"({"cmd":"Stop","name":"intro"})"));
    engine->answer = VideoEvent::VideoLoadError{"x", "no codec"};
    EXPECT_THAT(game.run(R"(LOADVIDEO "clip.MKV", "x")"),
                StartsWith("LOADVIDEO: Failed to load video 'clip.MKV': no codec | Check"));
}

TEST_F(Video, IsWaitedForUntilItsOwnEnd) {
    VideoBus& bus = *game.program.video;
    ASSERT_EQ(game.run("PLAYVIDEO \"a\"\nPLAYVIDEO \"b\"\nPLAYVIDEO \"c\" LOOP"), "");
    engine->events.send(VideoEvent::VideoFinished{"a"});  // of the run before
    ASSERT_EQ(game.run("PLAYVIDEO \"a\""), "");
    engine->events.send(VideoEvent::VideoError{"a", "broken"});
    engine->events.send(VideoEvent::VideoFinished{"b"});
    EXPECT_TRUE(bus.wait("b", {}));
    std::jthread waiter([&] { EXPECT_TRUE(bus.wait("c", {})); });
    EXPECT_EQ(game.run("STOPVIDEO \"c\"\nWAITVIDEO \"a\""), "WAITVIDEO: Error waiting for video 'a': broken");
}

}  // namespace
}  // namespace vorex
