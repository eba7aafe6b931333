-- Every function of the library with values of every kind. Nothing may crash, hang or trouble a sanitizer.
local odd = { 0, -1, 3, 2.5, 2 ^ 31, -2 ^ 31, -1e300, 0 / 0, "", "i3!%5", "é\255", false, {}, { 3, 1, 2 }, table.freeze({ 1, a = 2 }),
  type, coroutine.create(type), buffer.create(4), vector.one, vorex.coord(1, 2) }
local left_out = { [table.move] = true, [table.create] = true, [string.rep] = true, [table.freeze] = true, [setmetatable] = true,
  [print] = true, [require] = true, [is] = true, [fails] = true, [done] = true }

local calls = 0
for _, library in { _G, table, string, math, bit32, utf8, buffer, vector, coroutine, os, debug } do
  for _, f in library do
    if type(f) ~= "function" or left_out[f] then continue end
    for _, a in odd do
      for place, b in odd do
        calls += 1
        pcall(f, if type(a) == "table" and not table.isfrozen(a) then table.clone(a) else a, b, odd[(calls + place) % 23], odd[calls % 7])
      end
    end
  end
end
is("true", calls > 50_000)
