vorex.enable_sprite(1)
vorex.delay(1e9)
