// Functions that read a program's songs. They see its edits at once, and need no sound engine.
#include <fmt/format.h>

#include <functional>

#include "vorexcore/builtins/families.h"
#include "vorexcore/builtins/field_values.h"
#include "vorexcore/exec/context.h"
#include "vorexcore/exec/reports.h"
#include "vorexcore/media/sound/music_bank.h"
#include "vorexcore/media/sound/song_parts.h"

namespace vorex {
namespace {

MusicBank& bank_of(const BuiltinCall& call) { return MusicBank::of(call.context.program); }

GameValue refuse(const BuiltinCall& call, std::string_view message) {
    return call.refuse(message, bank_of(call).load_error());
}

/// The first argument names the song.
GameValue read(const BuiltinCall& call, const MusicBank::Look& look) {
    const Result<GameValue> found = bank_of(call).read(call.text(0), look);
    return found ? *found : refuse(call, found.error());
}

// ---- a field, or what a function makes, of the part that the arguments name ----

template <auto field>
GameValue of_song(const BuiltinCall& call) {
    return read(call, [](const SongDefinition& song) { return field_value(std::invoke(field, song)); });
}

template <auto field>
GameValue of_pattern(const BuiltinCall& call) {
    const SongPlace place{display(call[0]), display(call[1])};
    return read(call, [&](const SongDefinition& song) -> Result<GameValue> {
        return field_value(std::invoke(field, *TRY(find_pattern(song, place))));
    });
}

template <auto field>
GameValue of_track(const BuiltinCall& call) {
    const SongPlace place{display(call[0]), display(call[1]), call.integer(2)};
    return read(call, [&](const SongDefinition& song) -> Result<GameValue> {
        return field_value(std::invoke(field, *TRY(find_track(song, place))));
    });
}

template <auto field>
GameValue of_step(const BuiltinCall& call) {
    const SongPlace place{.song = display(call[0]), .index = call.integer(1)};
    return read(call, [&](const SongDefinition& song) -> Result<GameValue> {
        return field_value(std::invoke(field, *TRY(find_step(song, place))));
    });
}

std::uint32_t beats(const SongDefinition& song) { return song.timeSignature[0]; }
std::uint32_t beat_unit(const SongDefinition& song) { return song.timeSignature[1]; }
std::size_t pattern_count(const SongDefinition& song) { return song.patterns.size(); }
std::size_t step_count(const SongDefinition& song) { return song.arrangement.size(); }
std::size_t track_count(const PatternDefinition& pattern) { return pattern.tracks.size(); }
std::string clip_handle(const PatternDefinition& pattern) { return pattern.audio ? pattern.audio->handle : ""; }
int clip_volume(const PatternDefinition& pattern) { return pattern.audio ? pattern.audio->volume : 0; }
std::size_t layer_count(const ArrangementStep& step) { return step.with.size(); }

// ---- names ----

GameValue song_count(const BuiltinCall& call) { return field_value(bank_of(call).song_names().size()); }

GameValue song_exists(const BuiltinCall& call) { return field_value(bank_of(call).contains(call.text(0))); }

GameValue song_name(const BuiltinCall& call) {
    const std::vector<std::string> names = bank_of(call).song_names();
    const std::int64_t index = call.integer(0);
    if (is_index(index, names.size())) return names[index];
    return refuse(call, fmt::format("song index {} is out of range ({})", index,
                                    valid_indices(names.size(), "the music bank is empty")));
}

GameValue pattern_name(const BuiltinCall& call) {
    const SongPlace place{.song = display(call[0]), .index = call.integer(1)};
    return read(call, [&](const SongDefinition& song) -> Result<GameValue> {
        const std::vector<std::string> names = names_sorted_ignore_case(song.patterns);
        if (is_index(place.index, names.size())) return names[place.index];
        return Failure{fmt::format("pattern index {} is out of range for song \"{}\" ({})", place.index, place.song,
                                   valid_indices(names.size(), "the song has no patterns"))};
    });
}

GameValue layer_name(const BuiltinCall& call) {
    const SongPlace place{.song = display(call[0]), .index = call.integer(1)};
    const std::int64_t layer = call.integer(2);
    return read(call, [&](const SongDefinition& song) -> Result<GameValue> {
        const std::vector<std::string>& names = TRY(find_step(song, place))->with;
        if (is_index(layer, names.size())) return names[layer];
        return failure(Report::song_layer_range,
                       {layer, place.index, place.song, valid_indices(names.size(), "the step layers no patterns")});
    });
}

constexpr Builtin rows[] = {
    {"SONGCOUNT", "", song_count, "How many songs the music bank holds.", "Sound"},
    {"SONGNAME$", "index", song_name, "The name of a song by its place among all songs sorted by name, from 0.",
     "Sound"},
    {"MUSICEXISTS", "song", song_exists, "Whether the music bank holds a song of this name.", "Sound", Builtin::YES_NO},
    {"MUSICTEMPO", "song", of_song<&SongDefinition::tempo>, "A song's tempo, in beats a minute.", "Sound"},
    {"MUSICLOOP", "song", of_song<&SongDefinition::loop>, "Whether a song starts again when it ends.", "Sound",
     Builtin::YES_NO},
    {"MUSICBEATS", "song", of_song<beats>, "How many beats a bar of a song has.", "Sound"},
    {"MUSICBEATUNIT", "song", of_song<beat_unit>, "Which note is a beat in a song: 4 for a quarter note.", "Sound"},
    {"MUSICPATTERNCOUNT", "song", of_song<pattern_count>, "How many patterns a song has.", "Sound"},
    {"ARRANGEMENTCOUNT", "song", of_song<step_count>, "How many steps a song's arrangement has.", "Sound"},
    {"MUSICPATTERNNAME$", "song, index", pattern_name,
     "The name of one of a song's patterns by its place among them sorted by name, from 0.", "Sound"},
    {"MUSICPATTERNLENGTH", "song, pattern", of_pattern<&PatternDefinition::length>,
     "How many beats a pattern is set to last, or 0 when it has no length of its own.", "Sound"},
    {"TRACKCOUNT", "song, pattern", of_pattern<track_count>, "How many tracks a pattern has.", "Sound"},
    {"PATTERNAUDIO$", "song, pattern", of_pattern<clip_handle>,
     "The name of the recorded sound under a pattern, or an empty text when it has none.", "Sound"},
    {"PATTERNAUDIOVOLUME", "song, pattern", of_pattern<clip_volume>,
     "How loud the recorded sound under a pattern is, 0 to 100, or 0 when it has none.", "Sound"},
    {"TRACKCHANNEL", "song, pattern, index", of_track<&TrackDefinition::channel>,
     "The channel a track plays on, 1 to 16.", "Sound"},
    {"TRACKINSTRUMENT", "song, pattern, index", of_track<&TrackDefinition::instrument>,
     "The number of the instrument that plays a track.", "Sound"},
    {"TRACKVOLUME", "song, pattern, index", of_track<&TrackDefinition::volume>, "How loud a track is, 0 to 100.",
     "Sound"},
    {"TRACKPAN", "song, pattern, index", of_track<&TrackDefinition::pan>,
     "Where a track sits, from -1 (left) to 1 (right).", "Sound"},
    {"TRACKREPEAT", "song, pattern, index", of_track<&TrackDefinition::repeat>,
     "Whether a track plays its notes again until the pattern ends.", "Sound", Builtin::YES_NO},
    {"TRACKMUTED", "song, pattern, index", of_track<&TrackDefinition::muted>, "Whether a track is muted.", "Sound",
     Builtin::YES_NO},
    {"TRACKSOLOED", "song, pattern, index", of_track<&TrackDefinition::soloed>, "Whether a track is soloed.", "Sound",
     Builtin::YES_NO},
    {"TRACKNOTES$", "song, pattern, index", of_track<&TrackDefinition::notes>, "What a track plays, written in MML.",
     "Sound"},
    {"TRACKNAME$", "song, pattern, index", of_track<&TrackDefinition::name>,
     "A track's name, or an empty text when it has none.", "Sound"},
    {"TRACKGENERATOR$", "song, pattern, index", of_track<&TrackDefinition::generator>,
     "The name of the function that gives a track's notes, or an empty text when it has none.", "Sound"},
    {"ARRANGEMENTPATTERN$", "song, step", of_step<&ArrangementStep::pattern>,
     "The pattern that a step of the arrangement plays.", "Sound"},
    {"ARRANGEMENTREPEAT", "song, step", of_step<&ArrangementStep::repeat>,
     "How many times a step of the arrangement plays its pattern.", "Sound"},
    {"ARRANGEMENTLAYERCOUNT", "song, step", of_step<layer_count>, "How many patterns play alongside a step's own.",
     "Sound"},
    {"ARRANGEMENTLAYER$", "song, step, layer", layer_name,
     "The name of a pattern that plays alongside a step's own, by its place, from 0.", "Sound"},
};

}  // namespace

const std::span<const Builtin> song_builtins = rows;

}  // namespace vorex
