-- What main.js has for threads that compute.
local longest, last = 0, os.clock()
vorex.loadimg("box.png", "box")

local function answer(slot, number)
  vorex.event("answer", { args = { number or 0 }, target = "client", slot = slot })
end

local function think(milliseconds)
  for _, id in { "a", "b", "c" } do
    vorex.call_thread(function()
      while true do
        local began = os.clock()
        while os.clock() - began < milliseconds / 1000 do end
        vorex.delay(10)
      end
    end, { id = id })
  end
end

vorex.call_event(function(slot)
  longest = 0
  answer(slot)
end, "begin")
vorex.call_event(function(slot) answer(slot, math.floor(math.max(longest, os.clock() - last) * 1000)) end, "longest")
vorex.call_event(function(slot) answer(slot, vorex.host.hits) end, "hits")
vorex.call_event(function(slot)
  vorex.host.hits = vorex.host.hits + 1
  answer(slot)
end, "hit")
vorex.call_event(answer, "ask")
vorex.call_event(function(shapes)
  vorex.delay(100)
  return shapes
end, "linger")
vorex.call_event(function() think(50) end, "think")
vorex.call_event(function() think(300) end, "ponder")

if vorex.me.ishost ~= 1 then
  answer(vorex.me.slot, vorex.me.slot)
  while true do vorex.delay(1000) end
end

vorex.set_sprite(1, 0, 0, "box", { sync = true })
vorex.show_sprite(1)
for count = 1, math.huge do
  vorex.delay(16)
  local now = os.clock()
  longest, last = math.max(longest, now - last), now
  vorex.host.round = count
  vorex.move_sprite(1, { count % 300, 0 })
end
