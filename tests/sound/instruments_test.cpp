// Defining, reading, loading and saving instruments.
#include "sounding_game.h"
#include "vorexaudio-protocol/commands.h"

namespace vorex {
namespace {

using namespace testing;
using C = AudioCommand;

// Reads the program's own bank, not what was sent to the engine, so it shows a change even before
// a note is played.
std::string stored(SoundingGame& game, int number) {
    const auto instrument = InstrumentBank::of(game.program).find(number);
    return instrument ? record::to_json(*instrument) : "none";
}

/// The instruments that were sent one by one, as "number name;".
std::string delivered(SoundingGame& game) {
    // A definition that can't be read back fails the test here; the names of the rest are still
    // gathered.
    std::string all;
    for (const auto& load : game.heard_of<C::LoadInstrument>()) {
        InstrumentDefinition instrument;
        EXPECT_EQ(record::read_json(load.definition, instrument), std::nullopt);
        all += std::to_string(load.number) + ' ' + instrument.name + ';';
    }
    return all;
}

// Keys are text, as in a real file, so a case can write "+90" or the malformed "7a". Apart from
// its name each instrument is a fresh default one.
std::string bank_file(std::initializer_list<std::pair<std::string, std::string>> names) {
    InstrumentBankFile file{.name = "pack", .author = "Ann"};
    for (const auto& [key, name] : names) (file.instruments[key] = new_instrument()).name = name;
    return record::to_json(file);
}

// Uses nearly every setting, and some traps. VOLUME occurs twice in the first layer and the later
// 0.75 holds; waveform names are taken whatever their case or surrounding spaces; FMTARGET 1
// points to a layer that is defined only further down. Number 70 lies beyond the built-in 0 to 66.
const std::string bell = R"(
INSTRUMENT 70 NAME "Bell" VOLUME 0.5
  PAN -1 PERCUSSION FIXEDFREQ 440
  ENVELOPE ATTACK 1 DECAY 2 SUSTAIN 3 RELEASE 4
  FILTER Notch CUTOFF 800 RESONANCE 2
  FILTERENVELOPE ATTACK 5 DECAY 6 SUSTAIN 7 RELEASE 8 PEAK 9
  VIBRATO RATE 1 DEPTH 2 DELAY 3
  TREMOLO DEPTH 8
  PITCHENVELOPE FROM 2 TO 3 TIME 4 ABSOLUTE
  LAYER Custom VOLUME 1 DETUNE 2 OCTAVE 3 DUTY 0.25
    VOLUME 0.75 HARMONICS(1, 0.5)
    FMTARGET 1 FMDEPTH 4 FEEDBACK 5
    FMENVELOPE ATTACK 6
    PITCHENVELOPE TO 7
  END LAYER
  LAYER " sine " SAMPLE "a.wav" BASENOTE 48 LOOP(1, 2) LOOPMODE ONESHOT PITCHMODE STRETCH
    WAVETABLE "b.wav" FRAMESIZE 256 POSITION 0.5 MORPH SPECTRAL
    UNISON VOICES 3 DETUNE 4 BLEND 5 SPREAD 6 PHASERANDOM 7
  END LAYER
END INSTRUMENT
)";

// Parts that were named but not filled in get defaults: the tremolo's rate is 5.0, and
// PITCHENVELOPE TO 7 starts at 1.0 and takes 0.1. What was not named is left out, such as the
// second layer's duty cycle.
const std::string bell_json =
    R"({"name":"Bell","layers":[{"wave":"custom","volume":0.75,"detune":2.0,"octave":3.0,"dutyCycle":0.25,)"
    R"("harmonics":[1.0,0.5],"pitchEnvelope":{"start":1.0,"end":7.0,"time":0.1},"fmTarget":1,"fmDepth":4.0,)"
    R"("feedback":5.0,"fmEnvelope":{"attack":6.0,"decay":0.1,"sustain":0.7,"release":0.2}},{"wave":"sine","volume":1.0,)"
    R"("detune":0.0,"octave":0.0,"sample":{"wavPath":"a.wav","baseNote":48,"loopPoints":[1,2],"loopMode":"oneShot",)"
    R"("pitchMode":"stretch"},"wavetable":{"source":{"wav":{"wavPath":"b.wav"}},"frameSize":256,"position":0.5,)"
    R"("unison":{"voices":3,"detuneCents":4.0,"blend":5.0,"stereoSpread":6.0,"phaseRandom":7.0},"morph":"spectral"}}],)"
    R"("envelope":{"attack":1.0,"decay":2.0,"sustain":3.0,"release":4.0},"filter":{"type":"notch","cutoff":800.0,)"
    R"("resonance":2.0,"envelope":{"attack":5.0,"decay":6.0,"sustain":7.0,"release":8.0,"peak":9.0}},)"
    R"("vibrato":{"type":"vibrato","rate":1.0,"depth":2.0,"delay":3.0},"tremolo":{"type":"tremolo","rate":5.0,)"
    R"("depth":8.0},"pitchEnvelope":{"start":2.0,"end":3.0,"time":4.0,"absolute":true},"volume":0.5,"pan":-1.0,)"
    R"("percussion":true,"fixedFrequency":440.0})";

// The definition is run twice to show that the second replaces the first instead of adding layers
// to it. Only "a.wav" travels with the command, as a data URL, because "b.wav" was never put into
// the game.
TEST(Instruments, TakeEverySettingAndBringTheirFilesAlong) {
    SoundingGame game;
    game.add_file("a.wav", "abc");
    ASSERT_EQ(game.run(bell + bell + "APPLY INSTRUMENT 70"), "");
    EXPECT_THAT(
        game.heard_of<C::LoadInstrument>(),
        ElementsAre(FieldsAre(70, bell_json, ElementsAre(FieldsAre("a.wav", "data:audio/wav;base64,YWJj", _)))));
    EXPECT_EQ(game.values({"INSTRUMENTNAME$(70)", "INSTRUMENTVOLUME(70)", "INSTRUMENTPAN(70)",
                           "INSTRUMENTPERCUSSION(70)", "INSTRUMENTATTACK(70)", "INSTRUMENTDECAY(70)",
                           "INSTRUMENTSUSTAIN(70)", "INSTRUMENTRELEASE(70)", "INSTRUMENTLAYERCOUNT(70)"}),
              "Bell 0.5 -1 1 1 2 3 4 2");
    const auto layer = [&](const std::string& of) {
        return game.values({"LAYERWAVE$" + of, "LAYERVOLUME" + of, "LAYERDETUNE" + of, "LAYEROCTAVE" + of,
                            "LAYERDUTY" + of, "LAYERFMTARGET" + of, "LAYERFMDEPTH" + of, "LAYERFEEDBACK" + of,
                            "LAYERSAMPLE$" + of, "LAYERBASENOTE" + of});
    };
    // The two spaces near the end enclose an empty sample path. In the second layer, -1 is how an
    // absent FMTARGET reads.
    EXPECT_EQ(layer("(70, 0)"), "custom 0.75 2 3 0.25 1 4 5  0");
    EXPECT_EQ(layer("(70, 1)"), "sine 1 0 0 0 -1 0 0 a.wav 48");
}

// The bank file is found without being asked for. "+90" is read as 90 and "7a" is dropped without
// harm to the others, leaving 5 and 90, so index 1 gives 90. The last number is 2^32 + 5 and must
// not wrap round to the existing instrument 5.
TEST(Instruments, AreReadOnTheServer) {
    SoundingGame game(TestBasic::on_server);
    game.add_file("instruments.vbi", bank_file({{"+90", "a"}, {"5", "b"}, {"7a", "c"}}));
    EXPECT_EQ(game.values({"INSTRUMENTNAME$(30)", "INSTRUMENTNAME$(5)", "CUSTOMINSTRUMENTCOUNT()",
                           "CUSTOMINSTRUMENTNUMBER(1)", "INSTRUMENTEXISTS(66)", "INSTRUMENTEXISTS(67)",
                           "INSTRUMENTEXISTS(-1)", "INSTRUMENTEXISTS(4294967301)"}),
              "Kick Drum b 2 90 1 0 0 0");
    // The fault about a missing instrument also tells of the key that was dropped, as that may be
    // the reason why it is missing.
    EXPECT_THAT(game.values({"INSTRUMENTPAN(67)"}), AllOf(StartsWith("INSTRUMENTPAN: there is no instrument 67. "),
                                                          HasSubstr("| instrument key \"7a\" is not")));
}

// Each case starts from a built-in instrument and looks for one piece of its JSON. A second
// ENVELOPE starts from the defaults again, so the DECAY 9 before it is lost and 0.1 is back.
// Naming one part of a filter envelope, or just UNISON, creates the filter or wavetable around it.
TEST(Instruments, ChangeOnlyWhereAStatementSays) {
    const Example examples[] = {
        {"INSTRUMENT 0\nENVELOPE DECAY 9\nENVELOPE ATTACK 0.3\nEND INSTRUMENT",
         R"("wave":"sine","volume":1.0,"detune":0.0,"octave":0.0}],"envelope":{"attack":0.3,"decay":0.1,)"},
        {"SET INSTRUMENT 0 FILTERENVELOPE PEAK 2",
         R"({"type":"lowpass","cutoff":20000.0,"resonance":0.7,"envelope":{"attack":0.01,"decay":0.1,"sustain":1.0,)"
         R"("release":0.1,"peak":2.0}})"},
        {"SET INSTRUMENT 0 PERCUSSION\nSET INSTRUMENT 0 PERCUSSION(0.5)", R"("percussion":false)"},
        {"SET INSTRUMENT 0 NAME \"x\"\nDELETE INSTRUMENT 0", "Basic Beep"},
        {"a = [1, 2]\nSET INSTRUMENT LAYER 0, 0 HARMONICS(a)", R"("harmonics":[1.0,2.0])"},
        {"SET INSTRUMENT LAYER 0, 0 UNISON VOICES 3",
         R"({"source":{"wav":{"wavPath":""}},"frameSize":2048,"position":0.0,"unison":{"voices":3,"detuneCents":0.0,"blend":0.5,)"},
        {"SET INSTRUMENT LAYER 0, 0 SAMPLE \"a\" WAVETABLE \"b\"\nSET INSTRUMENT LAYER 0, 0 SAMPLE \"\" WAVETABLE \"\"",
         R"("octave":0.0}],)"},
        {"CREATE INSTRUMENT LAYER 0 FMTARGET 0\nSET INSTRUMENT LAYER 0, 1 FMTARGET(-1)",
         R"(},{"wave":"square","volume":1.0,"detune":0.0,"octave":0.0}])"},
        {"CREATE INSTRUMENT LAYER 0 NOISE\nDELETE INSTRUMENT LAYER 0, 0", R"("layers":[{"wave":"noise")"},
    };
    // Deleting a built-in instrument undoes its changes and doesn't remove it. An empty SAMPLE or
    // WAVETABLE takes that part out of the layer, as FMTARGET(-1) does with the target.
    for (const auto& [text, expected] : examples) {
        SoundingGame game;
        // A fresh game for each case, or changes to instrument 0 would carry over into the next.
        EXPECT_EQ(game.run(text), "");
        EXPECT_THAT(stored(game, 0), HasSubstr(expected)) << text;
    }
}

TEST(Instruments, StayAsTheyWereAfterAFault) {
    // Begins with a valid change on purpose: if settings were applied one by one, the volume would
    // already be 0 when the bad one after it fails.
    const std::string layer = "SET INSTRUMENT LAYER 70, 1 VOLUME 0 ";
    // 4294967366 is 2^32 + 70, which would hit the bell if it were cut to 32 bits. Removing layer
    // 1 is refused because layer 0 has it as its FMTARGET and would be left pointing at nothing.
    // The pack holds another instrument 70, which must not slip in when instrument 40 is asked for
    // and not found.
    const Example examples[] = {
        {"SET INSTRUMENT -1 VOLUME 1", "SET INSTRUMENT: instrument number must be 0 or greater (got -1)"},
        {"SET INSTRUMENT 4294967366 VOLUME 1", "instrument number 4294967366 is out of range"},
        {"APPLY INSTRUMENT 100",
         "APPLY INSTRUMENT: there is no instrument 100. Built-in instruments are 0 to 66; define"},
        {"DELETE INSTRUMENT 5",
         "instrument 5 was never defined or changed by this program, so there is nothing to delete"},
        {"CREATE INSTRUMENT LAYER 100 \"sinus\"",
         "\"sinus\" is not a waveform. Valid values: sine, square, triangle, sawtooth, pulse, noise, custom"},
        {layer + "LOOPMODE \"x\"", "\"x\" is not a loop mode. Valid values: auto, oneshot, manual"},
        {layer + "FMTARGET(-2)", "FMTARGET must be a layer index"},
        {layer + "FMTARGET 2",
         "instrument 70 layer 1 has FMTARGET(2), but the instrument has 2 layer(s) (valid targets"},
        {layer + "FMTARGET 1", "instrument 70 layer 1 has FMTARGET(1) pointing at itself; use FEEDBACK"},
        {layer + "BASENOTE 128", "BASENOTE must be a MIDI note 0 to 127 (got 128)"},
        {layer + "LOOP(100, 100)", "LOOP end (100) must be after LOOP start (100)"},
        {layer + "LOOP(-1, 5)", "LOOP points are sample frames and cannot be negative"},
        {layer + "LOOP(0, 4294967296)", "LOOP end 4294967296 is out of range"},
        {layer + "FRAMESIZE 0", "FRAMESIZE must be greater than 0 (got 0)"},
        {layer + "UNISON VOICES 17", "UNISON VOICES must be 1 to 16 (got 17)"},
        {"DELETE INSTRUMENT LAYER 70, 3",
         "instrument 70 has no layer 3 (it has 2 layer(s), so valid indices are 0 to 1)"},
        {"DELETE INSTRUMENT LAYER 70, 1", "(valid targets are 0 to 0). Removing layer 1 shifted the layers after it"},
        {"DELETE INSTRUMENT LAYER 40, 0", "instrument 40 has only one layer"},
        {"SETINSTRUMENTWAV 70, 2, \"a\"", "SETINSTRUMENTWAV: instrument 70 has no layer 2"},
        {"SETINSTRUMENTWAV 256, \"a\"", "instrument number must be 0–255 (got 256)"},
        {"LOADINSTRUMENTS \"none\"", "could not read none: "},
        {"LOADINSTRUMENTS \"bad\"", "LOADINSTRUMENTS: bad could not be read: "},
        {"LOADINSTRUMENTS \"pack\" INSTRUMENT 40", "pack does not contain instrument 40"},
        {"SAVEINSTRUMENTS \"f\" INSTRUMENT 5", "so there is nothing to save"},
        {"x = LAYERWAVE$(70, -1)", "LAYERWAVE$: instrument 70 has no layer -1"},
        {"x = CUSTOMINSTRUMENTNUMBER(1)", "index 1 is out of range (valid indices are 0 to 0)"},
    };
    for (const auto& [text, expected] : examples) {
        SoundingGame game;
        game.add_file("bad", "{");
        game.add_file("pack", bank_file({{"70", "other"}}));
        // The bell is defined in the same run as the faulty statement, so it must outlast the
        // failure. The message has to stay on one line.
        EXPECT_THAT(game.run(bell + text), AllOf(HasSubstr(expected), Not(HasSubstr("\n"))));
        EXPECT_EQ(stored(game, 70), bell_json) << text;
        // Nothing may have gone to the engine either, not even the valid bell: it is sent when a
        // note or APPLY needs it.
        EXPECT_EQ(game.heard(), "") << text;
    }
}

TEST(Instruments, ReachTheEngineBeforeTheNextNoteIfItLacksThem) {
    SoundingGame game;
    game.add_file("instruments.vbi", bank_file({{"70", "own"}}));
    game.add_file("pack.vbi", bank_file({{"80", "a"}, {"81", "b"}}));
    // The steps share one game and build on each other. Instruments that the engine has from a
    // whole file are not sent singly, and a change that leaves the definition equal sends nothing.
    // Changes go out by number, 5 before 70, though 70 was changed first. Deleting 5 sends the
    // built-in one to replace the changed one.
    const Example steps[] = {
        {"LOADINSTRUMENTS", ""},
        {"SET INSTRUMENT 70 NAME \"own\"", ""},
        {"SET INSTRUMENT 70 NAME \"x\"\nSET INSTRUMENT 5 NAME \"y\"", "5 y;70 x;"},
        {"DELETE INSTRUMENT 5", "5 Sawtooth;"},
        {"LOADINSTRUMENTS \"pack.vbi\" INSTRUMENT 81", "81 b;"},
        {"SET INSTRUMENT 6 NAME \"edited\"\nLOADINSTRUMENTS \"pack.vbi\"", "6 edited;"},
        {"SET INSTRUMENT 80 NAME \"mine\"", "80 mine;"},
        {"LOADINSTRUMENTS \"pack.vbi\"", "80 mine;"},  // the file has just put the old one back into the engine
    };
    for (const auto& [text, expected] : steps) {
        // The note is what brings out the pending changes; without PLAY the steps that only edit
        // would deliver nothing.
        EXPECT_EQ(game.run(text + "\nPLAY \"c\""), "");
        EXPECT_EQ(delivered(game), expected) << text;
    }
}

TEST(Instruments, PlayALoadedSoundAtItsNote) {
    // Octaves count from C-1 as 0, so C4 is 12 * 5 = 60 and F#+2 is 36 + 6 = 42. Case and outer
    // spaces don't matter, and fractions are cut off. Whatever can't be read, lacks its octave or
    // exceeds 127 becomes 69: A9 would be 129.
    const std::pair<std::string, int> notes[] = {{"\"C4\"", 60},  {"\" bb3 \"", 58}, {"\"C-1\"", 0}, {"\"F#+2\"", 42},
                                                 {"\"G9\"", 127}, {"\"A9\"", 69},    {"\"C\"", 69},  {"\"H4\"", 69},
                                                 {"12.5", 12},    {"128", 69}};
    for (const auto& [written, note] : notes) {
        SoundingGame game;
        EXPECT_EQ(game.run("SETINSTRUMENTWAV 200, \"a\" BASEPITCH " + written), "");
        EXPECT_EQ(game.heard_of<C::SetInstrumentWav>().at(0).base_note, note) << written;
    }
    SoundingGame game;
    // The negative start becomes 0 here, whereas LOOP in an instrument's definition refuses it.
    // The engine gets the handle in capitals, while LAYERSAMPLE$ gives it back as written.
    EXPECT_EQ(game.run("SETINSTRUMENTWAV 30, 1, \"hit\" LOOP -5, 200"), "");
    EXPECT_EQ(game.heard(), R"({"cmd":"SetInstrumentWav","instrument":30,"layer":1,"wav_handle":"HIT","base_note":69,)"
                            R"("loop_behavior":{"mode":"manual","start":0,"end":200},"pitch_mode":"resample"})");
    EXPECT_EQ(game.values({"LAYERSAMPLE$(30, 0)", "LAYERSAMPLE$(30, 1)"}), " hit");
    // A handle means something only within this run, so a layer that has no file behind its handle
    // can't be saved.
    EXPECT_THAT(game.run("SAVEINSTRUMENTS \"f\""), HasSubstr("instrument 30 layer 1 plays a sample with no file"));
}

// Saving puts the file's path where the sample's handle was, which is what lets another run find
// it. "Hit" matches the handle "hit" whatever its case.
TEST(Instruments, AreSavedSoThatAnotherRunLoadsThem) {
    EXPECT_EQ(SoundingGame().run("SAVEINSTRUMENTS \"f\""), "SAVEINSTRUMENTS: nothing to save");
    SoundingGame game, next;
    // Its instruments are none, but its name and author serve as defaults: the second save keeps
    // "pack" and replaces the author Ann with Bob.
    game.add_file("instruments.vbi", bank_file({}));
    game.add_file("hit.wav", "abc");
    ASSERT_EQ(game.run(bell + R"(
LOADWAV "hit.wav", "hit"
SETINSTRUMENTWAV 1, "Hit"
SAVEINSTRUMENTS "all.vbi" NAME "mine"
SAVEINSTRUMENTS "one.vbi" INSTRUMENT 1 AUTHOR "Bob" DESCRIPTION "d")"),
              "");
    EXPECT_THAT(game.file("one.vbi"),
                AllOf(StartsWith("{\n  \"name\": \"pack\",\n  \"version\": \"1.0\",\n  \"author\": \"Bob\",\n"),
                      HasSubstr("hit.wav"), Not(HasSubstr("wavHandle")), Not(HasSubstr("Bell"))));
    // The saved file takes the place of the one that a run reads unasked, and the bell has to come
    // back from it with every setting unchanged.
    next.add_file("instruments.vbi", game.file("all.vbi"));
    EXPECT_EQ(stored(next, 70), bell_json);
}

}  // namespace
}  // namespace vorex
