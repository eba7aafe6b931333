/*
 * Looks up the patterns, tracks and arrangement steps of a song, and words the failures so that
 * they tell what would have been valid. find_track goes through find_pattern first, so a wrong
 * pattern name is reported before a wrong index. The pointers lead into the song itself and hold
 * only while it lives and its parts stay where they are.
 */
#include "vorexcore/media/sound/song_parts.h"

#include <algorithm>
#include <utility>

#include "vorexcore/exec/reports.h"

namespace vorex {

Result<const PatternDefinition*> find_pattern(const SongDefinition& song, const SongPlace& place) {
    if (const auto* pattern = get_by_name_ignore_case(song.patterns, place.pattern)) return pattern;
    const std::string others = song.patterns.empty()
                                   ? "the song has no patterns yet"
                                   : "it has: " + ReportValue(names_sorted_ignore_case(song.patterns)).text;
    return failure(Report::song_pattern_missing, {place.song, place.pattern, " (" + others + ")"});
}

Result<PatternDefinition*> find_pattern(SongDefinition& song, const SongPlace& place) {
    // The cast is sound because the song came in as non-const; the search is thus written only
    // once. find_track does the same.
    return const_cast<PatternDefinition*>(TRY(find_pattern(std::as_const(song), place)));
}

Result<const TrackDefinition*> find_track(const SongDefinition& song, const SongPlace& place) {
    const auto& tracks = TRY(find_pattern(song, place))->tracks;
    if (is_index(place.index, tracks.size())) return &tracks[place.index];
    // One track gets its own wording, as valid_indices would say "0 to 0".
    const std::string valid =
        tracks.size() == 1 ? "the only valid index is 0" : valid_indices(tracks.size(), "the pattern has no tracks");
    return failure(Report::track_index_range, {place.index, place.pattern, place.song, valid});
}

Result<TrackDefinition*> find_track(SongDefinition& song, const SongPlace& place) {
    return const_cast<TrackDefinition*>(TRY(find_track(std::as_const(song), place)));
}

Result<const ArrangementStep*> find_step(const SongDefinition& song, const SongPlace& place) {
    const auto& steps = song.arrangement;
    if (is_index(place.index, steps.size())) return &steps[place.index];
    return failure(Report::arrangement_index_range,
                   {place.index, place.song, valid_indices(steps.size(), "the arrangement is empty")});
}

std::vector<std::string> patterns_of(const ArrangementStep& step) {
    // The step's main pattern comes first, so missing_pattern reports it before those that play
    // along.
    std::vector<std::string> names{step.pattern};
    names.insert(names.end(), step.with.begin(), step.with.end());
    return names;
}

std::optional<std::string> missing_pattern(const SongDefinition& song, const ArrangementStep& step) {
    for (const std::string& name : patterns_of(step))
        if (!get_by_name_ignore_case(song.patterns, name)) return name;
    return {};
}

bool has_generator(const PatternDefinition& pattern) {
    return std::ranges::any_of(pattern.tracks,
                               [](const TrackDefinition& track) { return track.generator.has_value(); });
}

bool has_generator(const SongDefinition& song) {
    return std::ranges::any_of(song.patterns, [](const auto& entry) { return has_generator(entry.second); });
}

std::string valid_indices(std::size_t count, std::string_view none) {
    // 3 gives "valid indices are 0 to 2". 0 must be caught first, since count - 1 would wrap round
    // to a huge number.
    return count == 0 ? std::string(none) : "valid indices are 0 to " + std::to_string(count - 1);
}

}  // namespace vorex
