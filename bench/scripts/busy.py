import vorex

vorex.enable_sprite(1)
while True:
    pass
