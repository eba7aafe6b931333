// From a recording to the shapes of a mouth.
#include "vorexcore/media/sound/lipsync.h"

#include <sndfile.h>

#include <cmath>
#include <numbers>
#include <random>

#include "sounding_game.h"

namespace vorex {
namespace {

using namespace testing;

constexpr int rate = 44100, wav = SF_FORMAT_WAV | SF_FORMAT_PCM_16, mp3 = SF_FORMAT_MPEG | SF_FORMAT_MPEG_LAYER_III;
constexpr int formats[] = {wav,
                           mp3,
                           SF_FORMAT_WAV | SF_FORMAT_PCM_24,
                           SF_FORMAT_WAV | SF_FORMAT_FLOAT,
                           SF_FORMAT_WAV | SF_FORMAT_IMA_ADPCM,
                           SF_FORMAT_WAV | SF_FORMAT_MS_ADPCM,
                           SF_FORMAT_OGG | SF_FORMAT_VORBIS,
                           SF_FORMAT_FLAC | SF_FORMAT_PCM_16};

/// A quarter of a second for each letter, of the two tones by which that shape is told.
std::vector<float> speech(std::string_view shapes, double level = 0.3) {
    const std::map<char, std::pair<double, double>> tones = {
        {'X', {0, 0}},       {'A', {750, 1200}}, {'B', {480, 1000}}, {'C', {400, 2200}},
        {'D', {6000, 1000}}, {'E', {520, 1400}}, {'F', {310, 1000}}};
    std::vector<float> samples;
    for (const char shape : shapes)
        for (int i = 0; i < rate / 4; ++i) {
            const double turn = 2 * std::numbers::pi * i / rate;
            const auto [first, second] = tones.at(shape);
            samples.push_back(static_cast<float>(level * (std::sin(first * turn) + std::sin(second * turn) / 4)));
        }
    return samples;
}

std::string file_of(const std::vector<float>& samples, int format = wav, int channels = 1) {
    const ScratchFolder folder;
    SF_INFO info{.samplerate = rate, .channels = channels, .format = format};
    SNDFILE* file = sf_open((folder / "f").c_str(), SFM_WRITE, &info);
    EXPECT_TRUE(file) << sf_strerror(nullptr);
    for (const float sample : samples) sf_writef_float(file, std::vector(channels, sample).data(), 1);
    sf_close(file);
    return file_content(folder / "f");
}

std::string letters(const std::vector<MouthCue>& cues) {
    std::string shapes;
    for (const MouthCue& cue : cues) shapes += cue.shape;
    return shapes;
}

std::string shapes_in(std::string_view file, float sensitivity = 0.5) {
    const auto cues = analyse_lipsync(file, sensitivity);
    return cues ? letters(*cues) : cues.error();
}

TEST(Lipsync, FindsEveryShapeInEveryFormat) {
    const std::vector<float> samples = speech("XABCDEFX");
    for (const int format : formats)
        for (const int channels : {1, 2}) {
            SCOPED_TRACE(Message() << std::hex << format << " with " << channels);
            const auto cues = analyse_lipsync(file_of(samples, format, channels), 0.5);
            ASSERT_TRUE(cues) << cues.error();
            ASSERT_EQ(letters(*cues), "XABCDEFX");
            for (std::size_t i = 0; i < cues->size(); ++i) EXPECT_NEAR((*cues)[i].seconds, i * 0.25, 0.03);
        }
}

TEST(Lipsync, RefusesWhatIsNoRecordingHoweverLarge) {
    const std::vector<float> samples = speech("XABCDEFXABCDEFX");
    std::string noise(1 << 20, '\0');
    std::ranges::generate(noise, [random = std::mt19937(1)]() mutable { return char(random()); });
    // Small numbers of both signs look like the headers of frames, as they do in fonts.
    std::vector<float> hiss(200'000);
    std::ranges::generate(hiss,
                          [random = std::mt19937(1)]() mutable { return float(int(random() % 1000) - 500) / 32768; });
    for (const std::string& file :
         {file_of(samples, SF_FORMAT_AIFF | SF_FORMAT_PCM_16), file_of(samples, SF_FORMAT_RAW | SF_FORMAT_PCM_16),
          file_of(hiss, SF_FORMAT_RAW | SF_FORMAT_PCM_16), noise})
        EXPECT_THAT(shapes_in(file), StartsWith("Failed to detect audio format: "));
}

TEST(Lipsync, OpensTheMouthByItsSensitivity) {
    const std::string quiet = file_of(speech("A", 0.01));
    EXPECT_EQ(shapes_in(quiet, 0.5), "X");
    EXPECT_EQ(shapes_in(quiet, 7), "A");
    EXPECT_EQ(shapes_in(file_of(speech("A")), -1), "X");
}

TEST(Lipsync, KeepsOnlyShapesThatLast) {
    const Example examples[] = {{"AABAA", "A0"},
                                {"XXXCCXXX", "X0"},
                                {"CCXXXAA", "C0X2A5"},
                                {"AAABBCCDDD", "A0D7"},
                                {"AAABCCC", "A0C4"},
                                {"AB", "A0B1"},
                                {"", ""}};
    for (const auto& [shapes, expected] : examples) {
        std::vector<MouthCue> frames;
        for (const char shape : shapes) frames.push_back({static_cast<float>(frames.size()), shape});
        std::string cues;
        for (const MouthCue& cue : smooth_mouth_shapes(frames)) cues += cue.shape + std::to_string(int(cue.seconds));
        EXPECT_EQ(cues, expected);
    }
}

TEST(Lipsync, ReadsOnBehindTheDamageInAnMp3) {
    std::string file = file_of(speech("AAAAAAAACC"), mp3);
    file.replace(file.size() / 4, 1500, 1500, '\x55');
    EXPECT_THAT(shapes_in(file), AllOf(StartsWith("A"), EndsWith("C")));
    const std::string tag("ID3\4\0\0\0\0\0\3abc", 13);
    EXPECT_EQ(shapes_in(tag + file_of(speech("AC"), mp3)), "AC");
}

TEST(Lipsync, TrustsNoHeaderAndWritesNothingToTheLog) {
    std::string boastful = file_of(speech("AC"));
    boastful.replace(boastful.find("data") + 4, 4, "\xF0\xFF\xFF\x7F");
    EXPECT_EQ(shapes_in(boastful), "AC");

    std::mt19937 random(1);
    std::vector<std::string> cut_off;
    internal::CaptureStdout();
    internal::CaptureStderr();
    for (const int format : formats) {
        const std::string whole = file_of(speech("AAAA"), format);
        cut_off.push_back(shapes_in(whole.substr(0, whole.size() * 19 / 20)));
        const std::string brief = file_of(speech("A"), format);
        for (int round = 0; round < 40; ++round) {
            std::string damaged = brief;
            for (int i = 0; i < 3; ++i) damaged[random() % (round % 2 ? 64 : damaged.size())] = char(random());
            shapes_in(damaged);
        }
    }
    EXPECT_EQ(internal::GetCapturedStderr() + internal::GetCapturedStdout(), "");
    cut_off.erase(cut_off.end() - 2);  // so short an Ogg file has all its sound on one page
    EXPECT_THAT(cut_off, Each(StartsWith("A")));
}

TEST(Lipsync, IsAFunctionOfTheServerToo) {
    const Example examples[] = {
        {"LIPSYNC(\"silence\")", "[{TIME: 0, SHAPE$: X}]"},
        {"LIPSYNC(\"brief\")", "[]"},
        {"LIPSYNC(\"quiet\", 1)(0).SHAPE$ + LIPSYNC(\"quiet\", \"1\")(0).SHAPE$", "AX"},
        {"LIPSYNC()", "LIPSYNC: Missing required path argument | Usage: "},
        {"LIPSYNC(\"none\")", "LIPSYNC: Failed to read audio file: "},
        {"LIPSYNC(\"text\")", "LIPSYNC: Failed to detect audio format: "},
        {"LIPSYNC(\"empty\")", "LIPSYNC: No audio samples decoded | Supported formats: WAV, MP3"},
    };
    const std::map<std::string, std::string> files = {{"silence", file_of(speech("X"))},
                                                      {"brief", file_of(std::vector<float>(1023, 1))},
                                                      {"quiet", file_of(speech("A", 0.01))},
                                                      {"text", "Not a sound at all."},
                                                      {"empty", file_of({})}};
    for (const auto& [text, expected] : examples) {
        SoundingGame game(TestBasic::on_server);
        for (const auto& [name, content] : files) game.add_file(name, content);
        EXPECT_THAT(game.values({text}), StartsWith(expected));
    }
}

}  // namespace
}  // namespace vorex
