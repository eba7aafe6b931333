// Statements that build and change songs. They need no sound engine, so the server runs them, too.
#include <algorithm>

#include "vorexcore/host/families.h"
#include "vorexcore/host/sound/song_arguments.h"
#include "vorexcore/media/sound/music_bank.h"
#include "vorexcore/media/sound/song_hand_over.h"
#include "vorexcore/media/sound/song_parts.h"
#include "vorexerror/ascii.h"

namespace vorex {
namespace {

/// The hint says why the game's own bank isn't there, if it isn't.
void report_failure(Call& call, const Result<>& result, std::string_view name = {}) {
    if (!result) call.refuse(result.error(), MusicBank::of(call.program).load_error(), name);
}

template <Result<> (*handler)(Call&)>
void with_hint(Call& call) {
    report_failure(call, handler(call));
}

SongPlace read_place(Call& call) {
    return {call.text(Name::song), call.text(Name::pattern), call.integer(Name::index)};
}

Result<> edit(Call& call, const SongPlace& place, const MusicBank::Change& change) {
    return MusicBank::of(call.program).edit(place.song, change);
}

// ---- whole songs ----

/// One line of a MUSIC block, or all that a script gave at once.
struct SongLine {
    SongChanges changes;
    std::vector<std::pair<std::string, PatternDefinition>> patterns;
    std::optional<std::vector<ArrangementStep>> arrangement;

