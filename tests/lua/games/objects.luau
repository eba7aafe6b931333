-- grids
local grid = vorex.Grid(3, 2, 5)
grid[2][3] = 9
is("9 5 2 3 3 2 Grid Grid(3, 2) 5,5,9", grid[2][3], grid[1][1], #grid, #grid[1], grid.width, grid.height, typeof(grid), grid,
  table.concat(grid:rows()[2], ","))
is("false column 4 is outside the grid (1 to 3)", pcall(function() return grid[1][4] end))
fails("row 0 is outside the grid (1 to 2)", function() return grid[0] end)
fails("a grid's row is a whole number", function() return grid[1.5] end)
fails("a grid's column is a whole number", function() grid[1].x = 1 end)
fails("a nil cannot be passed to Vorex", function() grid[1][1] = nil end)
fails("a Grid has no member 'depth'", function() return grid.depth end)
fails("a grid is at least 1 x 1", vorex.Grid, 0, 1)
fails("Grid expected, got GridRow", grid.rows, grid[1])
local row = vorex.Grid(2, 1, "kept")[1]
for _ = 1, 300 do vorex.Grid(300, 300) end  -- more than a program may hold at once
is("kept The metatable is locked", row[2], getmetatable(row))

-- shapes
local shape = vorex.Mutation({ { 0, 0 }, vorex.coord(10, 5.5) })
local copy = shape:copy()
is("Mutation((0, 0), (10, 5.5)) Mutation 2 5.5 nil 10 true 4", shape, typeof(shape), #shape, shape[2].y, shape[3], shape.points[2].x,
  shape == copy, #(shape + copy))
copy:assign({ { 1, 2 } })
is("Mutation((1, 2)) false Mutation() true", copy, shape == copy, vorex.Mutation({}), vorex.clone(shape) == shape)
fails("a Mutation adds to another Mutation", function() return 1 + shape end)
fails("a shape is a list of (x, y) points", shape.assign, shape, { 1 })
fails("Mutation expected, got Grid", shape.copy, grid)
fails("a Mutation has no member 'size'", function() return shape.size end)

-- What a weak table gives back may have been destroyed already.
local weak = setmetatable({}, { __mode = "k" })
for _ = 1, 300 do
  weak[vorex.Mutation({ { 1, 2 } })], weak[vorex.Grid(9, 9)[1]] = true, true
  for thing in weak do pcall(function() return #thing, thing[1], vorex.clone(thing) end) end
end

-- records
vorex.me.score = 3
vorex.host.Mode = "tag"
vorex.me.score += 1
is("4 tag nil 4 nil", vorex.me.score, vorex.host.mode, vorex.me.nothing, vorex.clone(vorex.me).score, vorex.players[300])
local cut = string.sub("Angeliqué", 1, 9)
vorex.me[cut] = (vorex.me[cut] or 0) + 1
is("1", vorex.me[cut])
local seen = {}
for key, value in vorex.me do seen[key] = value end
is("4", seen.score)

-- databases
vorex.define_sql("one", "SELECT @n AS Given", { params = { n = "NUMBER" }, defaults = { n = 2 } })
local database = vorex.open_database("a.db", "rw")
is("7 2", database:call("one", { n = 7 })[1].Given, database:call("one", {})[1].Given)
fails("Database expected, got string", database.call, "one")
database:close()
database:close()
fails("this database is closed", database.call, database, "one")
