-- What sets Luau apart from Lua 5.2.
-- It needs nothing of checks.luau, so it also serves as a main file.
local failed = {}
local function is(wanted, ...)
  local got = {}
  for i = 1, select("#", ...) do got[i] = tostring((select(i, ...))) end
  if not table.concat(got, " "):find(wanted, 1, true) then table.insert(failed, `{wanted} is {table.concat(got, " ")}`) end
end
local function done() if #failed > 0 then error(table.concat(failed, "\n"), 0) end end

type Pair<T = number> = { first: T, rest: { [string]: T? } | "none", call: <U...>(U...) -> (T, ...any) }
export type Of = typeof(is) & (a: number) -> ()
@native local function first<T>(a: T, ...: any): T return a end
local type_, continue, goto = type, 1, { goto = 2 }
is("5 1000 255 1 2", first(0b101) :: number, 1_000, 0xF_F, continue, goto.goto)
is("0.3333333333333333 0.30000000000000004 9007199254740992 1e+21 3 -0", 1 / 3, "" .. 0.1 + 0.2, 2 ^ 53, 1e21, 6 / 2, -0 * 1)
is("-4 1 inf 18446744073709552000", -7 // 2, -7 % 2, 1 // 0, 4294967296 * 4294967296)
is("{1} a`b é ab", `\{{#{ `{1}` }}} a\`b \u{E9}`, "a\z
  b")
is("false nil 2", if nil then 1 else false, if true then nil else 1, if false then 1 elseif 0 then 2 else 3)
local calls, t, s = 0, { n = 1 }, ""
local function same() calls += 1 return t end
same().n += 6; same()["n"] //= 2; s ..= t.n
is("2 3", calls, s)
repeat calls += 1 local over = calls > 5 if calls == 4 then continue end local more = calls s ..= more until over
for k, v in { 5, 6, 7 } do if v == 6 then continue end s ..= `,{k}:{v}` end
is("3356,1:5,3:7", s)
local odd = setmetatable({}, { __len = function() return 9 end, __idiv = function() return "q" end, __iter = function() return ipairs { "x" } end })
for k, v in odd do is("1 x 9 q", k, v, #odd, odd // 1) end
local Class = { kind = "c" }
Class.__index = Class
local cold = table.freeze(setmetatable({ 1, 2, n = 3 }, table.freeze(Class)))
is("true 2 3 c 1,2 true", table.isfrozen(cold), #cold, cold.n, cold.kind, table.concat(cold, ","), getmetatable(cold) == Class)
for _, write in { function() cold.n = 4 end, function() table.insert(cold, 1) end, function() rawset(cold, 1, 1) end } do
  is("attempt to modify a readonly table", pcall(write))
end
is("7 ab", coroutine.wrap(function() pcall(coroutine.yield, 7) end)(), ("abcde"):sub(1, 5 / 2))
is("nil nil nil nil", io, package, dofile, load)
done()

is("a|b| 2 x,x 10 3 -3 -1", table.concat(("a,b,"):split(","), "|"), table.find({ 4, 5 }, 5), table.concat(table.create(2, "x"), ","),
  math.clamp(15, 0, 10), math.round(2.5), math.round(-2.5), math.sign(-4))
is("0.3333333333333333 true 2 0.1", table.concat { 1 / 3 }, ("%* %d %s"):format(true, 2.5, 0.1))
is("false 3 15 50", table.isfrozen(table.clone(cold)), table.clone(cold).n, math.lerp(10, 20, 0.5), math.map(5, 0, 10, 0, 100))
is("2 é 233 258 3", utf8.len("é!"), utf8.char(233), utf8.codepoint("é"), string.unpack(">I2", string.pack("<I2", 513)))
is("31 3 16777216", bit32.countlz(1), bit32.countrz(8), bit32.byteswap(1))
local bytes = buffer.create(4)
buffer.writei16(bytes, 1, -2)
is("buffer buffer 65534 4", type(bytes), typeof(bytes), buffer.readu16(bytes, 1), buffer.len(bytes))
is("buffer access out of bounds", pcall(buffer.readu32, bytes, 1))
local v = vector.create(3, 4, 0)
is("vector 6, 8, 0 5 true 0.10000000149011612", type(v), v * 2, vector.magnitude(v), v == vector.create(3, 4, 0), vector.create(0.1, 0, 0).x)
local routine = coroutine.create(coroutine.yield)
is("true true dead", coroutine.resume(routine), coroutine.close(routine), coroutine.status(routine))
is("attempt to iterate over a number value", pcall(function() for _ in 5 :: any do end end))
done()
