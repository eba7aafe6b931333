// Finding the patterns, tracks and steps that a program names in a song, and saying why one isn't there.
#pragma once
#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "vorexaudio-protocol/songs.h"
#include "vorexerror/result.h"

namespace vorex {

/// Where in a song something is, as the program wrote it.
struct SongPlace {
    std::string song, pattern;
    std::int64_t index = 0;  // of a track or a step
};

Result<const PatternDefinition*> find_pattern(const SongDefinition& song, const SongPlace& place);
Result<PatternDefinition*> find_pattern(SongDefinition& song, const SongPlace& place);
Result<const TrackDefinition*> find_track(const SongDefinition& song, const SongPlace& place);
Result<TrackDefinition*> find_track(SongDefinition& song, const SongPlace& place);
Result<const ArrangementStep*> find_step(const SongDefinition& song, const SongPlace& place);

/// The song or pattern of that name in any case; a new one under that spelling if there is none.
template <class T>
T& entry_ignore_case(std::map<std::string, T>& table, const std::string& name) {
    const std::string* stored = find_stored_name_ignore_case(table, name);
    return table[stored ? *stored : name];
}

/// The names of all that a step plays: its own pattern, then those alongside.
std::vector<std::string> patterns_of(const ArrangementStep& step);
/// The first of them that the song doesn't have.
std::optional<std::string> missing_pattern(const SongDefinition& song, const ArrangementStep& step);

bool has_generator(const PatternDefinition& pattern);
bool has_generator(const SongDefinition& song);

inline bool is_index(std::int64_t index, std::size_t count) { return index >= 0 && std::size_t(index) < count; }
/// What a message says of the indices that there are; `none` if there are none.
std::string valid_indices(std::size_t count, std::string_view none);

}  // namespace vorex
