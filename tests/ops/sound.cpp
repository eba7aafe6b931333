// Every option arrives: sounds, videos, gamepads, songs and instruments.
#include <gtest/gtest.h>

#include <algorithm>

#include "tests/ops/alike.h"
#include "vorexcore/ops/table/families.h"

namespace vorex::ops {
namespace {

// Pairs each script call with the BASIC statement that has to leave the same outcome. Options take
// values that differ from one another where a mix-up is likely, such as LOW 0.25 and HIGH 0.75,
// because two equal values could be swapped without showing. When an option is added to one of
// these calls, it needs a case here with a value that makes its effect visible.
TEST(EveryOption, OfSoundsVideosAndGamepads) {
    // The handles that the cases act on. The file names must be among those that files() in
    // stage.cpp puts into the game; that table holds no MP3, so the tune is loaded from shot.wav
    // too. The cases that load something use the handle "new", which leaves these three as they
    // are.
    const char* scenery = R"(
        NEWIMAGE 4, 4, 1, "dot"
        LOADWAV "shot.wav", "shot" : LOADMP3 "shot.wav", "tune" : LOADVIDEO "film.mp4", "film")";
    // A range and a list both stand for a pair: section=1...2 and section=[1, 2] have to arrive as
    // the same SECTION(1, 2). A keyword passed as a string may be in another case, as "Drag" is
    // for DRAG. An option that is False adds no word where BASIC has none for it, as stop=False
    // shows, but gamepad_button's False has to become OFF. The video cases differ only if the JSON
    // lines that Projector in stage.cpp keeps differ, since no picture is played.
    const Alike cases[] = {
        {"beep()", "BEEP"},
        {"sound(440, 2)", "SOUND 440, 2"},
        {R"(loadwav("shot.wav", "new"))", R"(LOADWAV "shot.wav", "new")"},
        {R"(playwav("shot", 1, 0.5, at=(-1, 0.25)))", R"(PLAYWAV "shot", 1, 0.5 AT (-1, 0.25))"},
        {R"(stopwav("shot"))", R"(STOPWAV "shot")"},
        {R"(free_wav("shot"))", R"(FREE WAV "shot")"},
        {R"(loadmp3("shot.wav", "new"))", R"(LOADMP3 "shot.wav", "new")"},
        {R"(playmp3("tune", True, 0.5, section=1...2, crossfade=0.25, events_on=[1.5, 2]))",
         R"(PLAYMP3 "tune" LOOP VOLUME(0.5) SECTION(1, 2) CROSSFADE(0.25) EVENTSON(1.5, 2))"},
        {R"(playmp3("tune", False, section=[1, 2]))", R"(PLAYMP3 "tune" SECTION(1, 2))"},
        {R"(fademp3("IN", "tune", 2))", R"(FADEMP3 IN "tune" DURATION 2)"},
        {R"(stopmp3("tune"))", R"(STOPMP3 "tune")"},
        {R"(free_mp3("tune"))", R"(FREE MP3 "tune")"},
        {R"(set_audio("tune", volume=0.5, pan=(-1, 0.25)))", R"(SET AUDIO "tune" VOLUME(0.5) PAN(-1, 0.25))"},
        {R"(set_audio("tune", pan=1))", R"(SET AUDIO "tune" PAN(1))"},

        {R"(loadvideo("film.mp4", "new"))", R"(LOADVIDEO "film.mp4", "new")"},
        {R"(playvideo("film", 2, loop=True, mute=True))", R"(PLAYVIDEO "film", 2 LOOP MUTE)"},
        {R"(pausevideo("film"))", R"(PAUSEVIDEO "film")"},
        {R"(resumevideo("film"))", R"(RESUMEVIDEO "film")"},
        {R"(seekvideo("film", 1.5))", R"(SEEKVIDEO "film", 1.5)"},
        {R"(stopvideo("film"))", R"(STOPVIDEO "film")"},
        {R"(waitvideo("film"))", R"(WAITVIDEO "film")"},

        {"rumble(strength=0.5, duration=200, player=1)", "RUMBLE PLAYER 1 STRENGTH 0.5 DURATION 200"},
        {"rumble(low=0.25, high=0.75, duration=200, stop=False)", "RUMBLE LOW 0.25 HIGH 0.75 DURATION 200"},
        {"rumble(stop=True)", "RUMBLE STOP"},
        {"gamepad_on()", "GAMEPAD ON"},
        {"gamepad_off()", "GAMEPAD OFF"},
        {"gamepad_physical_on()", "GAMEPAD PHYSICAL ON"},
        {"gamepad_physical_off()", "GAMEPAD PHYSICAL OFF"},
        {"gamepad_reset()", "GAMEPAD RESET"},
        {R"(gamepad_map("a", "space"))", R"(GAMEPAD MAP "a", "space")"},
        {R"(gamepad_dpad("Drag"))", "GAMEPAD DPAD DRAG"},
        {"gamepad_alpha(0.5)", "GAMEPAD ALPHA 0.5"},
        {R"(gamepad_button("a", False))", R"(GAMEPAD BUTTON "a" OFF)"},
        {R"(gamepad_button("a", at=(0.25, 0.5)))", R"(GAMEPAD BUTTON "a" AT (0.25, 0.5))"},
        {R"(gamepad_setimage("a", "dot"))", R"(GAMEPAD SETIMAGE "a", "dot")"},
    };
    expect_alike(table::media, scenery, cases);
}

// Covers both ways to a song: music(), which turns nested lists and maps into a whole MUSIC block,
// and the calls that change one part of a song that exists. The outcome holds the songs as JSON,
// so a field that goes to the wrong track or pattern shows up there.
TEST(EveryOption, OfSongs) {
    // The verse has two tracks and the arrangement two entries, so a case that names index 1 has a
    // neighbour that it could hit by mistake. The three tracks hold the different notes C, E and
    // G, which tells them apart in the saved song. Notes$ is there to be named as a generator; the
    // cases write that name in capitals.
    const char* scenery = R"(
        FUNCTION Notes$()
            RETURN "CDE"
        END FUNCTION
        LOADWAV "shot.wav", "shot"
        MUSIC "song"
            PATTERN "verse"
                TRACK NOTES "C"
                TRACK NOTES "E"
            END PATTERN
            PATTERN "bass"
                TRACK NOTES "G"
            END PATTERN
            ARRANGEMENT
                PLAY "verse"
                PLAY "bass"
            END ARRANGEMENT
        END MUSIC)";
    // The first case holds the short and the long forms side by side: audio: "shot" means the same
    // as a map with only a handle, and "two" in the arrangement the same as a map with only a
    // pattern. A track's repeat is a flag and becomes a bare REPEAT, while an arrangement entry's
    // repeat is a count, so 2 becomes REPEAT 2. An empty arrangement=[] still writes an empty
    // block. Cases that switch something off, such as muted=False, first switch it on with the
    // third string, or there would be no change to see.
    const Alike cases[] = {
        {R"(music("new", tempo=90, loop=True, timesig=(3, 8), patterns=[
                {name: "one", length: 8, audio: {handle: "shot", volume: 50, pan: 0.5, section: 1...2, repeat: True, offset: 3},
                 tracks: [{name: "lead", channel: 2, instrument: 3, volume: 40, pan: -0.5, notes: "C", repeat: True},
                          {generator: "NOTES$"}]},
                {name: "two", audio: "shot"}],
                arrangement=["two", {pattern: "one", repeat: 2, with: ["two"]}]))",
         R"(MUSIC "new"
                TEMPO 90
                LOOP ON
                TIMESIG 3, 8
                PATTERN "one" LENGTH 8
                    TRACK NAME "lead" CHANNEL 2 INSTRUMENT 3 VOLUME 40 PAN -0.5 NOTES "C" REPEAT
                    TRACK GENERATOR "NOTES$"
                    AUDIO "shot" VOLUME 50 PAN 0.5 SECTION 1, 2 REPEAT OFFSET 3
                END PATTERN
                PATTERN "two"
                    AUDIO "shot"
                END PATTERN
                ARRANGEMENT
                    PLAY "two"
                    PLAY "one" REPEAT 2 WITH "two"
                END ARRANGEMENT
            END MUSIC)"},
        {R"(music("song", arrangement=[]))", "MUSIC \"song\"\nARRANGEMENT\nEND ARRANGEMENT\nEND MUSIC"},
        {R"(set_music("song", tempo=90, timesig=(3, 8), loop=True))", R"(SET MUSIC "song" TEMPO 90 TIMESIG 3, 8 LOOP)"},
        {R"(set_music("song", loop=False))", R"(SET MUSIC "song" NOLOOP)", R"(SET MUSIC "song" LOOP)"},
        {R"(delete_music("song"))", R"(DELETE MUSIC "song")"},
        {R"(apply_music("song"))", R"(APPLY MUSIC "song")"},
        {R"(create_music_pattern("song", "new", 8))", R"(CREATE MUSIC PATTERN "song", "new" LENGTH 8)"},
        {R"(set_music_pattern("song", "bass", 8))", R"(SET MUSIC PATTERN "song", "bass" LENGTH 8)"},
        {R"(delete_music_pattern("song", "bass"))", R"(DELETE MUSIC PATTERN "song", "bass")"},
        {R"(create_track("song", "bass", channel=2, instrument=3, volume=40, pan=-0.5, track_name="lead", notes="D",
                         generator="NOTES$", repeat=True))",
         R"(CREATE TRACK "song", "bass" CHANNEL 2 INSTRUMENT 3 VOLUME 40 PAN -0.5 NAME "lead" NOTES "D" GENERATOR "NOTES$" REPEAT)"},
        {R"(set_track("song", "verse", 1, channel=2, instrument=3, volume=40, pan=-0.5, track_name="lead", notes="D",
                      generator="NOTES$", repeat=True))",
         R"(SET TRACK "song", "verse", 1 CHANNEL 2 INSTRUMENT 3 VOLUME 40 PAN -0.5 NAME "lead" NOTES "D" GENERATOR "NOTES$" REPEAT)"},
        {R"(delete_track("song", "verse", 1))", R"(DELETE TRACK "song", "verse", 1)"},
        {R"(mute_track("song", "verse", 1))", R"(MUTE TRACK "song", "verse", 1)"},
        {R"(mute_track("song", "verse", 1, muted=False))", R"(UNMUTE TRACK "song", "verse", 1)",
         R"(MUTE TRACK "song", "verse", 1)"},
        {R"(solo_track("song", "verse", 1))", R"(SOLO TRACK "song", "verse", 1)"},
        {R"(solo_track("song", "verse", 1, soloed=False))", R"(UNSOLO TRACK "song", "verse", 1)",
         R"(SOLO TRACK "song", "verse", 1)"},
        {R"(set_arrangement("song", ["bass", "verse"]))", R"(SET ARRANGEMENT "song", "bass", "verse")"},
        {R"(add_arrangement("song", "verse", repeat=2, with_=["bass"]))",
         R"(ADD ARRANGEMENT "song", "verse" REPEAT 2 WITH "bass")"},
        {R"(insert_arrangement("song", 1, "verse", repeat=2, with_=["bass"]))",
         R"(INSERT ARRANGEMENT "song", 1, "verse" REPEAT 2 WITH "bass")"},
        {R"(delete_arrangement("song", 1))", R"(DELETE ARRANGEMENT "song", 1)"},
        {R"(loadmusic(song="song"))", R"(LOADMUSIC SONG "song")"},
        {R"(loadmusic("more.vbm"))", R"(LOADMUSIC "more.vbm")", reported("LOADMUSIC: ")},
        {R"(playmusic("song", loop=False))", R"(PLAYMUSIC "song" NOLOOP)"},
        {R"(fademusic("In", "song", 2))", R"(FADEMUSIC IN "song" DURATION 2)"},
        {"pausemusic()", "PAUSEMUSIC"},
        {"resumemusic()", "RESUMEMUSIC"},
        {"stopmusic()", "STOPMUSIC"},
        {R"(play("CDE", background=True))", R"(PLAY BACKGROUND "CDE")"},
        {"stop_play()", "STOP PLAY"},
    };
    expect_alike(table::music, scenery, cases);
}

