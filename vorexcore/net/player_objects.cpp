#include "vorexcore/net/player_objects.h"

#include <mutex>

#include "vorexcore/exec/reports.h"
#include "vorexcore/exec/roles.h"
#include "vorexcore/exec/shared_data.h"
#include "vorexcore/net/net_state.h"
#include "vorexcore/net/shared_fields.h"
#include "vorexcore/value/letters.h"
#include "vorexcore/value/object.h"

namespace vorex {

GameValue player_object(const PlayerRecord& player) {
    std::vector<Object::Field> fields{{"SLOT", player.slot},
                                      {"NAME$", player.name},
                                      {"ISHOST", player.is_host},
                                      {"CONNECTED", player.connected},
                                      {"ROOM$", player.room}};
    const GameValue object = make_object(std::move(fields));
    if (player.data)
        for (const auto& [name, value] : player.data->all()) object.as<Object>().set(name, deep_copy(value));
    return object;
}

GameValue read_me(ExecContext& context) {
    const Program& program = context.program;
    if (!program.net) return program.my_data;
    const auto player = program.has_slot ? program.net->player_identity(program.slot) : std::nullopt;
    if (!player || !player->connected) return 0;
    const GameValue me = player_object(*player);
    me.as<Object>().set("ISSERVER", program.server_side);
    me.as<Object>().set("ISCLIENT", !program.server_side);
    return me;
}

GameValue read_players(ExecContext& context) {
    const Program& program = context.program;
    if (!program.net) return make_object({{"COUNT", 1}, {std::to_string(solo_slot), program.my_data}});
    std::vector<Object::Field> fields{{"COUNT", 0}};
    for (const auto& player : program.net->player_records())
        if (player.connected) fields.emplace_back(std::to_string(player.slot), player_object(player));
    fields.front().second = fields.size() - 1;
    return make_object(std::move(fields));
}

GameValue read_host(ExecContext& context) {
    if (!context.program.net) return context.program.host_data;
    const GameValue host = make_object();
    for (const auto& [name, value] : context.program.net->host_data().all())
        host.as<Object>().set(name, deep_copy(value));
    return host;
}

GameValue read_vorexnet(ExecContext& context) {
    if (!context.program.net) return context.program.net_data;
    const NetState& net = *context.program.net;
    return make_object({{"CONNECTED", 1},
                        {"ROOMID$", net.config.name},
                        {"MAXPLAYERS", net.config.max_players},
                        {"TICKRATE", net.config.tick_rate},
                        {"PLAYERCOUNT", count_players(context.program)},
                        {"TICK", net.tick()}});
}

GameValue read_game_context(ExecContext& context) { return name_of(side_of(context.program)); }

static bool is_slot(std::int64_t number) { return number >= 0 && number <= 255; }

GameValue read_player(ExecContext& context, std::int64_t slot) {
    const Program& program = context.program;
    if (!program.net) return slot == solo_slot ? program.my_data : GameValue(0);
    const auto player = is_slot(slot) ? program.net->player_identity(static_cast<ProgramSlot>(slot)) : std::nullopt;
    return player && player->connected ? player_object(*player) : GameValue(0);
}

/// Whoever has left since the thread has found them there, as long as it may go on with them.
static std::optional<PlayerRecord> relied_on(ExecContext& context, ProgramSlot slot, bool stays = false) {
    auto departed = context.program.net->departed_player(slot, context.last_look);
    return departed && (stays || context.relies_on_the_departed()) ? std::move(departed) : std::nullopt;
}

GameValue find_player(ExecContext& context, std::int64_t slot) {
    const Program& program = context.program;
    GameValue player = read_player(context, slot);  // first, or they could leave between the two questions
    if (!program.net || !is_slot(slot)) return player;
    const auto departed = relied_on(context, static_cast<ProgramSlot>(slot));
    return departed ? player_object(*departed) : player;
}

GameValue field_of_nobody(const Program& program, std::string_view field) {
    PlayerRecord nobody{.connected = false};
    if (program.net) nobody.data = std::make_shared<SharedFields>(program.net->config.player_data);
    return player_object(nobody).as<Object>().get_any_case(field);
}

// ---- single fields ----

/// Outside a multiplayer game: not a reference, since an object that is held only once takes itself for alone, and
/// doesn't lock.
static GameValue solo_record(const Program& program, SharedRecord record, std::int64_t slot) {
    if (record == SharedRecord::host) return program.host_data;
    return record == SharedRecord::me || slot == solo_slot ? program.my_data : GameValue::unset();
}

/// As the thread may rely on them: see find_player().
static std::optional<PlayerRecord> player_in(ExecContext& context, SharedRecord record, std::int64_t slot, bool stays) {
    const Program& program = context.program;
    if (record == SharedRecord::me && !program.has_slot) return {};
    if (record == SharedRecord::player && !is_slot(slot)) return {};
    const auto number = static_cast<ProgramSlot>(record == SharedRecord::me ? program.slot : slot);
    auto player = program.net->player_identity(number);
    if (record == SharedRecord::player)
        if (auto departed = relied_on(context, number, stays)) return departed;
    return player && player->connected ? std::move(player) : std::nullopt;
}

GameValue look_at_field(ExecContext& context, SharedRecord record, std::int64_t slot, std::string_view field,
                        bool stays) {
    const Program& program = context.program;
    if (!program.net) {
        const GameValue own = solo_record(program, record, slot);
        if (!own.is_set()) return own;
        SoloRecord& fields = own.as<SoloRecord>();
        const std::lock_guard hold(fields.lock);
        GameValue value = fields.get_any_case(field);
        const SoloRecord::Field& known = fields.known[upper_case(field)];
        context.shared_reads.note(&known, known.version, value);
        return value;
    }
    if (record == SharedRecord::host) return program.net->host_data().get(field, &context.shared_reads);
    const auto player = player_in(context, record, slot, stays);
    if (!player) return GameValue::unset();
    if (GameValue data = player->data->get(field, &context.shared_reads); data.is_set()) return data;
    const auto is = [&](std::string_view name) { return same_letters(field, name); };
    if (is("SLOT")) return player->slot;
    if (is("NAME$")) return player->name;
    if (is("ISHOST")) return player->is_host;
    if (is("CONNECTED")) return player->connected;
    if (is("ROOM$")) return player->room;
    if (record == SharedRecord::me && is("ISSERVER")) return program.server_side;
    if (record == SharedRecord::me && is("ISCLIENT")) return !program.server_side;
    return GameValue::unset();
}

GameValue read_field(ExecContext& context, SharedRecord record, std::int64_t slot, std::string_view field) {
    return deep_copy(look_at_field(context, record, slot, field));
}

std::size_t count_players(const Program& program) { return 1 + (program.net ? program.net->connected_count() : 0); }

void apply_vorexnet_block(ExecContext& context, const VorexnetBlock& block) {
    const auto checked = validate_vorexnet_block(block);
    if (const auto* fault = std::get_if<VorexnetFault>(&checked))
        return context.report(fault->statement, fault->message, fault->hint);
    if (context.program.net) return;  // the server has read the block before any program began
    const RoomConfig& config = std::get<RoomConfig>(checked);
    ProjectSettings settings{.player_data = config.player_data, .host_data = config.host_data};
    if (block.max_players) settings.max_players = config.max_players;
    if (block.tick_rate) settings.tick_rate = config.tick_rate;
    declare_solo_data(context.program, settings);
}

static bool assign_solo_field(ExecContext& context, SharedRecord record, std::int64_t slot, std::string_view field,
                              const GameValue& given, const std::function<Overtaken()>& when_overtaken) {
    const GameValue own = solo_record(context.program, record, slot);
    if (!own.is_set()) return context.report(Report::player_missing_single, {slot, solo_slot}), true;
    SoloRecord& fields = own.as<SoloRecord>();
    GameValue value;
    const std::lock_guard hold(fields.lock);  // what was there dies after it is let go
    std::string name(field);
    SoloRecord::Field* known = &fields.known[upper_case(name)];
    if (const auto text = fields.known.find(upper_case(name) + '$'); !known->type && text != fields.known.end()) {
        if (text->second.type) name += '$', known = &text->second;
    }
    const auto stored = [&](const GameValue& any) {
        const GameValue form = known->type ? shared_form(any, *known->type) : deep_copy(any);
        return form.is_set() ? form : GameValue();
    };
    value = stored(given);
    if (const SharedRead* read = context.shared_reads.find(known); read && read->version != known->version) {
        const Overtaken result = when_overtaken();
        if (result == Overtaken::gives_way) return false;
        if (result == Overtaken::adds) value = stored(added_anew(fields.get_any_case(name), value, *read));
    }
    context.shared_reads.note(known, ++known->version, value, true);
    fields.exchange_any_case(name, value);
    return true;
}

bool assign_net_field(ExecContext& context, SharedRecord record, std::int64_t slot, std::string_view field,
                      const GameValue& value, const std::function<Overtaken()>& when_overtaken) {
    const Program& program = context.program;
    const auto refuse = [&](auto&&... report) { return context.report(report...), true; };
    if (context.stopped()) return true;  // a value that a fault has left must not reach the others
    if (record == SharedRecord::player && !is_slot(slot))
        return refuse("PLAYERS() assignment", Report::player_number_range, ReportValues{slot});
    if (!program.net) return assign_solo_field(context, record, slot, field, value, when_overtaken);
    NetState& net = *program.net;
    const SharedWriter writer{context.shared_reads, when_overtaken};
    const bool is_host = side_of(program) == Side::HOST;
    using enum SharedFields::Set;
    if (record == SharedRecord::host) {
        if (!is_host) return refuse(Report::host_set_by_other);
        const auto set = net.set_host_field(field, value, &writer);
        return set == undeclared ? refuse(Report::host_field_unknown, ReportValues{field}) : set != gave_way;
    }
    const bool is_me = record == SharedRecord::me;
    if (!program.server_side) return refuse(is_me ? Report::me_set_on_client : Report::players_set_on_client);
    if (is_me) {
        const auto set = program.has_slot ? net.set_player_field(program.slot, field, value, &writer) : undeclared;
        return set == undeclared ? refuse(Report::me_field_unknown, ReportValues{field}) : set != gave_way;
    }
    const int own = program.has_slot ? program.slot : -1;
    if (!is_host && own != slot) return refuse(Report::players_set_by_other, ReportValues{own, slot});
    const auto set = net.set_player_field(static_cast<ProgramSlot>(slot), field, value, &writer, context.last_look);
    return set == undeclared ? refuse(Report::players_field_unknown, ReportValues{field, slot}) : set != gave_way;
}

}  // namespace vorex
