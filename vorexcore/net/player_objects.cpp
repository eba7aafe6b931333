#include "vorexcore/net/player_objects.h"

#include "vorexcore/exec/reports.h"
#include "vorexcore/exec/roles.h"
#include "vorexcore/exec/shared_data.h"
#include "vorexcore/exec/shared_turn.h"
#include "vorexcore/net/net_state.h"
#include "vorexcore/value/object.h"

namespace vorex {

GameValue player_object(const PlayerRecord& player) {
    std::vector<Object::Field> fields{{"SLOT", player.slot},
                                      {"NAME$", player.name},
                                      {"ISHOST", player.is_host},
                                      {"CONNECTED", player.connected},
                                      {"ROOM$", player.room}};
    const GameValue object = make_object(std::move(fields));
    if (const auto* data = player.data.get_if<Object>())
        for (const auto& [name, value] : data->entries()) object.as<Object>().set(name, deep_copy(value));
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

GameValue host_fields(const Program& program) { return program.net ? program.net->host_data() : program.host_data; }

GameValue read_host(ExecContext& context) {
    // A copy: what is stored into it must not reach the others past the rules.
    return context.program.net ? deep_copy(context.program.net->host_data()) : context.program.host_data;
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

GameValue find_player(ExecContext& context, std::int64_t slot) {
    const Program& program = context.program;
    GameValue player = read_player(context, slot);  // first, or they could leave between the two questions
    if (!program.net || !is_slot(slot)) return player;
    const auto departed = program.net->departed_player(static_cast<ProgramSlot>(slot), context.last_look);
    return departed ? player_object(*departed) : player;
}

GameValue field_of_nobody(const Program& program, std::string_view field) {
    PlayerRecord nobody{.connected = false};
    if (program.net) nobody.data = initial_data(program.net->config.player_data);
    return player_object(nobody).as<Object>().get_any_case(std::string(field));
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

static void assign_solo_field(ExecContext& context, SharedRecord record, std::int64_t slot, std::string_view field,
                              const GameValue& value) {
    if (record == SharedRecord::player && slot != solo_slot)
        return context.report(Report::player_missing_single, {slot, solo_slot});
    // Not a reference: an object that is held only once takes itself for alone, and doesn't lock.
    const GameValue own = record == SharedRecord::host ? context.program.host_data : context.program.my_data;
    own.as<Object>().set_any_case(std::string(field), value);
}

void assign_net_field(ExecContext& context, SharedRecord record, std::int64_t slot, std::string_view field,
                      const GameValue& value) {
    const Program& program = context.program;
    if (context.stopped()) return;  // a value that a fault has left must not reach the others
    if (record == SharedRecord::player && !is_slot(slot))
        return context.report("PLAYERS() assignment", Report::player_number_range, {slot});
    const SharedTurn turn;
    if (!program.net) return assign_solo_field(context, record, slot, field, value);
    NetState& net = *program.net;
    const bool is_host = side_of(program) == Side::HOST;
    if (record == SharedRecord::host) {
        if (!is_host) return context.report(Report::host_set_by_other);
        if (!net.set_host_field(field, value)) context.report(Report::host_field_unknown, {field});
        return;
    }
    const bool is_me = record == SharedRecord::me;
    if (!program.server_side) return context.report(is_me ? Report::me_set_on_client : Report::players_set_on_client);
    if (is_me) {
        if (!program.has_slot || !net.set_player_field(program.slot, field, value))
            context.report(Report::me_field_unknown, {field});
        return;
    }
    const int own = program.has_slot ? program.slot : -1;
    if (!is_host && own != slot) return context.report(Report::players_set_by_other, {own, slot});
    if (!net.set_player_field(static_cast<ProgramSlot>(slot), field, value, context.last_look))
        context.report(Report::players_field_unknown, {field, slot});
}

}  // namespace vorex
