vorex.enable_sprite(1)
for i = 0, 99 do
  vorex.delay(16)
  vorex.move_sprite(1, { i, 1 })
end
