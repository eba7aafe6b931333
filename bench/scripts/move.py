import vorex


def main():
    for i in range(2_000_000):
        vorex.move_sprite(1, (i, 0))


vorex.enable_sprite(1)
main()
