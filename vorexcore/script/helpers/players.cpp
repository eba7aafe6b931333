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

std::optional<SharedRecord> record_of(HelperCall& call) {
    const std::string name = call.text("record");
    if (name == "me") return SharedRecord::me;
    if (name == "host") return SharedRecord::host;
    return name == "player" && call.optional("slot") ? std::optional(SharedRecord::player) : std::nullopt;
}

/// An empty record where nobody is, or where it has no such field. A script has the names without `$`. Each language
/// asks for "slot" to learn whether somebody is there, and only then may the answer have changed since the last time.
GameValue only_field(HelperCall& call, SharedRecord record, std::int64_t slot, const std::string& key) {
    for (const std::string& name : {key, key + '$'})
        if (GameValue value = look_at_field(call.context, record, slot, name, key != "slot"); value.is_set())
            return make_object({{name, std::move(value)}});
    return make_object();
}

Answer read_record(HelperCall& call) {
    if (call.text("record") == "players") return read_players(call.context);
    const auto record = record_of(call);
    if (!record) return unknown_record(call.text("record"));
    const std::int64_t slot = record == SharedRecord::player ? to_i64(*call.optional("slot")) : 0;
    if (const auto key = call.optional_text("key")) return only_field(call, *record, slot, *key);
    const GameValue value = record == SharedRecord::me     ? read_me(call.context)
                            : record == SharedRecord::host ? read_host(call.context)
                                                           : find_player(call.context, slot);
    return value.kind() == Kind::OBJECT ? value : make_object();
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

/// Whether the value is still to be stored: others have written there since the program has read the field, and only
/// its language can tell whether the statement adds to it.
Answer write_record(HelperCall& call) {
    constexpr std::int64_t last_slot = 255;
    const auto record = record_of(call);
    if (!record) return unknown_record(call.text("record"));
    const std::int64_t slot = record == SharedRecord::player ? to_i64(*call.optional("slot")) : 0;
    if (slot < 0 || slot > last_slot) return Refusal{Refusal::index, fmt::format("there is no player {}", slot)};
    const std::string field = declared_name(call.program, *record, call.text("key"));
    const auto adds = call.optional("adds");
    const Overtaken result = !adds ? Overtaken::gives_way : truthy(*adds) ? Overtaken::adds : Overtaken::stands;
    return !assign_net_field(call.context, *record, slot, field, call["value"], [result] { return result; });
}

Answer running_place(HelperCall& call) {
    const SourcePosition at = call.caller.locate();
    return make_list({at.file ? *at.file : "", at.line, at.column});
}

Answer code_of(HelperCall& call) {
    const std::string* const text = call.session.find_text(call.text("file"));
    return text ? *text : "";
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
    record,
    {"key", Text, "The field.", required},
    {"value", Value, "What it is to hold.", required},
    slot,
    {"adds", Number, "Whether that is the old value and something more. Without it nothing is stored if it matters."}};

constexpr ops::OpParam code_takes[] = {{"file", Text, "As `running_place` names it.", required}};

constexpr Helper rows[] = {
    hidden({takes("read_record", read_takes, "A copy of the record as it is now."), read_record}),
    hidden({takes("write_record", write_takes, "Change one field, if this program may."), write_record}),
    hidden({takes("running_place", {}, "The file, line and column of the code that calls."), running_place}),
    hidden({takes("code_of", code_takes, "The text of a file of the game's code; empty for anything else."), code_of}),
    hidden({takes("count_players", {}, "What `players.count` is."), count}),
    {takes("purchases", {}, "The store's products, each with its id, name, description, price and purchased."),
     purchases},
    {takes("purchase_login", {}, "Ask the player to sign in to the store."), statement},
    {takes("purchase_logout", {}, "Sign the player out of the store."), statement},
};

}  // namespace

std::span<const Helper> player_helpers() { return rows; }

}  // namespace vorex::script
