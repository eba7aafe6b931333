// `vorex.me`, `vorex.host` and `vorex.players`. A record only knows whose it is, and is read anew each time.
#include <array>

#include "vorexcore/lua/luau/translate.h"
#include "vorexcore/lua/objects/objects.h"
#include "vorexcore/script/output.h"
#include "vorexcore/value/letters.h"

namespace vorex::lua {
namespace {

constexpr int last_slot = 255;

struct Record {
    static constexpr const char* type = "Record";
    std::string_view of;  // "me", "host" or "player"
    int slot = 0;
};
struct Players {
    static constexpr const char* type = "Players";
};

GameValue fields_of(lua_State* state, LuaCaller& caller, const Record& record,
                    GameValue only_field = GameValue::unset()) {
    return call_entry(state, caller, "read_record",
                      std::array<GameValue, 3>{record.of, record.slot, std::move(only_field)});
}

// ---- one record ----

int read_field(lua_State* state, LuaCaller& caller) {
    const std::string key = script::script_key(valid_utf8(member_name(state)));
    const GameValue fields = fields_of(state, caller, check<Record>(state, 1), key);
    for (const auto& [name, value] : fields.as<Object>().entries())
        if (script::script_key(name) == key) return give(state, value, caller);
    return 0;
}

/// The front end has put a local around such a statement.
bool is_adding(lua_State* state) {
    lua_Debug writer;
    std::string_view newest;
    if (!lua_getstack(state, 1, &writer)) return false;
    for (int number = 1; const char* const name = lua_getlocal(state, &writer, number); ++number) {
        lua_pop(state, 1);
        if (*name != '(') newest = name;  // "(*temporary)"
    }
    return newest == adding_local;
}

int write_field(lua_State* state, LuaCaller& caller) {
    const Record& record = check<Record>(state, 1);
    if (lua_isnil(state, 3)) raise(state, "a nil cannot be passed to Vorex");
    make_shown(state, 2);
    const GameValue key = check_value(state, 2, caller), value = check_value(state, 3, caller);
    if (truthy(call_entry(state, caller, "write_record", std::array<GameValue, 4>{record.of, key, value, record.slot})))
        call_entry(state, caller, "write_record",
                   std::array<GameValue, 5>{record.of, key, value, record.slot, is_adding(state)});
    return 0;
}

int iterate_fields(lua_State* state, LuaCaller& caller) {
    give(state, fields_of(state, caller, check<Record>(state, 1)), caller);
    return iterate_over_top(state);
}

int are_same(lua_State* state) {
    const Record &one = check<Record>(state, 1), &other = check<Record>(state, 2);
    return give_whether(state, one.of == other.of && one.slot == other.slot);
}

// ---- all players ----

/// False, with nothing pushed, if nobody is there.
bool push_player(lua_State* state, LuaCaller& caller, int slot) {
    const Record record{"player", slot};
    if (fields_of(state, caller, record, "slot").as<Object>().size() == 0) return false;
    push_new(state, record);
    return true;
}

int count(lua_State* state, LuaCaller& caller) {
    return give(state, call_entry(state, caller, "count_players", {}), caller);
}

int read_player(lua_State* state, LuaCaller& caller) {
    if (member_name(state) == "count") return count(state, caller);
    int is_number = false;
    const double slot = lua_tonumberx(state, 2, &is_number);
    const bool is_slot = is_number && slot >= 0 && slot <= last_slot && slot == static_cast<int>(slot);
    return is_slot && push_player(state, caller, static_cast<int>(slot));
}

/// In the order of their slots, from the host's.
int next_player(lua_State* state, LuaCaller& caller) {
    const double before = luaL_optnumber(state, 2, -1);
    for (int slot = 0; slot <= last_slot; ++slot) {
        if (slot <= before || !push_player(state, caller, slot)) continue;
        lua_pushinteger(state, slot);
        lua_insert(state, -2);
        return 2;
    }
    return 0;
}

int refuse_write(lua_State* state) {
    return luaL_error(state, "vorex.players is written field by field: vorex.players[slot].score = value");
}

int iterate_players(lua_State* state) {
    lua_pushcfunction(state, native<next_player>);
    return 1;
}

}  // namespace

GameValue player_at(lua_State* state, int index, script::Intake&) {
    const Record* const record = held<Record>(state, index);
    return record ? fields_of(state, *LuaCaller::current(), *record) : GameValue::unset();
}

void install_players(lua_State* state) {
    define_class<Record>(state, {{"__index", native<read_field>},
                                 {"__newindex", native<write_field>},
                                 {"__iter", native<iterate_fields>},
                                 {"__eq", are_same}});
    define_class<Players>(state, {{"__index", native<read_player>},
                                  {"__newindex", refuse_write},
                                  {"__len", native<count>},
                                  {"__iter", iterate_players}});
    for (const char* const name : {"me", "host"}) {
        push_new(state, Record{name});
        lua_setfield(state, -2, name);
    }
    push_new(state, Players{});
    lua_setfield(state, -2, "players");
}

}  // namespace vorex::lua
