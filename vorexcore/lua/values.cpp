#include "vorexcore/lua/values.h"

#include <fmt/format.h>

#include <array>
#include <span>

#include "vorexcore/lua/objects/objects.h"
#include "vorexcore/script/invocation.h"
#include "vorexcore/script/output.h"

namespace vorex::lua {
namespace {

using script::Expected;
using script::Gives;
using script::Intake;
using script::Refusal;

constexpr int room_for_a_level = 12;  // on Lua's stack

// ---- into the engine ----

class Reader {
public:
    Reader(lua_State* state, Intake& intake, LuaCaller& caller) : state(state), intake(intake), caller(caller) {}

    GameValue read(int index, Expected expected) {
        const int type = lua_type(state, index);
        if (expected.kind == ops::ParamKind::Function && type > LUA_TNIL && type != LUA_TFUNCTION &&
            type != LUA_TSTRING)
            return refuse(fmt::format("a callback is a function, not a {}", type_name(state, index)));
        switch (type) {
            case LUA_TNUMBER: return intake.whole_or_float(lua_tonumber(state, index));
            case LUA_TSTRING: return intake.text(text_at(state, index), expected);
            case LUA_TBOOLEAN: return lua_toboolean(state, index);
            case LUA_TNONE:
            case LUA_TNIL: return GameValue::unset();
            case LUA_TTABLE: return table(index, expected);
            case LUA_TUSERDATA: return object(lua_absindex(state, index));
            case LUA_TFUNCTION:
                if (expected.takes_function()) return intake.function(function_name(state, index, caller), expected);
        }
        return intake.refuse_kind(type_name(state, index));
    }

private:
    GameValue refuse(std::string text) { return intake.refuse(Refusal::type, std::move(text)); }
    GameValue refuse_keys() {
        return refuse("a table passed to Vorex is a list or has string keys, such as scores[tostring(slot)]");
    }

    GameValue table(int index, Expected expected) {
        luaL_checkstack(state, room_for_a_level, nullptr);
        push_fields(state, index);
        const int fields = lua_gettop(state);
        const bool is_coordinate =
            expected.kind == ops::ParamKind::Coordinate || expected.kind == ops::ParamKind::NumberOrCoordinate;
        GameValue value = is_coordinate ? place(fields) : GameValue::unset();
        lua_settop(state, fields);
        if (!value.is_set() && !intake.failed())
            value = is_record(fields, expected) ? record(fields, expected) : list(fields, expected, is_coordinate);
        lua_settop(state, fields - 1);
        return value;
    }

    /// An empty table is what is expected there.
    bool is_record(int fields, Expected expected) {
        const int key_type = first_key_type(state, fields);
        return key_type == LUA_TSTRING || (key_type == LUA_TNIL && expected.parameter && expected.parameter->record &&
                                           expected.kind != ops::ParamKind::List);
    }

    /// Most calls of a frame pass `{ x, y }`, which is read in one go. Unset for anything else, good or bad.
    GameValue place(int fields) {
        std::array<double, 4> parts;
        std::size_t count = 0;
        for (lua_pushnil(state); lua_next(state, fields); lua_pop(state, 1)) {
            if (count == parts.size() || lua_type(state, -2) != LUA_TNUMBER || lua_type(state, -1) != LUA_TNUMBER ||
                lua_tonumber(state, -2) != static_cast<double>(count + 1))
                return GameValue::unset();
            parts[count++] = lua_tonumber(state, -1);
        }
        if (count < 2 || !intake.count(count)) return GameValue::unset();
        for (std::size_t axis = 0; axis < count; ++axis) intake.number(parts[axis]);
        return intake.failed() ? GameValue::unset() : coordinate(Components(std::span(parts).first(count)));
    }

    GameValue record(int fields, Expected expected) {
        Intake::Record record(intake);
        for (lua_pushnil(state); !intake.failed() && lua_next(state, fields); lua_pop(state, 1)) {
            if (lua_type(state, -2) != LUA_TSTRING) return refuse_keys();
            const std::string_view key = text_at(state, -2);
            record.add(key, read(-1, expected.field(key)));
        }
        return record.finish();
    }

