/*
 * Reads the options of the song statements, checks them and turns them into song, track, pattern
 * and arrangement data. Changes to songs and tracks take two steps: reading fills a set of
 * optionals in which empty means "not given", and apply then writes only the filled ones, so a
 * fault in the options is found before a song or track is touched. A new track is made by applying
 * the same changes to defaults, and patterns build their tracks that way. Nothing here looks up or
 * stores a song; callers get a value or a failure.
 */
#include "vorexcore/host/sound/song_arguments.h"

#include <cmath>

#include "vorexcore/host/sound/handlers.h"
#include "vorexerror/trim.h"

namespace vorex {
namespace {

// Least allowed is 1, so 0 is refused and never stands for "none"; a missing count is read_count's
// affair.
Result<std::uint32_t> count_of(const GameValue& value, std::string_view what) {
    const std::int64_t count = to_i64(value);
    if (count < 1) return failure(Report::music_setting_minimum, {what, 1, count});
    return within_32_bits(count, what);
}

// The cast is exact only while the limits lie within 0 to 255, as those of the callers here do (1
// to 16 and 0 to 100).
Result<std::uint8_t> between(Call& call, Name name, std::int64_t least, std::int64_t most, Report outside) {
    const std::int64_t number = call.integer(name);
    if (number < least || number > most) return failure(outside, {number});
    return static_cast<std::uint8_t>(number);
}

Result<float> read_pan(Call& call, Report outside) {
    const double pan = call.number(Name::pan);
    // Negated so that NaN, for which the comparison is false, is refused as well.
    if (!(std::abs(pan) <= 1)) return failure(outside, {pan});
    return static_cast<float>(pan);
}

/// As infinity it would make the whole song unreadable for the engine.
Result<float> seconds_of(double seconds, std::string_view what) {
    // Tests the narrowed value: 1e39 is finite as a double but too large for a float.
    if (std::isfinite(static_cast<float>(seconds))) return static_cast<float>(seconds);
    return failure(Report::number_out_of_range, {what, seconds});
}

Result<AudioClipDefinition> read_clip(Call& call) {
    AudioClipDefinition clip{.handle = call.text(Name::handle)};
    if (trim(clip.handle).empty()) return failure(Report::music_audio_handle);
    if (call.given(Name::volume)) clip.volume = TRY(between(call, Name::volume, 0, 100, Report::music_audio_volume));
    clip.pan = TRY(read_pan(call, Report::music_audio_pan));
    if (call.given(Name::section)) {
        const auto [first, second] = two_values(call, Name::section);
        const double start = to_f64(first), end = to_f64(second);
        if (start < 0) return failure(Report::music_audio_section_start, {start});
        // Also catches a NaN on either side, which the test for a negative start lets through.
        if (!(start < end)) return failure(Report::music_audio_section_end, {start, end});
        // Only the end needs the range check, since the start lies between 0 and the end.
        const float last = TRY(seconds_of(end, "AUDIO SECTION end"));
        clip.section = {{static_cast<float>(start), last}};
    }
    clip.repeat = call.flag(Name::repeat);
    const double offset = call.number(Name::offset);
    if (offset < 0) return failure(Report::music_audio_offset, {offset});
    // A NaN offset passes the comparison above and is refused here.
    clip.offset = TRY(seconds_of(offset, "AUDIO OFFSET"));
    return clip;
}

}  // namespace

Result<std::optional<std::uint32_t>> read_count(Call& call, Name name, std::string_view what) {
    const auto value = call.value(name);
    if (!value) return std::nullopt;
    return TRY(count_of(*value, what));
}

// tempo_name only words the report, so each statement can call the tempo what its own option is
// called.
Result<SongChanges> read_song_changes(Call& call, std::string_view tempo_name) {
    SongChanges changes;
    changes.tempo = TRY(read_count(call, Name::tempo, tempo_name));
    if (call.given(Name::timesig)) {
        const auto [first, second] = two_values(call, Name::timesig);
        const std::uint32_t beats = TRY(count_of(first, "TIMESIG beats")), unit = TRY(count_of(second, "TIMESIG unit"));
        // Set as a pair after both parts have passed, so there is never a beat count without its
        // unit.
        changes.time_signature = {{beats, unit}};
    }
    if (call.given(Name::loop)) changes.loop = call.flag(Name::loop);
    return changes;
}

void SongChanges::apply(SongDefinition& song) const {
    song.tempo = tempo.value_or(song.tempo);
    song.loop = loop.value_or(song.loop);
    song.timeSignature = time_signature.value_or(song.timeSignature);
}

Result<TrackChanges> read_track_changes(Call& call) {
    TrackChanges changes;
    if (call.given(Name::channel))
        changes.channel = TRY(between(call, Name::channel, 1, 16, Report::track_channel_range));
    if (call.given(Name::instrument)) {
        // Read in 64 bits and checked for its sign first, so a negative number gets the track's
        // own report.
        const std::int64_t number = call.integer(Name::instrument);
        if (number < 0) return failure(Report::track_instrument_range, {number});
        changes.instrument = TRY(within_32_bits(number, "INSTRUMENT"));
    }
    if (call.given(Name::volume)) changes.volume = TRY(between(call, Name::volume, 0, 100, Report::track_volume_range));
    if (call.given(Name::pan)) changes.pan = TRY(read_pan(call, Report::track_pan_range));
    // A script's record of a track says `name`.
    changes.name = optional_text(call, call.given(Name::track_name) ? Name::track_name : Name::name);
    changes.notes = optional_text(call, Name::notes);
    changes.generator = optional_text(call, Name::generator);
    if (call.given(Name::repeat)) changes.repeat = call.flag(Name::repeat);
    return changes;
}

void TrackChanges::apply(TrackDefinition& track) const {
    track.channel = channel.value_or(track.channel);
    track.instrument = instrument.value_or(track.instrument);
    track.volume = volume.value_or(track.volume);
    track.pan = pan.value_or(track.pan);
    track.repeat = repeat.value_or(track.repeat);
    // The track's name is optional itself, so an empty change must be skipped or it would erase
    // the name.
    if (name) track.name = name;
    if (notes) track.notes = *notes;
    // A blank text takes the generator off the track; a missing option leaves it as it is.
    if (generator) track.generator = trim(*generator).empty() ? std::nullopt : generator;
}

// Channel 1 and volume 80 hold unless the changes name others.
TrackDefinition TrackChanges::new_track() const {
    TrackDefinition track{.channel = 1, .volume = 80};
    apply(track);
    return track;
}

Result<PatternDefinition> read_pattern(Call& call) {
    PatternDefinition pattern;
    for (Call& track : call.records(Name::tracks)) pattern.tracks.push_back(TRY(read_track_changes(track)).new_track());
    // A pattern has room for one clip, so a later record replaces an earlier one, though each is
    // still checked.
    for (Call& clip : call.records(Name::audio)) pattern.audio = TRY(read_clip(clip));
    pattern.length = TRY(read_count(call, Name::length));
    return pattern;
}

Result<ArrangementStep> read_step(Call& call) {
    ArrangementStep step{.pattern = call.text(Name::pattern)};
    // A missing REPEAT means once; a given 0 is refused by count_of.
    step.repeat = TRY(read_count(call, Name::repeat, "REPEAT")).value_or(1);
    // As an option of a script it ends in _, since `with` is a keyword there.
    for (const GameValue& other : call.list(call.given(Name::with_list) ? Name::with_list : Name::with_))
        step.with.push_back(display(other));
    return step;
}

}  // namespace vorex