// Covers the definition of an instrument and the later changes to it. The long option lists are
// written once and pasted into several cases, each time as a script text and a BASIC text that
// must stay in step: an option added to shell or layer has to be added to shell_words or
// layer_words as well.
TEST(EveryOption, OfInstruments) {
    // Instrument 200 has two layers, so that changing or deleting layer 1 leaves another one to
    // compare with. Instrument 201 has none and serves the cases that load or save a single
    // instrument. Number 202 stays free for the case that defines a new one.
    const char* scenery = R"(
        LOADWAV "shot.wav", "shot"
        INSTRUMENT 200
            LAYER SINE
            LAYER NOISE
        END INSTRUMENT
        INSTRUMENT 201
        END INSTRUMENT)";
    // The same words serve the definition and the change.
    const std::string shell = R"(name="Bell", volume=0.5, pan=0.25, percussion=True, fixedfreq=220,
        envelope={attack: 1, decay: 2, sustain: 0.25, release: 4}, filter={type: "notch", cutoff: 900, resonance: 2},
        filterenvelope={attack: 5, decay: 6, sustain: 0.5, release: 7, peak: 8}, vibrato={rate: 1, depth: 2, delay: 3},
        tremolo={rate: 4}, pitchenvelope={from: 2, to: 3, time: 4, absolute: True})";
    // Adjacent literals join without a gap, so a piece that is followed by another must end in its
    // own space; otherwise RELEASE 4 and FILTER would run together. The two full envelopes use
    // different numbers, 1, 2, 0.25, 4 and 5, 6, 0.5, 7, so that one cannot pass for the other.
    const std::string shell_words =
        R"(NAME "Bell" VOLUME 0.5 PAN 0.25 PERCUSSION FIXEDFREQ 220 ENVELOPE ATTACK 1 DECAY 2 SUSTAIN 0.25 RELEASE 4 )"
        "FILTER NOTCH CUTOFF 900 RESONANCE 2 FILTERENVELOPE ATTACK 5 DECAY 6 SUSTAIN 0.5 RELEASE 7 PEAK 8 "
        "VIBRATO RATE 1 DEPTH 2 DELAY 3 TREMOLO RATE 4 PITCHENVELOPE FROM 2 TO 3 TIME 4 ABSOLUTE";
    // Written as call arguments, with an equals sign after each outer name and colons inside the
    // nested maps. fmtarget=0 checks that a zero counts as given and is not dropped as if it were
    // absent. Maps may be partial: fmenvelope={attack: 1} has to set the attack alone.
    const std::string layer =
        R"(wave="pulse", volume=0.5, detune=7, octave=1, duty=0.25, harmonics=[1, 0.5], fmtarget=0,
        fmdepth=2, fmenvelope={attack: 1}, feedback=0.5, pitchenvelope={time: 4},
        sample={path: "shot.wav", basenote: 60, loop: [1, 9], loopmode: "oneshot", pitchmode: "stretch"},
        wavetable={path: "shot.wav", framesize: 64, position: 0.5, morph: "spectral"},
        unison={voices: 3, detune: 9, blend: 0.25, spread: 0.75, phaserandom: 1})";
    // A layer inside instrument() is a map, not an argument list, so this copy gets colons where
    // layer has equals signs: fmdepth=2 becomes fmdepth:2. The replacement touches every equals
    // sign, so no string value in layer may contain one.
    std::string layer_fields = layer;
    std::ranges::replace(layer_fields, '=', ':');
    // A path is a map field in the script, but here it follows SAMPLE or WAVETABLE directly,
    // without a word of its own.
    const std::string layer_words =
        "WAVE PULSE VOLUME 0.5 DETUNE 7 OCTAVE 1 DUTY 0.25 HARMONICS(1, 0.5) FMTARGET 0 FMDEPTH 2 FMENVELOPE ATTACK 1 "
        R"(FEEDBACK 0.5 PITCHENVELOPE TIME 4 SAMPLE "shot.wav" BASENOTE 60 LOOP 1, 9 LOOPMODE ONESHOT PITCHMODE STRETCH )"
        R"(WAVETABLE "shot.wav" FRAMESIZE 64 POSITION 0.5 MORPH SPECTRAL )"
        "UNISON VOICES 3 DETUNE 9 BLEND 0.25 SPREAD 0.75 PHASERANDOM 1";
    // files() holds no more.vbi, so the setup writes it first. Both instruments are then deleted,
    // because otherwise 201 would be in the bank whether or not the load worked. As the case asks
    // for 201 alone, 200 must stay away afterwards.
    const char* saved = "SAVEINSTRUMENTS \"more.vbi\"\nDELETE INSTRUMENT 200 : DELETE INSTRUMENT 201";
    // An empty map in layers stands for a bare LAYER line, while layers=[] defines an instrument
    // without layers. Line breaks separate the parts of an INSTRUMENT block. In setinstrumentwav
    // the layer is a named argument after the handle, but BASIC wants it before the handle. What
    // saveinstruments writes is compared too, since perform() adds saved.json to the state; a save
    // under another name would not be seen there.
    const Alike cases[] = {
        {"instrument(202, " + shell + ", layers=[{}, {" + layer_fields + "}])",
         "INSTRUMENT 202 " + shell_words + "\nLAYER\nLAYER " + layer_words + "\nEND INSTRUMENT"},
        {"instrument(200, volume=0.5, layers=[])", "INSTRUMENT 200 VOLUME 0.5\nEND INSTRUMENT"},
        {"set_instrument(200, " + shell + ")", "SET INSTRUMENT 200 " + shell_words},
        {"set_instrument(200, percussion=False)", "SET INSTRUMENT 200 NOPERCUSSION", "SET INSTRUMENT 200 PERCUSSION"},
        {"delete_instrument(200)", "DELETE INSTRUMENT 200"},
        {"apply_instrument(200)", "APPLY INSTRUMENT 200"},
        {"create_instrument_layer(200, " + layer + ")", "CREATE INSTRUMENT LAYER 200 " + layer_words},
        {"set_instrument_layer(200, 1, " + layer + ")", "SET INSTRUMENT LAYER 200, 1 " + layer_words},
        {"delete_instrument_layer(200, 1)", "DELETE INSTRUMENT LAYER 200, 1"},
        {R"(loadinstruments("more.vbi", instrument=201))", R"(LOADINSTRUMENTS "more.vbi" INSTRUMENT 201)", saved},
        {R"(saveinstruments("saved.json", instrument=201, name="Mine", author="Ann", description="Bells"))",
         R"(SAVEINSTRUMENTS "saved.json" INSTRUMENT 201 NAME "Mine" AUTHOR "Ann" DESCRIPTION "Bells")"},
        {R"(setinstrumentwav(200, "shot", layer=1, basepitch="C4", loop=1...9))",
         R"(SETINSTRUMENTWAV 200, 1, "shot" BASEPITCH "C4" LOOP 1, 9)"},
        {R"(instrumentmode("retro"))", R"(INSTRUMENTMODE "retro")"},
    };
    expect_alike(table::instruments, scenery, cases);
}

}  // namespace
}  // namespace vorex::ops