    /// With as many keys as it has, from 1 on, a table can have no other.
    GameValue list(int fields, Expected expected, bool is_coordinate) {
        std::size_t length = 0;
        for (lua_pushnil(state); lua_next(state, fields); lua_pop(state, 1)) ++length;
        Intake::List list(intake, expected, length);
        for (; list.wants_more(); lua_pop(state, 1)) {
            lua_rawgeti(state, fields, static_cast<int>(list.size()) + 1);
            if (lua_isnil(state, -1)) return refuse_keys();
            if (is_coordinate) component(state, -1, intake);
            list.add(read(-1, list.element));
        }
        return list.finish();
    }

    GameValue object(int index) {
        if (const Made* made = held<Made>(state, index)) return made->value;
        for (const auto as_value : {place_at, grid_at, shape_at, player_at})
            if (GameValue value = as_value(state, index, intake); value.is_set() || intake.failed()) return value;
        return intake.refuse_kind(type_name(state, index));
    }

    lua_State* const state;
    Intake& intake;
    LuaCaller& caller;
};

// ---- out of it ----

/// Lua's errors pass through the walk as exceptions, so nothing here answers false.
class Writer final : public script::ValueWriter {
public:
    Writer(lua_State* state, LuaCaller& caller) : state(state), caller(caller) {}

    bool integer(std::int64_t value) override { return number(static_cast<double>(value)); }
    bool number(double value) override { return give(state, value); }
    bool text(std::string_view value) override { return give_text(state, value); }
    bool coordinate(const Components& place) override { return push_coordinate(state, place); }
    bool range(const Range& range) override { return push_range(state, range); }
    bool shape(const Mutation& shape) override { return push_shape(state, shape.points, caller); }
    bool list(std::size_t length) override {
        luaL_checkstack(state, room_for_a_level, nullptr);
        lua_createtable(state, static_cast<int>(length), 0);
        return true;
    }
    bool record() override { return list(0); }
    bool element(std::size_t place) override {
        lua_rawseti(state, -2, static_cast<int>(place) + 1);
        if (place % 1000 == 999) caller.breathe();
        return true;
    }
    bool field(std::string_view key) override {
        push_text(state, key);
        lua_insert(state, -2);
        lua_rawset(state, -3);
        return true;
    }

private:
    lua_State* const state;
    LuaCaller& caller;
};

[[noreturn]] void raise_refusal(lua_State* state, const Refusal& refusal) {
    if (refusal.kind == Refusal::halted) raise_halt(state);
    raise(state, refusal.text);
}

}  // namespace

GameValue to_game(lua_State* state, int index, Expected expected, Intake& intake, LuaCaller& caller) {
    return Reader(state, intake, caller).read(index, expected);
}

GameValue check_value(lua_State* state, int index, LuaCaller& caller, Expected expected) {
    Intake intake(caller.session.dialect);
    GameValue value = to_game(state, index, expected, intake, caller);
    if (intake.refusal) raise_refusal(state, *intake.refusal);
    return value;
}

GameValue accepted(lua_State* state, script::Answer answer) {
    if (answer.refusal) raise_refusal(state, *answer.refusal);
    return std::move(answer.value);
}

int give(lua_State* state, script::Answer answer, LuaCaller& caller, Gives gives) {
    if (answer.refusal) raise_refusal(state, *answer.refusal);
    const GameValue& value = answer.value;
    if (!value.is_set()) {
        lua_pushnil(state);
    } else if (gives == Gives::yes_no) {
        lua_pushboolean(state, truthy(value));
    } else if (gives == Gives::database) {
        push_database(state, value);
    } else if (value.is_number()) {
        lua_pushnumber(state, value.number());
    } else if (gives == Gives::made) {
        push_new(state, Made{value});
    } else if (gives == Gives::grid) {
        push_grid(state, value, caller);
    } else {
        Writer writer(state, caller);
        if (const auto refusal = script::write_value(value, writer, caller.session.dialect, gives).refusal)
            raise_refusal(state, *refusal);
    }
    return 1;
}

GameValue call_entry(lua_State* state, LuaCaller& caller, std::string_view name, std::span<const GameValue> values) {
    return accepted(state, script::invoke(caller, *script::find_entry(name), values));
}

int first_key_type(lua_State* state, int table) {
    push_fields(state, table);
    const int fields = lua_gettop(state);
    lua_pushnil(state);
    const int type = lua_next(state, fields) ? lua_type(state, -2) : LUA_TNIL;
    lua_settop(state, fields - 1);
    return type;
}

}  // namespace vorex::lua
