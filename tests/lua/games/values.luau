local coord, range = vorex.coord, vorex.range

-- into the engine and back
local record = vorex.clone({ Name = "a", list = { 1.5, true, {} }, at = coord(1, 2), span = range(1, 2), cold = table.freeze({ 7 }) })
is("a 1.5 1 0 (1, 2) 2 7", record.name, record.list[1], record.list[2], #record.list[3], record.at, record.span.stop, record.cold[1])
is("[1,2.5,9007199254740992] Coordinate 3", vorex.serialize({ 1, 2.5, 2 ^ 53 }), typeof(vorex.clone(vector.one)), #vorex.clone(vector.one))
is("Angeliqu\u{FFFD} 1", vorex.clone(string.sub("Angeliqué", 1, 9)), vorex.clone({ ["\255"] = 1 })["\u{FFFD}"])
local c = vorex.lerp(coord(0, 0), coord(10, 20), 0.5)
is("5 10 2 nil nil true true false", c.x, c[2], #c, c.z, c[3], c == coord(5, 10), vorex.match("hello", "h*o"), vorex.match("a", "b"))
local area = range({ 0, 1 }, coord(2, 3))
is("Range 1 2 true", typeof(area), area.start.y, area.stop.x, area == range(coord(0, 1), { 2, 3 }))
fails("a Coordinate never changes", function() c.x = 1 end)

local ring = {}
ring[1] = ring
for wanted, value in {
  ["Vorex numbers must be finite, and this one is inf"] = math.huge,
  ["Vorex numbers must be finite, and this one is NaN"] = vector.create(0 / 0, 0),
  ["a table passed to Vorex is a list or has string keys, such as scores[tostring(slot)]"] = { [2] = 0 },
  ["a function cannot be passed to Vorex"] = { print },
  ["a thread cannot be passed to Vorex"] = coroutine.create(print),
  ["a buffer cannot be passed to Vorex"] = buffer.create(1),
  ["a GridRow cannot be passed to Vorex"] = vorex.Grid(1, 1)[1],
  ["a value for Vorex is nested too deeply, or holds itself"] = ring,
} do
  is("false " .. wanted, pcall(vorex.clone, value))
end
fails("is a list or has string keys", vorex.clone, { 1, nil, 3 })
fails("is a list or has string keys", vorex.clone, { 1, a = 2 })
fails("is a list or has string keys", vorex.clone, { a = 1, [true] = 2 })
is("nil", next(vorex.clone(setmetatable({}, { __index = error, __len = error, __iter = error }))))
fails("a coordinate is a table of numbers, and this one holds a string", coord, 1, "2")
fails("a coordinate is a table of numbers, and this one holds a table", vorex.move_sprite, 1, { 1, {} })
fails("must be finite", vorex.move_sprite, 1, { 1, 1 / 0 })
fails("a range is two numbers, or two coordinates of the same size", range, 1, c)
fails("a callback is a function, not a number", vorex.call_thread, 1)
fails("left() takes 2 arguments (1 given)", vorex.left, "a")

-- options
vorex.enable_sprite(1, {})
vorex.newimage(8, 8, 0, "box")
vorex.set_sprite(1, 4, 5, "box")
vorex.set_sprite(1, nil, nil, nil, { tag = "one", alpha = nil })
is("4 1", vorex.spritex(1), vorex.sprites("one")[1])
vorex.set_sprite(table.freeze({ id = 1, tag_ = "two" }))
is("1", #vorex.sprites({ tag = "two" }))
fails('has no parameter called "nope"', vorex.set_sprite, 1, { nope = print })
fails("both by position and by name", vorex.hide_sprite, 1, { id = 1 })

-- the module
is("true number true", require("vorex") == vorex, type(vorex.mousex), vorex.rnd ~= vorex.rnd)
fails("vorex has no member 'LEFT'", function() return vorex.LEFT end)
fails("vorex has no member 'guard'", function() return vorex.guard end)
fails("attempt to modify a readonly table", function() vorex.abs = nil end)
fails("attempt to modify a readonly table", rawset, vorex, "new", 1)

-- files
vorex.save_bytes("a.bin", "\0\255")
vorex.save_text("a.txt", "é\255")
is("\0\255 é\255", vorex.load_bytes("a.bin"), vorex.load_text("a.txt"))
fails("none.txt: ", vorex.load_text, "none.txt")
fails("../a.txt: ", vorex.save_text, "../a.txt", "")
