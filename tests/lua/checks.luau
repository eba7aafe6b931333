-- Runs before each file of judged/ and games/; `done()` runs after it.
local failed = {}

local function shown(...)
  local texts = {}
  for i = 1, select("#", ...) do texts[i] = tostring((select(i, ...))) end
  return table.concat(texts, " ")
end

-- The values, with blanks between them, are that text.
function is(wanted: string, ...)
  if shown(...) ~= wanted then table.insert(failed, `not "{wanted}" but "{shown(...)}"`) end
end

-- The call fails, and its error holds that text.
function fails(wanted: string, f, ...)
  local worked, message = pcall(f, ...)
  if worked or not string.find(tostring(message), wanted, 1, true) then
    table.insert(failed, `no error with "{wanted}" but {shown(worked, message)} for ({shown(...)})`)
  end
end

function done()
  if #failed > 0 then error(table.concat(failed, "\n"), 0) end
end
