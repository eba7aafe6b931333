"""Bounce: a ball flies through the field, and whoever catches it scores. The arrow keys move you.

The server runs this program once as the host, who owns the ball, and once more for each player.
"""
import vorex

BALL = 1
STRIDE = 4


def run_field():
    # The host's boundaries hold for everybody's sprites.
    vorex.boundary_add("field", ((0, 0), (640, 480)), solid=True, enclosure=True)
    vorex.behavior("fly", vorex.bvelocity(3, 2), vorex.bbounce(1, 1))

    vorex.enable_sprite(BALL)
    vorex.set_sprite(BALL, 304, 224, "ball", solid=True, sync=True, tag="ball", behavior="fly")
    vorex.show_sprite(BALL)

    # The world moves the ball; the game lasts as long as the host's program does.
    while True:
        vorex.delay(1000)


def catch(hit):
    if hit["tag_b"] == "ball":
        vorex.me["score"] += 1


def play(slot):
    avatar = 1000 + slot
    vorex.behavior("catch", on_collision=catch)

    vorex.enable_sprite(avatar)
    vorex.set_sprite(avatar, 64 * slot, 400, "player", solid=True, sync=True, behavior="catch")
    vorex.show_sprite(avatar)

    # keydown knows only the keys of this program's own player.
    while True:
        dx = vorex.keydown("ArrowRight") - vorex.keydown("ArrowLeft")
        dy = vorex.keydown("ArrowDown") - vorex.keydown("ArrowUp")
        vorex.set_sprite(avatar, velocity=(dx * STRIDE, dy * STRIDE))
        vorex.delay(16)


vorex.screen(640, 480)
vorex.loadimg("ball.png", "ball")
vorex.loadimg("player.png", "player")

if vorex.me["ishost"]:
    run_field()
else:
    play(vorex.me["slot"])
