#include "vorexcore/net/player_objects.h"

#include "vorexcore/exec/roles.h"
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
    if (!program.net) return make_object({{"COUNT", 1}, {"1", program.my_data}});
    std::vector<Object::Field> fields{{"COUNT", 0}};
    for (const auto& player : program.net->player_records())
        if (player.connected) fields.emplace_back(std::to_string(player.slot), player_object(player));
    fields.front().second = fields.size() - 1;
    return make_object(std::move(fields));
}

GameValue read_host(ExecContext& context) {
    return context.program.net ? context.program.net->host_data() : context.program.host_data;
}

GameValue read_vorexnet(ExecContext& context) {
    if (!context.program.net) return context.program.net_data;
    const NetState& net = *context.program.net;
    return make_object({{"CONNECTED", 1},
                        {"ROOMID$", net.config.name},
                        {"MAXPLAYERS", net.config.max_players},
                        {"TICKRATE", net.config.tick_rate},
                        {"PLAYERCOUNT", net.connected_count() + 1},
                        {"TICK", net.tick()}});
}

GameValue read_game_context(ExecContext& context) { return name_of(side_of(context.program)); }

void assign_net_field(ExecContext& context, SharedRecord record, std::uint8_t slot, std::string_view field,
                      const GameValue& value) {
    const Program& program = context.program;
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
        if (program.has_slot && !net.set_player_field(program.slot, field, value))
            context.report(Report::me_field_unknown, {field});
        return;
    }
    const int own = program.has_slot ? program.slot : -1;
    if (!is_host && own != slot) return context.report(Report::players_set_by_other, {own, slot});
    if (!net.set_player_field(slot, field, value)) context.report(Report::players_field_unknown, {field, slot});
}

}  // namespace vorex
