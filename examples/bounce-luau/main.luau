-- Bounce: a ball flies through the field, and whoever catches it scores. The arrow keys move you.
--
-- The server runs this program once as the host, who owns the ball, and once more for each player.

local BALL = 1
local STRIDE = 4

type Hit = { index_b: number, tag_b: string }

local function runField()
  -- The host's boundaries hold for everybody's sprites.
  vorex.boundary_add("field", { { 0, 0 }, { 640, 480 } }, { solid = true, enclosure = true })
  vorex.behavior("fly", vorex.bvelocity(3, 2), vorex.bbounce(1, 1))

  vorex.enable_sprite(BALL)
  vorex.set_sprite(BALL, 304, 224, "ball", { solid = true, sync = true, tag = "ball", behavior = "fly" })
  vorex.show_sprite(BALL)

  -- The world moves the ball; the game lasts as long as the host's program does.
  while true do
    vorex.delay(1000)
  end
end

local function catch(hit: Hit)
  if hit.tag_b == "ball" then
    vorex.me.score += 1
  end
end

-- keydown knows only the keys of this program's own player.
local function speed(back: string, forth: string): number
  return (if vorex.keydown(forth) then STRIDE else 0) - (if vorex.keydown(back) then STRIDE else 0)
end

local function play(slot: number)
  local avatar = 1000 + slot
  vorex.behavior("catch", { on_collision = catch })

  vorex.enable_sprite(avatar)
  vorex.set_sprite(avatar, 64 * slot, 400, "player", { solid = true, sync = true, behavior = "catch" })
  vorex.show_sprite(avatar)

  while true do
    vorex.set_sprite(avatar, { velocity = { speed("ArrowLeft", "ArrowRight"), speed("ArrowUp", "ArrowDown") } })
    vorex.delay(16)
  end
end

vorex.screen(640, 480)
vorex.loadimg("ball.png", "ball")
vorex.loadimg("player.png", "player")

-- A record's yes is 1 and its no is 0, and 0 counts as true in Luau.
if vorex.me.ishost == 1 then
  runField()
else
  play(vorex.me.slot)
end
