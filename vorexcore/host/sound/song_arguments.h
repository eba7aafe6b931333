// What the statements of songs are given, evaluated and checked before any song is touched.
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "vorexaudio-protocol/songs.h"
#include "vorexcore/host/statement.h"

namespace vorex {

// What isn't given stays as it is.

struct SongChanges {
    std::optional<std::uint32_t> tempo;
    std::optional<bool> loop;
    std::optional<record::Pair<std::uint32_t>> time_signature;

    void apply(SongDefinition& song) const;
};

struct TrackChanges {
    std::optional<std::uint8_t> channel, volume;
    std::optional<std::uint32_t> instrument;
    std::optional<float> pan;
    std::optional<std::string> name, notes, generator;  // a blank generator takes the track's away
    std::optional<bool> repeat;

    void apply(TrackDefinition& track) const;
    TrackDefinition new_track() const;
};

/// `tempo_name` is what a message calls the tempo.
Result<SongChanges> read_song_changes(Call& call, std::string_view tempo_name);
Result<TrackChanges> read_track_changes(Call& call);
/// The tracks, the recording and the length of a PATTERN block.
Result<PatternDefinition> read_pattern(Call& call);
Result<ArrangementStep> read_step(Call& call);

/// A tempo, a length or the like: at least 1. Nothing if it isn't given.
Result<std::optional<std::uint32_t>> read_count(Call& call, Name name, std::string_view what = "value");

}  // namespace vorex
