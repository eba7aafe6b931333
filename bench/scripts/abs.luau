vorex.enable_sprite(1)
for i = 1, 2_000_000 do
  vorex.abs(i)
end
