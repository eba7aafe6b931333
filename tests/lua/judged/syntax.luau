-- Types of every form
type List<T> = { T }
type Mixed = | "a" | "b" | nil | typeof(math.abs(-1)) | (number?) | { read x: number, write [string]: any; ["y z"]: true }
type Both<A = string, B... = ...number> = List<List<A>> & <C>(name: C, B...) -> (() -> (), ...any)
export type Pack = Both<string, (number, string)>
type function same(t) return t end
local function generic<T, U...>(first: T, ...: U...): (T, U...) return first, ... end
local function two(): ...number return 1, 2 end
@[native] local function marked(f: (number) -> number?): number? return f(1) end
is("1 2 3", generic<<number>>(1, two() :: number + 1, marked(@native function() return 3 end)))
is("1", two() :: any)
const limit = 3
const function twice(n) return n * 2 end
is("6", twice(limit))

-- Words that are only sometimes keywords, and those that only Lua reserves
do
  local type, export, const, continue = 1, 2, 3, { 4 }
  type += 1; export = 5; const, type = type, const; continue[1] //= 2
  is("3 5 2 2", type, export, const, continue[1])
  local goto, goto_, _ENV, _LUAU_concat = 1, 2, 3, 4
  is("1 2 3 4a", goto, goto_, _ENV, _LUAU_concat .. "a")
end
local walker = { legs = { at = 0 } }
function walker.legs:goto(place) self.at += coroutine.yield(place) return self, place end
local walk = coroutine.wrap(function() return walker.legs:goto(2):goto(3) end)
is("2 3 3 12", walk(), walk(5), select(2, walk(7)), walker.legs.at)
function goto() return "global" end
is("global", goto())

-- Numbers and texts
is("10 0.5 5 1500 255 18446744073709552000 inf", 1_0, .5, 5., 1_5e0_2, 0XFF, 0xFFFFFFFFFFFFFFFF, 1e999)
is("0.000001 1e-07 100000000000000000000 1.5e+300 -inf nan", 1e-6, 1e-7, 1e20, 1.5e300, -1 / 0, 0 / 0)
is("123456789012345680 -0.1 5e-324", 123456789012345678, -0.1, 5e-324)
is("65 65 0 49 7 34 39 92 113 10", ("\65\x41\0001\a\"\'\\\q\
"):byte(1, -1))
is("a]]\nb 4 3", [==[
a]]
b]==], #"\u{1F600}", #"\u{D800}") --[[ a comment
]] --[ and another
is("1 nil true x2y % \"", `{1} {nil} {true} {`x{two() + 1}y`} % "`)
is("1 told", `{two()} {setmetatable({}, { __tostring = function() return "told" end })}`)

-- Operators
is("-4 512 7 true 33", -2 ^ 2, 2 ^ 3 ^ 2, 1 + 13 // 2, "a" .. "b" == "ab", 1 + 2 .. 6 // 2)
is("4 6 3 a1 1", 100 // 5 // 5, 2 * 7 // 2 - 1, "10" // 3, "a" .. two(), 1 // two())
local joined = setmetatable({}, { __concat = function(a, b) return type(a) .. type(b) end })
is("numbertable tablestring 1numbertable", 1 .. joined, joined .. 2 .. 3, 1 .. 2 .. joined)
fails("attempt to concatenate string with nil", function() return "a" .. nil end)
fails("attempt to perform arithmetic (idiv) on table and number", function() return {} // 1 end)
is("b 1 4 3 1", if false then "a" elseif 1 then "b" else "c", if true then two() else 0, 1 + if nil then 1 else 1 + 2,
  if false then 1 else if false then 2 else 3, if false then 1 else two())

local function pick(n) return if n == 1 then false elseif n == 2 then two() else if n then nil else "last" end
local outer = 5
local outer = if outer > 1 then outer + 1 else nil
local one, other = if outer then two() else 0
local cast = (if one then pick(1) else 1) :: any
is("false 1 nil last 6 1 nil false 2", pick(1), pick(2), pick(3), pick(nil), outer, one, other, cast,
  (function() return 1 + if one then 1 else nil end)())

-- Compound assignments read each part of their target once
local count, key, table_, deep = 0, 1, { 10, 20 }, { deep = { n = 2, 5 } }
local function counted(value) count += 1 return value, "more" end
counted(table_)[counted(2)] -= key; table_[key + 0] *= key + 1; (deep).deep.n ^= deep.deep[1]; deep.deep[key] %= 3
deep.deep.n /= 4; deep.deep.n ..= 1 / 4; table_[1] -= 1 - 3
is("2 22 19 80.25 2", count, table_[1], table_[2], deep.deep.n, deep.deep[1])

-- Loops
local seen, closures = "", {}
for i = 1, 3 do
  local before = i
  for j = 1, 3 do if j == 2 then continue end local both = i .. j seen ..= both if i == 3 then break end end
  if i == 2 then continue end
  local after = i * 10
  table.insert(closures, function() return before + after end)
  if i == 3 then break end
end
is("1113212331 11 33", seen, closures[1](), closures[2]())
is("2", (function() local n = 0 while true do n += 1 if n < 2 then continue end return n end end)())
local callable = setmetatable({}, { __call = function(_, _, n) return if n then nil else "called" end })
for value in callable do is("called", value) end
for _ in pairs(setmetatable({}, { __pairs = error })) do is("never") end
for _ in ipairs(setmetatable({}, { __index = { 1 }, __ipairs = error })) do is("never") end
fails("attempt to iterate over a nil value", function() for _ in nil do end end)
