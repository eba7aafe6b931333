local function list(t) return table.concat(t, ",") end
local t = { 1, 2 }
table.insert(t, 3) table.insert(t, 1, 0) table.insert(t, 5, 4) table.insert(t, 9, 9) table.insert(t, 0, -1)
is("0,1,2,3,4 9 -1 9", table.concat(t, ",", 1, 5), t[9], t[0], table.maxn(t))
fails("wrong number of arguments to 'insert'", table.insert, {}, 1, 2, 3)
t = { 1, 2, 3, 4 }
is("4 1 2,3 0 0", table.remove(t), table.remove(t, 1), list(t), select("#", table.remove(t, 7)), select("#", table.remove({})))
is("1,1,2,3 2,3,3 a,1,2", list(table.move({ 1, 2, 3 }, 1, 3, 2)), list(table.move({ 1, 2, 3 }, 2, 3, 1)),
  list(table.move({ 1, 2 }, 1, 2, 2, { "a" })))
fails("destination wrap around", table.move, {}, 1, 2 ^ 31 - 1, 5)
fails("too many elements to move", table.move, {}, -2, 2 ^ 31 - 1, 1)
is("0 x,x ", #table.create(5), list(table.create(2, "x")), list(table.create(0, 1)))
fails("size out of range", table.create, -1)
is("2 3 nil nil", table.find({ 1, 5, 5 }, 5), table.find({ 1, 5, 5 }, 5, 3), table.find({ 1 }, 2), table.find({ 1, nil, 3 }, 3))
is("1", table.find({ vector.create(1, 1, 1) }, vector.one))
fails("index out of range", table.find, {}, 1, 0)
is("2-3 10.52 ", table.concat({ 1, 2, 3 }, "-", 2), table.concat({ 1, 2 }, 0.5), table.concat({ 1 }, "", 2, 1))
fails("invalid value (table) at index 2 in table for 'concat'", table.concat, { 1, {} })
is("2 3 nil", table.unpack({ 1, 2, 3 }, 2, 4))
is("3 2 1 2", table.pack(nil, 2, nil).n, table.getn({ 1, 2 }), unpack({ 1, 2 }))
fails("too many results to unpack", table.unpack, {}, 1, 1e7)
t = { 3, 1, 2 }
table.sort(t) is("1,2,3", list(t))
table.sort(t, function(a, b) return a > b end) is("3,2,1", list(t))
fails("attempt to compare", table.sort, { 1, "a" })
fails("invalid order function", table.sort, { 1, 2, 3, 4, 5 }, function() return true end)
is("b2 2:y", table.foreach({ b = 2 }, function(k, v) return k .. v end),
  table.foreachi({ "x", "y", "z" }, function(i, v) return if i > 1 then `{i}:{v}` else nil end))
t.key = 1 table.clear(t) is("nil", next(t))
local sly = setmetatable({}, { __len = function() return 3 end, __index = function() return 1 end })
is(" 0 0 3", list(sly), table.getn(sly), select("#", table.unpack(sly)), #table.clone(sly))
for name, f in table do
  if name ~= "pack" and name ~= "create" then fails("table expected", f, "no", 1, 1, 1) end
end

-- frozen tables
local written = {}
local meta = { __index = function(self, key) return if table.isfrozen(self) then key .. "!" else "?" end, __add = rawequal }
local cold = table.freeze(setmetatable({ 3, 4, name = "n" }, meta))
is("n a! 2 2 nil n true", cold.name, cold.a, #cold, rawlen(cold), rawget(cold, "a"), rawget(cold, "name"), cold + cold)
is("2 3,4 4 2 3 4", table.find(cold, 4), list(cold), table.move(cold, 1, 2, 1, {})[2], table.maxn(cold), unpack(cold))
for _, walk in { pairs, ipairs, function(t) return t end } do
  for key, value in walk(cold) do table.insert(written, `{key}={value}`) end
end
is("1=3,2=4,name=n,1=3,2=4,1=3,2=4,name=n", list(written))
local copy = table.clone(cold)
copy.name = "m"
is("m n ? true nil", copy.name, cold.name, copy.a, getmetatable(copy) == meta, getmetatable(table.freeze({})))
for _, write in { function(t) table.insert(t, 1) end, table.remove, table.clear, table.sort, function(t) t.new = 1 end, function(t) t[1] = nil end,
  function(t) setmetatable(t, nil) end, function(t) table.move({ 1 }, 1, 1, 1, t) end } do
  fails("attempt to modify a readonly table", write, cold)
end
local listening = table.freeze(setmetatable({ old = 1 }, { __newindex = written }))
listening.new = "heard"
is("heard", written.new)
fails("attempt to modify a readonly table", function() listening.old = 2 end)
fails("table is already frozen", table.freeze, cold)
fails("protected metatable", table.freeze, setmetatable({}, { __metatable = 1 }))
fails("protected metatable", table.clone, setmetatable({}, { __metatable = 1 }))
