// Songs: writing, changing and playing them.
#include "vorexcore/ops/table/families.h"
#include "vorexcore/ops/table/shared.h"

namespace vorex::ops::table {
namespace {

// For example, (3, 4) is three quarter-note beats to a bar and (6, 8) is six eighth-note beats.
// music_takes and song_options both use this entry, so its text is kept once.
constexpr OpParam timesig_param{"timesig", K::Coordinate,
                                "How many beats a bar has, and which note is a beat: `(beats, unit)` (`TIMESIG`)."};
constexpr OpParam song_param{"song", K::Text, "The song.", REQUIRED};
constexpr OpParam pattern_param{"pattern", K::Text, "The pattern's name.", REQUIRED};

// The keys of one track record inside music(). track_options offers the same settings to
// create_track and set_track, but calls the first one `track_name` instead of `name`; a new
// setting has to be added to both lists.
constexpr OpParam track_fields[] = {
    {"name", K::Text, "What the track is called."},
    {"channel", K::Number, "The channel it plays on."},
    {"instrument", K::Number, "The instrument that plays it."},
    {"volume", K::Number, "How loud, from 0 to 100."},
    {"pan", K::Number, "Where it sits, from left to right."},
    {"notes", K::Text, "What it plays, written in MML."},
    {"generator", K::Function, "A function that gives the notes, asked again each time the song plays."},
    {"repeat", K::TrueFalse, "Play the notes again until the pattern ends."},
};
// `repeat` is optional, so this is about a value of the wrong kind, not a missing one.
constexpr Refusal track_refusals[] = {
    {other_than<N::repeat, K::TrueFalse>, "music(): a track's repeat is True or False"},
};
// The records are built from the inside out, because each constexpr object must be defined before
// the next one refers to it: tracks and audio clips, then patterns, then music_takes. The {field}
// and {fields} marks in the message stand for the unknown key and the accepted ones.
constexpr RecordSpec track_record{track_fields, "music(): each track is a dict",
                                  "music(): a track has no {field} (it takes {fields})", track_refusals};

// `section` is measured in seconds of the sound, while a pattern's length is in beats, so the two
// can't be compared without the tempo. At 120 beats a minute a section of 0 ... 4 covers 8 beats.
constexpr OpParam audio_fields[] = {
    {"handle", K::Text, "The sound's name."},
    {"volume", K::Number, "How loud, from 0 to 100."},
    {"pan", K::Number, "Where it sits, from left to right."},
    {"section", K::Range, "Only this part of it, `start ... finish`, in seconds."},
    {"repeat", K::TrueFalse, "Play it again until the pattern ends."},
    {"offset", K::Number, "Start this far into the pattern."},
};
constexpr Refusal audio_refusals[] = {
    {other_than<N::section, K::Range>, "music(): an audio clip's section is a range, start ... end, in seconds"},
    {other_than<N::repeat, K::TrueFalse>, "music(): an audio clip's repeat is True or False"},
};
// The final true goes with records that may also be written as a bare name: a clip can be just the
// sound's name, which is what `handle` holds. track_record and pattern_record leave it out, and
// their help offers no such short form.
constexpr RecordSpec audio_record{audio_fields, "music(): each audio clip is a dict",
                                  "music(): a audio clip has no {field} (it takes {fields})", audio_refusals, true};

// `tracks` is a list of records, whereas `audio` is a single value, one clip for the whole
// pattern. That is why their kinds differ although both go through takes_record.
constexpr OpParam pattern_fields[] = {
    {"name", K::Text, "What the pattern is called.", REQUIRED},
    {"length", K::Number, "How many beats the pattern lasts."},
    takes_record("tracks", K::List, track_record, "The tracks that play together."),
    takes_record("audio", K::Value, audio_record, "A recorded sound mixed under the tracks: its name, or a record."),
};
// The name is what arrangement steps use to refer to a pattern, so a pattern without one could not
// be placed in the song.
constexpr Refusal pattern_refusals[] = {
    {none_of<N::name>, "music(): a pattern needs a name"},
    {other_than<N::tracks, K::List>, "music(): a pattern's tracks are a list"},
};
constexpr RecordSpec pattern_record{pattern_fields, "music(): each pattern is a dict",
                                    "music(): a pattern has no {field} (it takes {fields})", pattern_refusals};

// The key is plain `with` here because a record is a dict and its keys are strings. new_step has
// to say `with_`, since Python reserves `with` and it can't be an argument name.
constexpr OpParam step_fields[] = {
    pattern_param,
    {"repeat", K::Number, "How many times it plays."},
    {"with", K::List, "Patterns played alongside it."},
};
constexpr Refusal step_refusals[] = {
    {none_of<N::pattern>, "music(): an arrangement step needs a pattern"},
    {other_than<N::with_, K::List>, "music(): with= is a list of pattern names"},
};
// As with audio_record, the final true goes with the short form: an arrangement may list a
// pattern's name alone instead of a record with `repeat` and `with`.
constexpr RecordSpec step_record{step_fields, "music(): each arrangement step is a dict",
                                 "music(): a arrangement step has no {field} (it takes {fields})", step_refusals, true};

// The settings set_music can change. music_takes lists `tempo` and `loop` again with its own
// wording, so a change to either has to be made in both places.
constexpr OpParam song_options[] = {
    {"tempo", K::Number, "How fast the song goes, in beats a minute (`TEMPO`)."},
    {"loop", K::TrueFalse, "Start the song again when it ends (`LOOP` / `NOLOOP`)."},
    timesig_param,
};

// Every entry is optional, which lets set_track change only what is given. create_track_takes and
// set_track_takes both append this list after the entries that say where the track is.
constexpr OpParam track_options[] = {
    {"channel", K::Number, "The channel it plays on, 1-16 (`CHANNEL`)."},
    {"instrument", K::Number, "The instrument that plays it (`INSTRUMENT`)."},
    {"volume", K::Number, "How loud, from 0 to 100 (`VOLUME`)."},
    {"pan", K::Number, "Where it sits, from -1 (left) to 1 (right) (`PAN`)."},
    {"track_name", K::Text, "What the track is called (`NAME`)."},
    {"notes", K::Text, "What it plays, written in MML (`NOTES`)."},
    {"generator", K::Function,
     "A function that gives the notes, asked again each time the song plays (`GENERATOR`); `\"\"` takes it away."},
    {"repeat", K::TrueFalse, "Play the notes again until the pattern ends (`REPEAT` / `NOREPEAT`)."},
};

// Only `song` is required, because music() also changes an existing song and then needs just the
// parts that differ. With a length of 8 beats, a (4, 4) time signature and a tempo of 120, a
// pattern lasts two bars, or four seconds.
constexpr OpParam music_takes[] = {
    {"song", K::Text, "What the song is called.", REQUIRED},
    {"tempo", K::Number, "How fast the song goes, in beats a minute (`TEMPO`)."},
    {"loop", K::TrueFalse, "Start the song again when it ends (`LOOP`)."},
    timesig_param,
    takes_record("patterns", K::List, pattern_record,
                 "Its patterns: records of `name`, `length` (beats), `tracks` and `audio` (`PATTERN`)."),
    takes_record(
        "arrangement", K::List, step_record,
        "The order the patterns play in: their names, or records of `pattern`, `repeat` and `with` (`ARRANGEMENT`)."),
};
constexpr Refusal music_refuses[] = {{no_pair<N::timesig>, "music(): timesig is (beats, unit)"}};

// joined puts the lists one after the other at compile time, so `song` stays first and the row's 1
// covers it alone.
constexpr auto set_music_takes = joined<OpParam>({song_param}, song_options);
// A song name by itself would change nothing, so it is refused. `loop` is tested with at_all
// because off is a real setting (`NOLOOP`): set_music("a", loop=False) has to pass.
constexpr Refusal set_music_refuses[] = {
    {[](const Given& given) { return !given[N::tempo] && !given.at_all(N::loop) && !given[N::timesig]; },
     "set_music(): give tempo=, loop= or timesig="},
};

// Also the list for apply_music, which likewise needs only a song.
constexpr OpParam delete_music_takes[] = {song_param};

constexpr OpParam create_music_pattern_takes[] = {
    song_param,
    {"pattern", K::Text, "What the pattern is called.", REQUIRED},
    {"length", K::Number, "How many beats it lasts (`LENGTH`)."},
};

// `length` is required here but optional in create_music_pattern_takes: it is the only thing this
// op changes, so a call without it would have no work to do.
constexpr OpParam set_music_pattern_takes[] = {
    song_param,
    pattern_param,
    {"length", K::Number, "How many beats it lasts (`LENGTH`).", REQUIRED},
};

constexpr OpParam delete_music_pattern_takes[] = {song_param, pattern_param};

constexpr auto create_track_takes = joined<OpParam>({song_param, pattern_param}, track_options);

// Song, pattern and index together identify a track. The set, mute and solo lists all start with
// this one, so an entry added or moved here shifts theirs too, along with what the 3 in their rows
// covers.
constexpr OpParam delete_track_takes[] = {
    song_param, pattern_param, {"index", K::Number, "Which track, from 0.", REQUIRED}};

constexpr auto set_track_takes = joined<OpParam>(delete_track_takes, track_options);

// `muted` is optional and outside the row's 3: left out, the op mutes, and only an explicit off
// unmutes. solo_track_takes works the same way with `soloed`.
constexpr auto mute_track_takes =
    joined<OpParam>(delete_track_takes, {{"muted", K::TrueFalse, "Off unmutes it (`UNMUTE`)."}});

constexpr auto solo_track_takes =
    joined<OpParam>(delete_track_takes, {{"soloed", K::TrueFalse, "Off takes it back (`UNSOLO`)."}});

constexpr OpParam set_arrangement_takes[] = {song_param, {"patterns", K::List, "Their names, in order.", REQUIRED}};
// `patterns` is REQUIRED, but an empty list still counts as a value, so it needs this separate
// check.
constexpr Refusal set_arrangement_refuses[] = {
    {[](const Given& given) { return given.empty(N::patterns); }, "set_arrangement(): give at least one pattern"},
};

// Shared by add_arrangement and insert_arrangement, so a step takes the same settings whether it
// is appended or inserted.
constexpr OpParam new_step[] = {
    {"pattern", K::Text, "The pattern it plays.", REQUIRED},
    {"repeat", K::Number, "How many times it plays (`REPEAT`)."},
    {"with_", K::List, "Patterns played alongside it (`WITH`)."},
};

constexpr auto add_arrangement_takes = joined<OpParam>({song_param}, new_step);

// For an arrangement of three steps, 0 to 2 insert before that step and 3 appends. `index` stands
// between `song` and `pattern`, so the row's 3 covers exactly the required entries.
constexpr auto insert_arrangement_takes = joined<OpParam>(
    {song_param,
     {"index", K::Number, "The step it goes before, from 0; the number of steps adds it at the end.", REQUIRED}},
    new_step);

constexpr OpParam delete_arrangement_takes[] = {song_param, {"index", K::Number, "Which step, from 0.", REQUIRED}};

constexpr OpParam loadmusic_takes[] = {
    {"filename", K::Text, "The music bank (.vbm), in the game folder."},
    {"song", K::Text, "Get only this song ready (`SONG`)."},
};

// `loop` has three states: on, off and omitted. Giving it a default here would lose the third,
// which leaves the choice to the song's own setting.
constexpr OpParam playmusic_takes[] = {
    song_param,
    {"loop", K::TrueFalse,
     "Start it again when it ends, or play it once when given off (`LOOP` / `NOLOOP`); omitted, the song's own "
     "setting."},
};

constexpr OpParam fademusic_takes[] = {
    {"direction", K::Text, R"("in" or "out" (`IN` / `OUT`).)", REQUIRED, directions},
    song_param,
    {"duration", K::Number, "How long the fade takes, in seconds.", REQUIRED},
};

constexpr OpParam play_takes[] = {
    {"mml", K::Text, "The tune.", REQUIRED},
    {"background", K::TrueFalse, "Play it in the background instead of waiting (`BACKGROUND`)."},
};

// Ops with the same needs share a list, such as delete_music and apply_music. Those without
// parameters, such as stopmusic, have just a name and help. A list built by joined is passed in
// the same way as a plain array.
constexpr OpSpec rows[] = {
    {{"music",
      "Describe a song, or change one: its tempo and time signature, its patterns, each with the tracks that play "
      "together, and the arrangement they play in.",
      music_takes, 1, music_refuses}},
    {{"set_music", "Change a song's settings: only the ones given.", set_music_takes, 1, set_music_refuses}},
    {{"delete_music", "Remove a song from the music bank.", delete_music_takes, 1}},
    {{"apply_music", "Let the music engine hear a song's changes now.", delete_music_takes, 1}},
    {{"create_music_pattern", "Add an empty pattern to a song.", create_music_pattern_takes, 3}},
    {{"set_music_pattern", "Change how long a pattern lasts.", set_music_pattern_takes, 3}},
    {{"delete_music_pattern", "Remove a pattern from a song, and from its arrangement.", delete_music_pattern_takes,
      2}},
    {{"create_track", "Add a track to a pattern.", create_track_takes, 2}},
    {{"set_track", "Change a track: only what is given.", set_track_takes, 3}},
    {{"delete_track", "Remove a track from a pattern.", delete_track_takes, 3}},
    {{"mute_track", "Mute a track, or, with `muted` off, let it sound again.", mute_track_takes, 3}},
    {{"solo_track", "Solo a track, so only soloed tracks sound, or, with `soloed` off, take that back.",
      solo_track_takes, 3}},
    {{"set_arrangement", "Set the order a song's patterns play in, once each.", set_arrangement_takes, 2,
      set_arrangement_refuses}},
    {{"add_arrangement", "Add a step at the end of a song's arrangement.", add_arrangement_takes, 2}},
    {{"insert_arrangement", "Put a step into a song's arrangement.", insert_arrangement_takes, 3}},
    {{"delete_arrangement", "Remove a step from a song's arrangement.", delete_arrangement_takes, 2}},
    {{"loadmusic", "Load a music bank and get its songs ready, so that they start at once.", loadmusic_takes, 1}},
    {{"playmusic", "Play a song.", playmusic_takes, 1}},
    {{"fademusic", "Fade a song in or out.", fademusic_takes, 3}},
    {{"pausemusic", "Pause the music."}},
    {{"resumemusic", "Go on with the paused music."}},
    {{"stopmusic", "Stop the music."}},
    {{"play", "Play a tune written in MML, and wait until it ends.", play_takes, 1}},
    {{"stop_play", "Stop the tunes that `play` started."}},
};

}  // namespace

// `rows` is in the unnamed namespace, so its name can repeat in the sibling tables without a
// clash. This span stands outside it and is the way to reach the table.
constinit const std::span<const OpSpec> music = rows;

}  // namespace vorex::ops::table
