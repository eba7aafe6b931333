#include "vorexcore/exec/shared_data.h"

#include "vorexcore/value/object.h"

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

static void add_missing(Object& object, std::span<const DataField> fields) {
    for (const DataField& field : fields)
        if (!object.get(field.name).is_set()) object.set(field.name, zero_of(field));
}

GameValue initial_data(std::span<const DataField> fields) {
    GameValue data = make_object();
    for (const DataField& field : fields) data.as<Object>().set(field.name, zero_of(field));
    return data;
}

GameValue solo_player() {
    return make_object({{"SLOT", solo_slot},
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
    add_missing(program.host_data.as<Object>(), settings.host_data);
    add_missing(program.my_data.as<Object>(), settings.player_data);
    Object& net = program.net_data.as<Object>();
    if (settings.max_players) net.set("MAXPLAYERS", *settings.max_players);
    if (settings.tick_rate) net.set("TICKRATE", *settings.tick_rate);
}

}  // namespace vorex
