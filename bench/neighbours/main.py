# The same game as main.bas.
import random
import time

import vorex

HERO, CROWD = 10, 1000
longest, last = 0, time.perf_counter()
vorex.loadimg("box.png", "box")


def answer(slot, number=0):
    vorex.event("answer", args=[number], target="client", slot=slot)


def begin(slot):
    global longest
    longest = 0
    answer(slot)


def tell_longest(slot):
    answer(slot, int(max(longest, time.perf_counter() - last) * 1000))


def hits(slot):
    answer(slot, vorex.host["hits"])


def hit(slot):
    vorex.host["hits"] = vorex.host["hits"] + 1
    answer(slot)


def ask(slot):
    answer(slot)


# ---- What a neighbour does ----


def keep(settings):
    vorex.me["bag"] = settings
    answer(vorex.me["slot"])


def note(text):
    vorex.event("note", args=[text], target="client", slot=vorex.me["slot"])


def make_map():
    ground = [[(x + y) % 2 for x in range(1000)] for y in range(1000)]
    vorex.create_map(ground, layer_to=1, tileset="box", tilesize=16)
    return ground


def scene():
    ground = make_map()
    while True:
        with vorex.scene("menu"):
            vorex.create_map(ground, layer_to=1, tileset="box", tilesize=16)
        vorex.delay(100)


def trace():
    make_map()
    while True:
        vorex.boundary_add_from_layer("ground", 1, solid=True)
        vorex.boundary_delete("ground")
        vorex.delay(16)


def path(before, goal):
    began = time.perf_counter()
    while time.perf_counter() - began < 1:
        pass
    return goal


class Unit:
    goal = None


def compute():
    unit = Unit()
    while True:
        unit.goal = path(unit.goal, vorex.host["goal"])


def search():
    grid = vorex.Grid(1000, 1000, 0)
    while True:
        vorex.me["n"] = vorex.me["n"] + len(vorex.astar(grid, (0, 0), (999, 990)))


def work():
    for i in range(2000):
        pass
    vorex.delay(16)


def heal():
    rounds, began = 0, time.perf_counter()
    while time.perf_counter() - began < 3:
        if vorex.me["hp"] <= 0: vorex.me["hp"] = 100
        work()
        rounds += 1
    answer(vorex.me["slot"], rounds)


def idle():
    rounds, began = 0, time.perf_counter()
    while time.perf_counter() - began < 3:
        work()
        rounds += 1
    answer(vorex.me["slot"], rounds)


def place(count, width=1, **options):
    for i in range(count):
        vorex.set_sprite(CROWD + i, 100 + i % width, 100 + i // 20 % width, "box", tag="crowd", sync=True, **options)
        vorex.show_sprite(CROWD + i)


def ignore(hit):
    pass


def hunt():
    vorex.behavior("hunt", vorex.bfollow(HERO, 1, speed=3), on_collision=ignore)
    vorex.set_sprite(HERO, 0, 0, "box", velocity=(1, 1), sync=True)
    vorex.show_sprite(HERO)
    place(400, behavior="hunt")


def meet():
    vorex.behavior("meet", on_collision=ignore)
    place(1000, behavior="meet")


def heap():
    place(5000, 200)
    while True:
        for a, b in vorex.collisions():
            break


def press():
    place(1000, solid=True, sprites=["crowd"])
    while True:
        for i in range(1000):
            vorex.move_sprite(CROWD + i, (100, 100))
        vorex.delay(16)


def hang():
    place(5000, 200)
    for i in range(1, 5000):
        vorex.set_sprite(CROWD + i, parent=CROWD + i - 1, rigid=True)
    while True:
        vorex.move_sprite(CROWD, (random.random() * 100, 100))
        vorex.delay(16)


def save():
    text = "x" * 17_000_000
    while True:
        with open("much", "w") as file:
            file.write(text)


def store():
    vorex.define_sql("make", "CREATE TABLE blobs (data)")
    vorex.define_sql("fill", """
        WITH RECURSIVE counted(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM counted WHERE n < 300)
        INSERT INTO blobs SELECT zeroblob(1000000) FROM counted""")
    database = vorex.open_database("blobs.db", "rw")
    database.call("make")
    database.call("fill")
    answer(vorex.me["slot"])
    while True:
        vorex.delay(1000)


vorex.call_event(tell_longest, "longest")
for handler in (begin, hits, hit, ask, keep, note, scene, trace, compute, search, heal, idle, hunt, meet, heap, press,
                hang, save, store):
    vorex.call_event(handler, handler.__name__)

if not vorex.me["ishost"]:
    answer(vorex.me["slot"], vorex.me["slot"])
    while True:
        vorex.delay(1000)

vorex.set_sprite(1, 0, 0, "box", sync=True)
vorex.show_sprite(1)
count = 0
while True:
    vorex.delay(16)
    now = time.perf_counter()
    longest, last = max(longest, now - last), now
    count += 1
    vorex.host["round"] = count
    vorex.move_sprite(1, (count % 300, 0))
    there = sum(slot in vorex.players for slot in range(1, 100))
    if count % 30 == 0:
        with open("round", "w") as file:
            file.write(str(count))
