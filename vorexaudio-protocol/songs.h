// Songs: patterns of tracks, and the order in which they play.
#pragma once
#include "vorexerror/ascii.h"
#include "vorexrecord/record.h"

namespace vorex {

/// A recording that is mixed in under the tracks. `section` and `offset` are seconds.
struct AudioClipDefinition {
    RECORD(AudioClipDefinition)
    std::string handle;
    uint8_t volume = 100;
    float pan = 0;
    std::optional<record::Pair<float>> section;
    bool repeat = false;
    float offset = 0;
};

/// `notes` are MML, unless the game's function `generator` gives them. With `repeat` they fill the pattern.
struct TrackDefinition {
    RECORD(TrackDefinition)
    uint8_t channel = 0;
    uint32_t instrument = 0;
    uint8_t volume = 0;
    float pan = 0;
    std::string notes;
    std::optional<std::string> name;
    bool repeat = false;
    std::optional<std::string> generator;
    bool muted = false, soloed = false;
    std::optional<bool> drumMode;
    std::optional<std::string> drumNote;
};

/// Without a `length` in beats the longest track decides.
struct PatternDefinition {
    RECORD(PatternDefinition)
    std::optional<uint32_t> length;
    std::vector<TrackDefinition> tracks;
    std::optional<AudioClipDefinition> audio;
};

/// The patterns in `with` sound at the same time.
struct ArrangementStep {
    RECORD(ArrangementStep)
    std::string pattern;
    uint32_t repeat = 1;
    std::vector<std::string> with;
};

/// A song goes by its key in the bank; `name` is how the game wrote it.
struct SongDefinition {
    RECORD(SongDefinition)
    std::string name;
    uint32_t tempo = 120;
    bool loop = false;
    record::Pair<uint32_t> timeSignature = {{4, 4}};
    std::map<std::string, PatternDefinition> patterns;
    std::vector<ArrangementStep> arrangement;
    std::optional<uint32_t> gridResolution, drumResolution;
};

/// A `.vbm` file.
struct MusicBankFile {
    RECORD(MusicBankFile)
    std::optional<std::string> version, author, description;
    std::map<std::string, SongDefinition> songs;
};

/// The names under which the song's recordings were loaded, each once.
std::vector<std::string> audio_handles_of_song(const SongDefinition& song);
/// Whether a track anywhere in the song silences all that aren't soloed.
bool song_has_soloed_track(const SongDefinition& song);

// Songs and patterns are found under their names in any ASCII letter case; the exact name comes first.

/// The table's own spelling of a name, or none.
template <class T>
const std::string* find_stored_name_ignore_case(const std::map<std::string, T>& table, std::string_view name) {
    if (const auto exact = table.find(std::string(name)); exact != table.end()) return &exact->first;
    for (const auto& [stored, _] : table)
        if (same_letters(stored, name)) return &stored;
    return nullptr;
}

template <class T>
const T* get_by_name_ignore_case(const std::map<std::string, T>& table, std::string_view name) {
    const auto* stored = find_stored_name_ignore_case(table, name);
    return stored ? &table.at(*stored) : nullptr;
}

void sort_ignoring_case(std::vector<std::string>& names);
template <class T>
std::vector<std::string> names_sorted_ignore_case(const std::map<std::string, T>& table) {
    std::vector<std::string> names;
    for (const auto& [name, _] : table) names.push_back(name);
    return sort_ignoring_case(names), names;
}

}  // namespace vorex
