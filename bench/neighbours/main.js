// The same game as main.bas.
const HERO = 10, CROWD = 1000;
let longest = 0, last = Date.now();
vorex.loadimg("box.png", "box");

const answer = (slot, number = 0) => vorex.event("answer", { args: [number], target: "client", slot });

const begin = (slot) => {
  longest = 0;
  answer(slot);
};
const tellLongest = (slot) => answer(slot, Math.max(longest, Date.now() - last));
const hits = (slot) => answer(slot, vorex.host.hits);
const hit = (slot) => {
  vorex.host.hits = vorex.host.hits + 1;
  answer(slot);
};
const ask = (slot) => answer(slot);

// ---- What a neighbour does ----

const keep = (settings) => {
  vorex.me.bag = settings;
  answer(vorex.me.slot);
};
const note = (text) => vorex.event("note", { args: [text], target: "client", slot: vorex.me.slot });

const makeMap = () => {
  const ground = Array.from({ length: 1000 }, (_, y) => Array.from({ length: 1000 }, (_, x) => (x + y) % 2));
  vorex.create_map(ground, { layer_to: 1, tileset: "box", tilesize: 16 });
  return ground;
};
const scene = () => {
  const ground = makeMap();
  const change = () =>
    vorex.scene("menu", () => vorex.create_map(ground, { layer_to: 1, tileset: "box", tilesize: 16 }));
  vorex.call_timer(change, 100, "milliseconds");  // a loop here would hold up what it has interrupted
};
const trace = () => {
  makeMap();
  for (;;) {
    vorex.boundary_add_from_layer("ground", 1, { solid: true });
    vorex.boundary_delete("ground");
    vorex.delay(16);
  }
};

const path = (before, goal) => {
  for (const began = Date.now(); Date.now() - began < 1000;);
  return goal;
};
const compute = () => {
  const unit = {};
  for (;;) unit.goal = path(unit.goal, vorex.host.goal);
};
const search = () => {
  const grid = new vorex.Grid(1000, 1000, 0);
  for (;;) vorex.me.n = vorex.me.n + vorex.astar(grid, vorex.coord(0, 0), vorex.coord(999, 990)).length;
};

const work = () => {
  for (let i = 0; i < 40000; i++);
  vorex.delay(16);
};
const heal = () => {
  let rounds = 0;
  for (const began = Date.now(); Date.now() - began < 3000; rounds++) {
    if (vorex.me.hp <= 0) vorex.me.hp = 100;
    work();
  }
  answer(vorex.me.slot, rounds);
};
const idle = () => {
  let rounds = 0;
  for (const began = Date.now(); Date.now() - began < 3000; rounds++) work();
  answer(vorex.me.slot, rounds);
};

const place = (count, width, options) => {
  for (let i = 0; i < count; i++) {
    const x = 100 + i % width, y = 100 + Math.floor(i / 20) % width;
    vorex.set_sprite(CROWD + i, x, y, "box", { tag: "crowd", sync: true, ...options });
    vorex.show_sprite(CROWD + i);
  }
};
const ignore = () => {};
const hunt = () => {
  vorex.behavior("hunt", vorex.bfollow(HERO, 1, { speed: 3 }), { on_collision: ignore });
  vorex.set_sprite(HERO, 0, 0, "box", { velocity: [1, 1], sync: true });
  vorex.show_sprite(HERO);
  place(400, 1, { behavior: "hunt" });
};
const meet = () => {
  vorex.behavior("meet", { on_collision: ignore });
  place(1000, 1, { behavior: "meet" });
};
const heap = () => {
  place(5000, 200);
  for (;;) for (const hit of vorex.collisions()) break;
};
const press = () => {
  place(1000, 1, { solid: true, sprites: ["crowd"] });
  for (;;) {
    for (let i = 0; i < 1000; i++) vorex.move_sprite(CROWD + i, [100, 100]);
    vorex.delay(16);
  }
};

const hang = () => {
  place(5000, 200);
  for (let i = 1; i < 5000; i++) vorex.set_sprite(CROWD + i, { parent: CROWD + i - 1, rigid: true });
  for (;;) {
    vorex.move_sprite(CROWD, [Math.random() * 100, 100]);
    vorex.delay(16);
  }
};

const save = () => {
  const text = "x".repeat(17_000_000);
  for (;;) vorex.save_text("much", text);
};
const store = () => {
  vorex.define_sql("make", "CREATE TABLE blobs (data)");
  vorex.define_sql("fill", `
    WITH RECURSIVE counted(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM counted WHERE n < 300)
    INSERT INTO blobs SELECT zeroblob(1000000) FROM counted`);
  const database = vorex.open_database("blobs.db", "rw");
  database.call("make");
  database.call("fill");
  answer(vorex.me.slot);
  for (;;) vorex.delay(1000);
};

/** In timers, since an endless loop would hold up what it has interrupted. */
const compute_again = (milliseconds) => {
  const run = () => {
    for (const began = Date.now(); Date.now() - began < milliseconds;);
  };
  for (const id of ["a", "b", "c"]) vorex.call_timer(run, 10, { unit: "milliseconds", id });
};
const think = () => compute_again(50);
const ponder = () => compute_again(300);
const linger = (shapes) => new Promise((go) => setTimeout(() => go(shapes), 100));

const handlers = {
  begin, longest: tellLongest, hits, hit, ask, keep, note, scene, trace, compute, search, heal, idle, hunt, meet, heap,
  press, hang, save, store, think, ponder, linger,
};
for (const event in handlers) vorex.call_event(handlers[event], event);

if (!vorex.me.ishost) {
  answer(vorex.me.slot, vorex.me.slot);
  for (;;) vorex.delay(1000);
}

vorex.set_sprite(1, 0, 0, "box", { sync: true });
vorex.show_sprite(1);
for (let count = 1;; count++) {
  vorex.delay(16);
  const now = Date.now();
  longest = Math.max(longest, now - last);
  last = now;
  vorex.host.round = count;
  vorex.move_sprite(1, [count % 300, 0]);
  let there = 0;
  for (let slot = 1; slot < 100; slot++) if (vorex.players[slot]?.connected) there++;
  if (count % 30 === 0) vorex.save_text("round", String(count));
}
