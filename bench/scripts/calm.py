import vorex

vorex.enable_sprite(1)
for i in range(100):
    vorex.delay(16)
    vorex.move_sprite(1, (i, 1))
