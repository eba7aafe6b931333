#include "vorexcore/exec/shared_data.h"

#include "vorexcore/value/letters.h"

namespace vorex {

static GameValue zero_of(const DataField& field) {
    switch (parse_field_type(field.type).value_or(FieldType::INTEGER)) {
        case FieldType::FLOAT: return 0.0;
        case FieldType::STRING: return "";
        case FieldType::INTEGER:
        case FieldType::BOOLEAN: break;
    }
    return 0;
}

static void declare(SoloRecord& record, std::span<const DataField> fields) {
    const std::lock_guard hold(record.lock);
    for (const DataField& field : fields) {
        if (!record.get_any_case(field.name).is_set()) record.set(field.name, zero_of(field));
        record.known[upper_case(field.name)].type = parse_field_type(field.type).value_or(FieldType::INTEGER);
    }
}

GameValue initial_data(std::span<const DataField> fields) {
    GameValue data = make_object();
    for (const DataField& field : fields) data.as<Object>().set(field.name, zero_of(field));
    return data;
}

GameValue solo_host() { return GameValue::make<SoloRecord>(); }

GameValue solo_player() {
    return GameValue::make<SoloRecord>(std::vector<Object::Field>{{"SLOT", solo_slot},
                                                                  {"NAME$", "Player"},
                                                                  {"ISHOST", 0},
                                                                  {"CONNECTED", 1},
                                                                  {"ROOM$", ""},
                                                                  {"ISSERVER", 0},
                                                                  {"ISCLIENT", 1}});
}

GameValue solo_status() {
    return make_object({{"CONNECTED", 0}, {"ROOMID$", ""}, {"MAXPLAYERS", 4}, {"TICKRATE", 20}});
}

void declare_solo_data(Program& program, const ProjectSettings& settings) {
    declare(program.host_data.as<SoloRecord>(), settings.host_data);
    declare(program.my_data.as<SoloRecord>(), settings.player_data);
    Object& net = program.net_data.as<Object>();
    if (settings.max_players) net.set("MAXPLAYERS", *settings.max_players);
    if (settings.tick_rate) net.set("TICKRATE", *settings.tick_rate);
}

}  // namespace vorex
