import vorex


def main():
    for i in range(2_000_000):
        vorex.abs(i)


vorex.enable_sprite(1)
main()
