-- blocks give their body's results, and end however it ends
is("1 nil 3", vorex.frame(function() return 1, nil, 3 end))
vorex.enable_sprite(9)
vorex.move_sprite(9, { 1, 1 })
fails("inside", vorex.scene, "s", function() vorex.move_sprite(9, { 5, 5 }) error("inside") end, { fast = true })
is("1", vorex.spritex(9))
is("in", vorex.with_layer(2, function() return vorex.with_room("cave", function() return "in" end, {}) end))
vorex.behavior("still", vorex.bstop())
vorex.set_sprite(9, { behavior = "still", behavior_params = {} })
vorex.memorybuffer("made", function() end, { width = 12, height = 8 })
fails("scene(): the body is a function, not a number", vorex.scene, "s", 1)
fails("attempt to yield across", coroutine.wrap(vorex.frame), coroutine.yield)

-- call
local own = {}
is("true", vorex.call(rawequal, { own, own }))
is("0 2 0", vorex.call(function(...) return select("#", ...) end, { guard = "single" }), vorex.call(math.abs, { args = { -2 } }),
  select("#", vorex.call(error, {}, { guard = { "host" } })))
local function once() error("failed") end
for _ = 1, 2 do fails("failed", vorex.call, once, { guard = "once" }) end
fails("guard_fails= goes with guard=", vorex.call, print, { guard_fails = true })
fails('call() has no parameter called "gard"', vorex.call, print, { gard = "once" })
fails("args is a list", vorex.call, print, 1)
fails("make the function with vorex.remote", vorex.with_player, 1, print)

-- results of callbacks
vorex.register("nothing", function() end)
vorex.register("sum", function(list) return list[1] + list[2], "more" end)
vorex.register("keep", function(value) own.kept = value end)
vorex.basic("CALL KEEP(NOTHING() + SUM([1, 2]))")
is("3", own.kept)

-- The main code goes on while a thread is in the middle of a wait, and both go on beside one that only computes.
local log, spins = "", 0
vorex.call_thread(function() while true do spins += 1 end end, { id = "busy" })
vorex.call_thread(function() log ..= "<" repeat vorex.delay(1) until log == "<m" log ..= "t" end)
repeat until log == "<" and spins > 0
log ..= "m"
repeat vorex.delay(1) until log == "<mt"
vorex.stop_thread("busy")
local before
repeat before = spins vorex.delay(10) until spins == before

-- A coroutine that waits on another thread can't be resumed or closed.
local waiting = coroutine.create(function() own.waits = true repeat vorex.delay(1) until own.enough end)
vorex.call_thread(function() coroutine.resume(waiting) end)
repeat vorex.delay(1) until own.waits
is("false cannot resume normal coroutine", coroutine.resume(waiting))
fails("cannot close normal coroutine", coroutine.close, waiting)
own.enough = true
