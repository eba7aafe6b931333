is("Luau number nil nil nil nil", _VERSION, type(gcinfo()), collectgarbage, loadstring, string.dump, os.exit)
is("1 2", assert(1, 2))
fails("assertion failed!", assert, false)
fails("0.3333333333333333", assert, nil, 1 / 3)
fails("string expected", assert, false, {})
fails("", assert)
is("false 0.3333333333333333", pcall(error, 1 / 3))
is("false nil", pcall(error))
is("false plain", pcall(function() error("plain", 0) end))
is("table", type(select(2, pcall(error, {}))))
is("false got x", xpcall(error, function(e) return "got " .. e end, "x"))
is("true 1", xpcall(math.abs, error, -1))
fails("function expected", xpcall, type)
is("2 b b", select("#", nil, nil), select(2, "a", "b"), select(-1, "a", "b"))
fails("index out of range", select, 0)

is("16 100 nan -inf 35 5 1.5", tonumber("0x10"), tonumber(" 1e2 "), tonumber("nan"), tonumber("-inf"), tonumber("z", 36),
  tonumber(101, 2), tonumber(1.5))
is("nil nil nil nil nil", tonumber(""), tonumber("1_0"), tonumber("0b1"), tonumber({}), tonumber("2", 2))
fails("base out of range", tonumber, "1", 99)
fails("", tonumber)
is("1 table: 0x", tostring(setmetatable({}, { __tostring = function() return 1 end })), tostring({}):sub(1, 9))
fails("must return a string", tostring, setmetatable({}, { __tostring = function() return {} end }))
fails("", tostring)
is("table function thread nil", typeof(setmetatable({}, { __type = "x" })), typeof(type), type(coroutine.create(type)), type(nil))
fails("", type)

local guarded = setmetatable({ 1 }, { __metatable = "mine", __index = error, __newindex = error, __len = error })
is("mine nil 1 3 true false", getmetatable(guarded), rawget(guarded, 2), rawlen(guarded), rawlen("abc"),
  rawset(guarded, 2, 1) == guarded, rawequal(guarded, {}))
is("true nil", getmetatable("").__index == string, getmetatable(1))
fails("cannot change a protected metatable", setmetatable, guarded, {})
fails("nil or table expected", setmetatable, {}, 1)
fails("table or string expected", rawlen, 1)
is("nil 1 a", next({}), next({ "a" }))
fails("invalid key to 'next'", next, {}, 1)
for _, f in { next, pairs, ipairs, rawget, rawset, setmetatable, unpack } do fails("table expected", f, 1, 1, 1) end

local finalized = false
local meta = { __gc = function() finalized = true end }
for _ = 1, 50_000 do setmetatable({}, meta) end
is("false function", finalized, type(meta.__gc))

-- coroutine
local routine
routine = coroutine.create(function(a)
  is("running true true", coroutine.status(routine), coroutine.running() == routine, coroutine.isyieldable())
  is("true true", pcall(coroutine.isyieldable))
  is("normal", coroutine.wrap(coroutine.status)(routine))
  is("false cannot resume running coroutine", coroutine.resume(routine))
  fails("cannot close running coroutine", coroutine.close, routine)
  table.sort({ 1, 2 }, function() is("false", coroutine.isyieldable()) end)
  return coroutine.yield(a + 1, nil)
end)
is("true 2 nil", coroutine.resume(routine, 1))
is("suspended true a b", coroutine.status(routine), coroutine.resume(routine, "a", "b"))
is("dead false cannot resume dead coroutine", coroutine.status(routine), coroutine.resume(routine))
routine = coroutine.create(error)
is("false x", coroutine.resume(routine, "x"))
is("false x", coroutine.close(routine))
is("true", coroutine.close(routine))
routine = coroutine.create(type)
is("true false cannot resume dead coroutine", coroutine.close(routine), coroutine.resume(routine))
is("nil false", coroutine.running(), coroutine.isyieldable())
fails("inside", coroutine.wrap(error), "inside")
fails("attempt to yield across", coroutine.yield)
for _, name in { "create", "wrap", "resume", "status", "close" } do fails("expected, got number", coroutine[name], 1) end

-- os
is("946728000 980985661 nil", os.time({ year = 2000, month = 1, day = 1 }),
  os.time({ year = 2000, month = 14, day = 1, hour = 0, min = 1, sec = 1 }), os.time({ year = 1960, month = 1, day = 1 }))
fails("field 'day' missing", os.time, { year = 2000 })
is("1970-01-02 00:00:05 Fri 2 6", os.date("!%Y-%m-%d %X %a", 86405), os.date("!*t", 86405).yday, os.date("!*t", 86405).wday)
fails("invalid conversion specifier", os.date, "%Q")
is("3 true true", os.difftime(5, 2), os.time() > 1e9, os.clock() <= os.clock())

-- debug
local function named(a, b, ...) local name, count, more = debug.info(1, "na") return name, count, more end
is("named 2 true", named())
is("true true 0", debug.info(named, "f") == named, debug.info(1, "l") == debug.info(named, "l") + 2, select("#", debug.info(99, "s")))
is("[C] -1", debug.info(type, "sl"))
fails("invalid option", debug.info, 1, "x")
fails("duplicate option", debug.info, 1, "ss")
fails("level can't be negative", debug.info, -1, "s")
local function traced() local text = debug.traceback("why") return text end
is("true", traced():match("^why\n[^\n]+:%d+ function traced\n") ~= nil)
routine = coroutine.create(function() coroutine.yield() end)
coroutine.resume(routine)
is("true true", debug.traceback(routine):match(":%d+\n$") ~= nil, debug.info(routine, 1, "l") > 0)
