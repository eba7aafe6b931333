// The records that players share, and functions that run in another program.
#include <fmt/format.h>

#include <algorithm>

#include "vorexcore/basic2/declarations.h"
#include "vorexcore/basic2/game_calls.h"
#include "vorexcore/basic2/runner.h"
#include "vorexcore/exec/events.h"
#include "vorexcore/net/player_objects.h"
#include "vorexcore/value/array.h"
#include "vorexcore/value/object.h"

namespace vorex::basic2 {
namespace {

// ---- me, host and players ----

/// Like `=`, but arrays and maps count by what they hold. The first is fresh from the runtime, so it has an end.
bool alike(const Value& read, const Value& other) {
    if (read.is(Kind::array) && other.is(Kind::array))
        return std::ranges::equal(array_of(read).values(), array_of(other).values(), alike);
    if (!read.is(Kind::map) || !other.is(Kind::map)) return values_equal(read, other);
    return map_of(read).count() == map_of(other).count() &&
           std::ranges::all_of(map_of(read).entries(), [&](const MapCell::Entry& entry) {
               return alike(entry.value, map_of(other).get(entry.key));
           });
}

/// The row's key names the record.
GameValue read_record(HostCall& call, std::int64_t slot) {
    const std::string_view record = call.row<NativeRow>().key;
    ExecContext& context = context_of(call);
    return record == "me" ? read_me(context) : record == "host" ? read_host(context) : find_player(context, slot);
}

/// The slot that a call of `players` has last; 0 for the other records. Nothing: all players are meant.
std::optional<std::int64_t> slot_in(const HostCall& call) {
    if (call.row<NativeRow>().key != "player") return 0;
    const Value& slot = call.arguments.back();
    if (slot.is_nothing()) return std::nullopt;
    if (slot.is(Kind::integer)) return slot.integer();
    refuse_call(fmt::format("a player's slot is a whole number, and this is {}", value_kind_phrase(slot)));
}

std::int64_t slot_to_change(const HostCall& call) {
    if (const auto slot = slot_in(call)) return *slot;
    refuse_call("only a player's record can be changed: `players(n).field = value`");
}

Value get_record(HostCall& call) {
    const auto slot = slot_in(call);
    if (!slot) return game_value_to_basic2(call.heap(), read_players(context_of(call)));
    GameValue record = read_record(call, *slot);
    if (record.kind() != vorex::Kind::OBJECT) return {};
    Value map = game_value_to_basic2(call.heap(), record);
    Runner::of(call).last_record = {&call.row<NativeRow>(), *slot, map, std::move(record)};
    return map;
}

/// `me.score = 3` reads the record, changes the map and assigns that. What another program has written in between must
/// not be taken for a change of this one's, so that map is compared with the record as it was read.
Value record_before(HostCall& call, std::int64_t slot) {
    const Runner::RecordRead last = std::exchange(Runner::of(call).last_record, {});
    const bool comes_back =
        last.row == &call.row<NativeRow>() && last.slot == slot && last.map.shares_cell_with(call[0]);
    return game_value_to_basic2(call.heap(), comes_back ? last.record : read_record(call, slot));
}

Value set_record(HostCall& call) {
    const std::int64_t slot = slot_to_change(call);
    const Value& given = call[0];
    if (!given.is(Kind::map))
        refuse_call(fmt::format("a record is a map of its fields, and this is {}", value_kind_phrase(given)));
    const Value before = record_before(call, slot);

    std::vector<std::pair<GameValue, GameValue>> changes;
    for (const MapCell::Entry* entry : map_of(given).sorted()) {
        const Value* known = before.is(Kind::map) ? map_of(before).find(entry->key) : nullptr;
        if (known && alike(*known, entry->value)) continue;
        auto value = basic2_to_game_value(entry->value);
        if (!value)
            refuse_call(fmt::format("`{}` can't hold {}", text_of(entry->key), value_kind_phrase(entry->value)));
        changes.emplace_back(text_of(entry->key), *std::move(value));
    }
    for (const auto& [key, value] : changes)
        run_helper(call, "write_record", {call.row<NativeRow>().key, key, value, slot, false});
    return {};
}

// ---- one field of a record, without the others ----

/// A map with that field alone; the whole record if it has none, so that what is wrong is reported as for any other
/// map.
Value get_field(HostCall& call) {
    const auto slot = slot_in(call);
    if (!slot || !call[0].is(Kind::text)) return get_record(call);
    const GameValue found = run_helper(call, "read_record", {call.row<NativeRow>().key, *slot, text_of(call[0])});
    return found.as<Object>().size() ? game_value_to_basic2(call.heap(), found) : get_record(call);
}

Value set_field(HostCall& call) {
    const std::int64_t slot = slot_to_change(call);
    const MapKey field(call[1]);
    auto value = basic2_to_game_value(call[0]);
    if (!value) refuse_call(fmt::format("`{}` can't hold {}", field.text, value_kind_phrase(call[0])));
    const bool adds = call[2].integer() > 0 || (call[2].is_true() && value->is_number());
    run_helper(call, "write_record", {call.row<NativeRow>().key, field.text, *std::move(value), slot, adds});
    return {};
}

// ---- WITH PLAYER and WITH CLIENT ----

/// The event that the function answers in every program of the game.
std::string event_of(HostCall& call, const Value& task, std::string_view target) {
    const Basic2Program& program = call.thread.engine.program();
    if (task.is(Kind::function))
        for (const auto& [name, number] : program.function_numbers)
            if (number == task.integer() && answers_event(program, name)) return remote_event(name);
    refuse_call(
        fmt::format("WITH {} sends a function by its name, so it takes a `FUNCTION` of the script's, and this is {}",
                    target, value_kind_phrase(task)));
}

Value send(HostCall& call, EventCall event, const Value& arguments, const Value& sync) {
    if (!arguments.is_nothing() && !arguments.is(Kind::array))
        refuse_call(fmt::format("`args` is a list of values, and this is {}", value_kind_phrase(arguments)));
    if (arguments.is(Kind::array))
        event.arguments = converted(arguments, "what the function is called with", Wanted::list).as<Array>().elements();
    event.sync = sync.is_true();
    send_event(context_of(call), std::move(event));
    return {};
}

Value with_player(HostCall& call) {
    EventCall event{event_of(call, call[1], "PLAYER"), EventCall::server_of};
    event.to = converted_or(call[0], "WITH PLAYER's slot is a number");
    return send(call, std::move(event), call[2], call[3]);
}

Value with_client(HostCall& call) {
    return send(call, {event_of(call, call[0], "CLIENT"), EventCall::clients_auto}, call[1], call[2]);
}

using enum NativeRow::Sort;
constexpr NativeRow rows[] = {
    {"me", in_game, get_record, set_record, "me", "", get_field, set_field},
    {"host", in_game, get_record, set_record, "host", "", get_field, set_field},
    {"players", in_game, get_record, set_record, "player", "", get_field, set_field},
    {"with_player", in_game, with_player},
    {"options.with_player", options},
    {"with_client", in_game, with_client},
    {"options.with_client", options},
};

}  // namespace

const Family players_family{rows};

}  // namespace vorex::basic2
