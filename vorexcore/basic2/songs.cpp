// MUSIC blocks.
#include <fmt/format.h>

#include "vorexcore/basic2/game_calls.h"
#include "vorexcore/basic2/records.h"
#include "vorexcore/basic2/runner.h"
#include "vorexcore/value/array.h"
#include "vorexcore/value/object.h"

namespace vorex::basic2 {
namespace {

using Keys = std::initializer_list<const char*>;

/// An object of those fields that were given.
GameValue build_song(Basic2Host& host, const BlockRecord& record, Keys keys) {
    std::vector<Object::Field> fields;
    for (const char* key : keys) {
        const Value value = record[key];
        if (value.is_function())
            fields.emplace_back(key, host.callable_name(value));
        else if (!value.is_nothing())
            fields.emplace_back(key, converted(value, fmt::format("a song's `{}`", key)));
    }
    return make_object(std::move(fields));
}

GameValue build_each(Basic2Host& host, const std::vector<BlockRecord>& records, Keys keys) {
    std::vector<GameValue> built;
    for (const BlockRecord& record : records) built.push_back(build_song(host, record, keys));
    return make_list(std::move(built));
}

GameValue build_pattern(Basic2Host& host, const BlockRecord& pattern) {
    const GameValue tracks =
        build_each(host, pattern.records("tracks", "a TRACK"),
                   {"channel", "instrument", "volume", "pan", "name", "notes", "generator", "repeat"});
    const GameValue built = build_song(host, pattern, {"name", "length"});
    built.as<Object>().set("tracks", tracks);
    if (pattern.has("audio"))
        built.as<Object>().set("audio", build_song(host, {pattern["audio"], "an AUDIO line"},
                                                   {"handle", "volume", "pan", "section", "repeat", "offset"}));
    return built;
}

Value end_music(HostCall& call) {
    static const ops::OpSpec& operation = *ops::find_op("music");
    Basic2Host& host = Runner::of(call).host;
    const BlockRecord song(call[0], "a song");
    ops::OpArgs arguments(operation);
    if (song["loop"].is(Kind::integer)) arguments.set_named("loop", song["loop"].integer());
    if (song.has("tempo")) arguments.set_named("tempo", converted_or(song["tempo"], "TEMPO is a number"));
    if (song.has("timesig")) {
        const GameValue timesig = record_pair_to_coordinate(song["timesig"]);
        if (!timesig.is_set()) refuse_call("a song's `timesig` is two numbers");
        arguments.set_named("timesig", timesig);
    }

    std::vector<GameValue> patterns;
    for (const BlockRecord& pattern : song.records("patterns", "a PATTERN"))
        patterns.push_back(build_pattern(host, pattern));
    arguments.set_named("patterns", make_list(std::move(patterns)));
    if (song.has("arrangement"))
        arguments.set_named(
            "arrangement", build_each(host, song.records("arrangement", "a PLAY line"), {"pattern", "repeat", "with"}));
    arguments.set_named("song", converted_or(song["song"], "a song's name is text"));
    run_operation(call, operation, arguments);
    return {};
}

Value end_arrangement(HostCall& call) {
    std::vector<Value> steps = BlockRecord(call[0], "an ARRANGEMENT").list("steps");
    store_in_block(call, call.heap().new_array(steps));
    return {};
}

using enum NativeRow::Sort;
constexpr NativeRow rows[] = {
    opening("definitions.music", "patterns"),
    {"songoptions", options},
    line("definitions.music_tempo", set_field, "MUSIC", "tempo"),
    line("definitions.music_timesig", set_field, "MUSIC", "timesig"),

    opening("definitions.music_pattern", "tracks"),
    {"patternoptions", options},
    line("definitions.music_track", append_record, "PATTERN", "tracks"),
    {"trackoptions", options},
    line("definitions.music_audio", set_record, "PATTERN", "audio"),
    {"audiooptions", options},
    line("definitions.music_pattern_end", close_record, "MUSIC", "patterns"),

    opening("definitions.music_arrangement", "steps"),
    line("definitions.music_play", append_record, "ARRANGEMENT", "steps"),
    {"playoptions", options},
    line("definitions.music_arrangement_end", end_arrangement, "MUSIC", "arrangement"),

    {"definitions.music_end", in_game, end_music},
};

}  // namespace

const Family songs_family{rows};

}  // namespace vorex::basic2
