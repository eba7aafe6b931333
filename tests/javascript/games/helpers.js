// The part of the module that has JavaScript's own shapes.
import { checkAll } from "./check";

const { Grid, Mutation } = vorex;
const triangle = () => new Mutation([[0, 0], vorex.coord(4, 0), [0, 4]]);

await checkAll([
  // grids
  [() => { const g = new Grid(3, 2, "x"); g[1][2] = 9; return [`${g}`, g.length, g[0].length, g.width, g.rows()]; },
   '["Grid(3, 2)",2,3,3,[["x","x","x"],["x","x",9]]]'],
  [() => [...new Grid(2, 1, { fill: 7 })].map((row) => [...row]), "[[7,7]]"],
  [() => new Grid(3, 2)[0][3], "RangeError: column 3 is outside the grid (0 to 2)"],
  [() => new Grid(3, 2)[-1], "RangeError: row -1 is outside the grid (0 to 1)"],
  [() => new Grid(3, 2)[0.5], "TypeError: a grid's row is a whole number"],
  [() => { new Grid(3, 2)[0][undefined] = 1; }, "TypeError: a grid's column is a whole number"],
  [() => { new Grid(3, 2)[0][0] = null; }, "TypeError: a grid's cell can't be empty"],
  [() => { new Grid(3, 2)[0] = [1, 2, 3]; }, /^TypeError: a grid is written cell by cell/],
  [() => new Grid(0, 2), "RangeError: a grid is at least 1 x 1"],
  [() => Grid.prototype.rows.call(triangle()), "TypeError: this is not a vorex.Grid"],
  [() => Object.create(new Grid(1, 1))[0], "TypeError: this is not a vorex.Grid"],
  [() => new (class extends Grid { corner() { return this[0][0]; } })(1, 1, 5).corner(), "5"],

  // shapes
  [() => { const s = triangle(), t = s.copy(); t.assign([[1, 1.5]]); return [`${t}`, s.concat(t).length, s[1], s[3]]; },
   '["Mutation((1, 1.5))",4,[4,0],null]'],
  [() => [triangle().equals(triangle()), triangle().equals(new Mutation([])), triangle().equals(1)], "[true,false,false]"],
  [() => [[...triangle()][2], vorex.clone(triangle())[1]], "[[0,4],[4,0]]"],
  [() => new Mutation([1]), "TypeError: a shape is a list of (x, y) points"],
  [() => { const s = triangle(); vorex.set_mutationpoint(s, 0, [5, 6]); return s.points[0]; }, "[5,6]"],
  [() => { const s = triangle(); vorex.set_polygon(1, { bind: s }); s.assign([[1, 1]]); }, /keeps its 3 points/],
  [() => Mutation.prototype.assign.call(new Grid(1, 1), []), "TypeError: this is not a vorex.Mutation"],
  [() => Mutation.prototype.toString.call(7), "TypeError: this is not a vorex.Mutation"],

  // players
  [() => { vorex.me.score = 3; return [vorex.me.score, vorex.players[1].score, "score" in vorex.me, { ...vorex.me }.score]; },
   "[3,3,true,3]"],
  [() => [vorex.players.count, vorex.players[2], vorex.me.none, Object.keys(vorex.players).sort()], '[1,null,null,["1","count"]]'],
  [() => { vorex.host.mode = { level: [1, 2] }; return vorex.host; }, '{"mode":{"level":[1,2]}}'],
  [() => {
    vorex.host.roundTime = 5;
    vorex.host.roundTime++;
    return [vorex.host.roundTime, "roundTime" in vorex.host, "" in vorex.host, Object.keys(vorex.host).includes("roundtime")];
  }, "[6,true,false,true]"],
  [() => { vorex.me.score = null; }, "TypeError: a null cannot be passed to Vorex"],
  [() => { vorex.me.score = new Set(); }, "TypeError: a Set cannot be passed to Vorex"],
  [() => { vorex.players[1] = {}; }, /^TypeError/],

  // blocks
  [() => [vorex.frame(() => 1), vorex.with_layer(1, () => 2), vorex.scene("s", () => 3, { fast: true })], "[1,2,3]"],
  [() => vorex.memorybuffer("b", () => "drawn", { width: 4, height: 4 }), "drawn"],
  [() => vorex.with_room("r", async () => {}), "TypeError: with_room(): the body runs at once and cannot be async"],
  [() => vorex.frame(), "TypeError: frame() is missing its body argument (a function)"],
  [() => {
    try {
      vorex.memorybuffer("b", () => { throw 1; }, { width: 4, height: 4 });
    } catch {}
    vorex.enable_sprite(1);  // would be refused inside it
  }, "undefined"],

  // calls
  [() => [vorex.call(Math.max, [1, 2]), vorex.call(() => 1, [], { guard: "player" }), vorex.call(() => 3, { guard: "single" })],
   "[2,null,3]"],
  [() => {  // "once" tells functions apart that have the same name
    const [outer, inner] = ["outer", "inner"].map((own) => function same(next) {
      return own + (next ? vorex.call(next, { guard: "once" }) : "");
    });
    return vorex.call(outer, [inner], { guard: "once" });
  }, "outerinner"],
  [() => vorex.call(Math.max, [], { guard_fails: true }), "TypeError: call(): guard_fails= goes with guard="],
  [() => vorex.with_player(1, () => {}), /^TypeError: with_player\(\): make the function with vorex.remote/],
  [() => vorex.behavior("b", 5), "TypeError: a behavior command is made by vorex.bvelocity(...) and the rest"],
  [() => vorex.behavior("b", vorex.path([[0, 0], [5, 5]], { loop: true }), vorex.bstop()), "undefined"],
  [() => {
    let got;
    vorex.register("twice", async (n) => n * 2);
    vorex.register("never", () => new Promise(() => {}));
    vorex.register("keep", (...all) => { got = all; });
    vorex.basic("CALL KEEP(TWICE(4), NEVER(), (1, 2))");
    return got;
  }, "[8,0,[1,2]]"],
  [() => vorex.basic(5), "TypeError: vorex.basic(source) takes Vorex BASIC, as text"],

  // files and SQL
  [() => { vorex.save_bytes("b", new Uint8Array([9, 0, 255]).subarray(1)); return [...vorex.load_bytes("b")]; }, "[0,255]"],
  [() => { vorex.save_text("t", "é"); return vorex.load_text("t"); }, "é"],
  [() => vorex.load_text("none.txt"), /^Error: none.txt: /],
  [() => {
    vorex.define_sql("echo", "SELECT @a AS Got", { params: { a: "NUMBER" } });
    vorex.open_database("e.db", "rw").close();
    const database = vorex.open_database("e.db", { mode: "rw" }), rows = database.call("echo", { a: 2 });
    database.close();
    database.close();
    try {
      database.call("echo");
    } catch (error) {
      return [rows, error.message];
    }
  }, '[[{"Got":2}],"this database is closed"]'],
]);
