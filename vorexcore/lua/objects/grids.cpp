// `grid[y][x]`, both from 1.
#include "vorexcore/script/grids.h"

#include <fmt/format.h>

#include <limits>

#include "vorexcore/lua/objects/objects.h"

namespace vorex::lua {
namespace {

// A grid and its rows share a table: it has the grid at 0, and each row that was asked for at its number.
struct Grid {
    static constexpr const char* type = "Grid";
    GameValue cells;
    script::GridSize size;
    std::shared_ptr<const void> charge;
};
struct Row {
    static constexpr const char* type = "GridRow";
    std::int64_t y;
};

/// Of the key, from 0.
std::int64_t check_place(lua_State* state, std::string_view what, std::size_t size) {
    const double written =
        lua_type(state, 2) == LUA_TNUMBER ? lua_tonumber(state, 2) : std::numeric_limits<double>::quiet_NaN();
    return accepted(state, script::grid_place(what, written, size, 1)).as_integer();
}

// ---- the grid ----

int copy_rows(lua_State* state, LuaCaller& caller) {
    const GameValue cells = check<Grid>(state, 1).cells;
    const auto [width, height] = script::grid_size(cells);
    lua_createtable(state, static_cast<int>(height), 0);
    for (int y = 0; y < static_cast<int>(height); ++y) {
        lua_createtable(state, static_cast<int>(width), 0);
        for (int x = 0; x < static_cast<int>(width); ++x) {
            give(state, script::grid_cell(cells, x, y), caller);
            lua_rawseti(state, -2, x + 1);
        }
        lua_rawseti(state, -2, y + 1);
    }
    return 1;
}

int read_grid(lua_State* state) {
    const auto [width, height] = check<Grid>(state, 1).size;
    if (const std::string_view name = member_name(state); name == "width" || name == "height")
        return give(state, static_cast<double>(name == "width" ? width : height));
    if (lua_type(state, 2) == LUA_TSTRING) return give_method(state, {{"rows", native<copy_rows>}});

    const std::int64_t y = check_place(state, "row", height);
    lua_getuservalue(state, 1);
    const int shared = lua_gettop(state);
    lua_rawgeti(state, shared, static_cast<int>(y + 1));
    if (!lua_isnil(state, -1)) return 1;
    push_new(state, Row{y});
    lua_pushvalue(state, shared);
    lua_setuservalue(state, -2);
    lua_pushvalue(state, -1);
    lua_rawseti(state, shared, static_cast<int>(y + 1));
    return 1;
}

int count_rows(lua_State* state) { return give(state, static_cast<double>(check<Grid>(state, 1).size.height)); }

int to_string(lua_State* state) {
    const auto [width, height] = check<Grid>(state, 1).size;
    return give_text(state, fmt::format("Grid({}, {})", width, height));
}

// ---- a row ----

const Grid& grid_of_row(lua_State* state) {
    lua_getuservalue(state, 1);
    lua_rawgeti(state, -1, 0);
    return check<Grid>(state, lua_gettop(state));
}

int read_cell(lua_State* state, LuaCaller& caller) {
    const std::int64_t y = check<Row>(state, 1).y;
    const Grid& grid = grid_of_row(state);
    return give(state, script::grid_cell(grid.cells, check_place(state, "column", grid.size.width), y), caller);
}

int write_cell(lua_State* state, LuaCaller& caller) {
    const std::int64_t y = check<Row>(state, 1).y;
    if (lua_isnil(state, 3)) raise(state, "a nil cannot be passed to Vorex");
    GameValue value = check_value(state, 3, caller);
    const Grid& grid = grid_of_row(state);
    const std::int64_t x = check_place(state, "column", grid.size.width);
    accepted(state, script::set_grid_cell(grid.cells, x, y, std::move(value)));
    return 0;
}

int count_cells(lua_State* state) { return give(state, static_cast<double>(grid_of_row(state).size.width)); }

}  // namespace

GameValue grid_at(lua_State* state, int index, script::Intake&) {
    const Grid* const grid = held<Grid>(state, index);
    return grid ? grid->cells : GameValue::unset();
}

void push_grid(lua_State* state, const GameValue& cells, LuaCaller& caller) {
    const script::GridSize size = script::grid_size(cells);
    auto charge = caller.engine.charge(state, size.width * size.height * sizeof(GameValue));
    push_new(state, Grid{cells, size, std::move(charge)});
    lua_newtable(state);
    lua_pushvalue(state, -2);
    lua_rawseti(state, -2, 0);
    lua_setuservalue(state, -2);
}

void install_grids(lua_State* state) {
    define_class<Grid>(state, {{"__index", read_grid}, {"__len", count_rows}, {"__tostring", to_string}});
    define_class<Row>(state,
                      {{"__index", native<read_cell>}, {"__newindex", native<write_cell>}, {"__len", count_cells}});
}

}  // namespace vorex::lua
