vorex.enable_sprite(1)
while true do
end
