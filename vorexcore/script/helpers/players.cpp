// What lies behind vorex.me, vorex.host and vorex.players; and the store.
#include <fmt/format.h>

#include "vorexcore/net/net_state.h"
#include "vorexcore/net/player_objects.h"
#include "vorexcore/ops/rows.h"
#include "vorexcore/records/purchases.h"
#include "vorexcore/script/helper.h"
#include "vorexcore/script/output.h"
#include "vorexcore/value/array.h"

namespace vorex::script {
namespace {

using enum ops::ParamKind;

Refusal unknown_record(const std::string& record) { return {Refusal::value, "unknown record " + record}; }

/// A script has the names without `$`.
GameValue only_field(const GameValue& record, const std::string& key) {
    const Object& fields = record.as<Object>();
    if (GameValue value = fields.get_any_case(key); value.is_set()) return make_object({{key, std::move(value)}});
    const std::string text = key + '$';
    GameValue value = fields.get_any_case(text);
    return value.is_set() ? make_object({{text, std::move(value)}}) : make_object();
}

/// Where nobody is, there is an empty record.
Answer read_record(HelperCall& call) {
    const std::string record = call.text("record");
    const auto slot = call.optional("slot");
    const std::string key = call.text("key");
    if (!key.empty()) call.caller.begin_reading(key);
    GameValue value = record == "me"               ? read_me(call.context)
                      : record == "host"           ? host_fields(call.program)
                      : record == "players"        ? read_players(call.context)
                      : record == "player" && slot ? find_player(call.context, to_i64(*slot))
                                                   : GameValue::unset();
    if (!value.is_set()) return unknown_record(record);
    if (value.kind() != Kind::OBJECT) return make_object();
    return key.empty() ? value : only_field(value, key);
}

Answer count(HelperCall& call) { return count_players(call.program); }

/// A script writes a field as it reads it, whatever spelling the game has declared.
std::string declared_name(const Program& program, SharedRecord record, const std::string& key) {
    const bool of_host = record == SharedRecord::host;
    std::vector<std::string> names;
    if (program.net) {
        for (const DataField& field : of_host ? program.net->config.host_data : program.net->config.player_data)
            names.push_back(field.name);
    } else {
        const GameValue own = of_host ? program.host_data : program.my_data;  // a copy, so that it takes its lock
        names = own.as<Object>().keys();
    }
    const auto found = std::ranges::find(names, script_key(key), script_key);
    return found == names.end() ? key : *found;
}

Answer write_record(HelperCall& call) {
    constexpr std::int64_t last_slot = 255;
    const std::string name = call.text("record");
    const auto given_slot = call.optional("slot");
    if (name != "me" && name != "host" && !(name == "player" && given_slot)) return unknown_record(name);
    const SharedRecord record = name == "me"     ? SharedRecord::me
                                : name == "host" ? SharedRecord::host
                                                 : SharedRecord::player;
    const std::int64_t slot = record == SharedRecord::player ? to_i64(*given_slot) : 0;
    if (slot < 0 || slot > last_slot) return Refusal{Refusal::index, fmt::format("there is no player {}", slot)};
    assign_net_field(call.context, record, slot, declared_name(call.program, record, call.text("key")), call["value"]);
    call.caller.end_writing();
    return {};
}

Answer purchases(HelperCall& call) {
    std::vector<GameValue> all;
    for (const PurchaseItem& item : call.program.purchases())
        all.push_back(make_object({{"ID", item.id},
                                   {"NAME", item.name},
                                   {"DESCRIPTION", item.description},
                                   {"PRICE", item.price},
                                   {"PURCHASED", item.purchased}}));
    return make_list(std::move(all));
}

/// The statement of the helper's name.
Answer statement(HelperCall& call) { return ops::find_rows(call.name)->run({}, call.context); }

constexpr ops::OpParam record{"record", Text, "\"me\", \"host\", \"player\" with a slot, or \"players\".", required};
constexpr ops::OpParam slot{"slot", Number, "The player's."};
constexpr ops::OpParam read_takes[] = {record, slot, {"key", Text, "The only field that is looked at."}};
constexpr ops::OpParam write_takes[] = {
    record, {"key", Text, "The field.", required}, {"value", Value, "What it is to hold.", required}, slot};

constexpr Helper rows[] = {
    {.signature = takes("read_record", read_takes, "A copy of the record as it is now."),
     .run = read_record,
     .is_private = true},
    {.signature = takes("write_record", write_takes, "Change one field, if this program may."),
     .run = write_record,
     .is_private = true},
    {.signature = takes("count_players", {}, "What `players.count` is."), .run = count, .is_private = true},
    {takes("purchases", {}, "The store's products, each with its id, name, description, price and purchased."),
     purchases},
    {takes("purchase_login", {}, "Ask the player to sign in to the store."), statement},
    {takes("purchase_logout", {}, "Sign the player out of the store."), statement},
};

}  // namespace

std::span<const Helper> player_helpers() { return rows; }

}  // namespace vorex::script