    void apply(SongDefinition& song) const {
        changes.apply(song);
        for (const auto& [name, given] : patterns) {
            PatternDefinition& pattern = entry_ignore_case(song.patterns, name);
            pattern = {given.length ? given.length : pattern.length, given.tracks, given.audio};
        }
        if (arrangement) song.arrangement = *arrangement;
    }
};

Result<SongLine> read_line(Call& call) {
    SongLine line;
    line.changes = TRY(read_song_changes(call, "TEMPO"));
    for (Call& block : call.records(Name::patterns)) {
        PatternDefinition pattern = TRY(read_pattern(block));
        line.patterns.emplace_back(block.text(Name::name), std::move(pattern));
    }
    if (call.given(Name::arrangement)) line.arrangement.emplace();
    for (Call& step : call.records(Name::arrangement)) line.arrangement->push_back(TRY(read_step(step)));
    return line;
}

Result<> music(Call& call) {
    const std::string name = call.text(Name::song);
    std::vector<SongLine> lines;
    lines.push_back(TRY(read_line(call)));
    for (Call& line : call.records(Name::lines)) lines.push_back(TRY(read_line(line)));
    return MusicBank::of(call.program).define(name, [&](SongDefinition& song) -> Result<> {
        for (const SongLine& line : lines) line.apply(song);
        for (const ArrangementStep& step : song.arrangement)
            if (const auto missing = missing_pattern(song, step))
                return failure(Report::song_arranges_unknown, {name, *missing});
        return {};
    });
}

Result<> set_music(Call& call) {
    const SongPlace place = read_place(call);
    const SongChanges changes = TRY(read_song_changes(call, "value"));
    return edit(call, place, [&](SongDefinition& song) -> Result<> {
        changes.apply(song);
        return {};
    });
}

Result<> delete_music(Call& call) { return MusicBank::of(call.program).remove(call.text(Name::song)); }

Result<> apply(Call& call) { return apply_music(call.context, call.text(Name::song)); }

// ---- patterns ----

Result<> set_pattern(Call& call) {
    const SongPlace place = read_place(call);
    const auto length = TRY(read_count(call, Name::length, "LENGTH"));
    return edit(call, place, [&](SongDefinition& song) -> Result<> {
        TRY(find_pattern(song, place))->length = length;
        return {};
    });
}

Result<> create_pattern(Call& call) {
    const SongPlace place = read_place(call);
    const auto length = TRY(read_count(call, Name::length));
    return edit(call, place, [&](SongDefinition& song) -> Result<> {
        if (get_by_name_ignore_case(song.patterns, place.pattern))
            return failure(Report::song_pattern_exists, {place.song, place.pattern});
        song.patterns[place.pattern].length = length;
        return {};
    });
}

Result<> delete_pattern(Call& call) {
    const SongPlace place = read_place(call);
    const auto is_it = [&](const std::string& name) { return same_letters(name, place.pattern); };
    return edit(call, place, [&](SongDefinition& song) -> Result<> {
        const std::string* stored = find_stored_name_ignore_case(song.patterns, place.pattern);
        if (!stored) return failure(Report::song_pattern_missing, {place.song, place.pattern, ""});
        song.patterns.erase(song.patterns.find(*stored));
        std::erase_if(song.arrangement, [&](const ArrangementStep& step) { return is_it(step.pattern); });
        for (ArrangementStep& step : song.arrangement) std::erase_if(step.with, is_it);
        return {};
    });
}

// ---- tracks ----

Result<> create_track(Call& call) {
    const SongPlace place = read_place(call);
    const TrackChanges changes = TRY(read_track_changes(call));
    return edit(call, place, [&](SongDefinition& song) -> Result<> {
        TRY(find_pattern(song, place))->tracks.push_back(changes.new_track());
        return {};
    });
}

Result<> set_track(Call& call) {
    const SongPlace place = read_place(call);
    const TrackChanges changes = TRY(read_track_changes(call));
    return edit(call, place, [&](SongDefinition& song) -> Result<> {
        changes.apply(*TRY(find_track(song, place)));
        return {};
    });
}

Result<> delete_track(Call& call) {
    const SongPlace place = read_place(call);
    return edit(call, place, [&](SongDefinition& song) -> Result<> {
        TRY(find_track(song, place));
        auto& tracks = TRY(find_pattern(song, place))->tracks;
        tracks.erase(tracks.begin() + place.index);
        return {};
    });
}

/// MUTE and SOLO; with the option off they are UNMUTE and UNSOLO.
template <Name option, bool TrackDefinition::*flag>
void switch_track(Call& call) {
    const SongPlace place = read_place(call);
    const bool on = call.flag(option, true);
    const Result<> result = edit(call, place, [&](SongDefinition& song) -> Result<> {
        TRY(find_track(song, place))->*flag = on;
        return {};
    });
    report_failure(call, result, (on ? "" : "UN") + std::string(call.statement.name));
}

// ---- the arrangement ----

Result<> check_step(const SongDefinition& song, const std::string& name, const ArrangementStep& step) {
    const auto missing = missing_pattern(song, step);
    if (!missing) return {};
    if (song.patterns.empty()) return failure(Report::song_pattern_missing, {name, *missing, ""});
    return Failure{find_pattern(song, {name, *missing}).error()};
}

Result<> set_arrangement(Call& call) {
    const SongPlace place = read_place(call);
    std::vector<ArrangementStep> steps;
    for (const GameValue& pattern : call.list(Name::patterns)) steps.push_back({display(pattern)});
    return edit(call, place, [&](SongDefinition& song) -> Result<> {
        for (const ArrangementStep& step : steps) TRY(check_step(song, place.song, step));
        song.arrangement = std::move(steps);
        return {};
    });
}

/// At the end, unless it is given an index.
Result<> add_step(Call& call) {
    const SongPlace place{.song = call.text(Name::song), .index = call.integer(Name::index)};
    const ArrangementStep step = TRY(read_step(call));
    const bool appends = !call.given(Name::index);
    return edit(call, place, [&](SongDefinition& song) -> Result<> {
        auto& steps = song.arrangement;
        if (!is_index(place.index, steps.size() + 1))
            return failure(Report::arrangement_index_range,
                           {place.index, place.song, "0 to " + std::to_string(steps.size())});
        TRY(check_step(song, place.song, step));
        steps.insert(appends ? steps.end() : steps.begin() + place.index, step);
        return {};
    });
}

Result<> delete_step(Call& call) {
    const SongPlace place = read_place(call);
    return edit(call, place, [&](SongDefinition& song) -> Result<> {
        TRY(find_step(song, place));
        song.arrangement.erase(song.arrangement.begin() + place.index);
        return {};
    });
}

constexpr Statement rows[] = {
    {"MUSIC", "music", with_hint<music>},
    {"SET MUSIC", "set_music", with_hint<set_music>},
    {"DELETE MUSIC", "delete_music", with_hint<delete_music>},
    {"APPLY MUSIC", "apply_music", with_hint<apply>},
    {"SET MUSIC PATTERN", "set_music_pattern", with_hint<set_pattern>},
    {"CREATE MUSIC PATTERN", "create_music_pattern", with_hint<create_pattern>},
    {"DELETE MUSIC PATTERN", "delete_music_pattern", with_hint<delete_pattern>},
    {"CREATE TRACK", "create_track", with_hint<create_track>},
    {"SET TRACK", "set_track", with_hint<set_track>},
    {"DELETE TRACK", "delete_track", with_hint<delete_track>},
    {"MUTE TRACK", "mute_track", switch_track<Name::muted, &TrackDefinition::muted>},
    {"SOLO TRACK", "solo_track", switch_track<Name::soloed, &TrackDefinition::soloed>},
    {"SET ARRANGEMENT", "set_arrangement", with_hint<set_arrangement>},
    {"ADD ARRANGEMENT", "add_arrangement", with_hint<add_step>},
    {"INSERT ARRANGEMENT", "insert_arrangement", with_hint<add_step>},
    {"DELETE ARRANGEMENT", "delete_arrangement", with_hint<delete_step>},
};

}  // namespace

const std::span<const Statement> song_statements = rows;

}  // namespace vorex
