// Values into the engine and back, and how a call is bound.
import { checkAll } from "./check";

const { clone, coord, serialize } = vorex;
const ring = [];
ring.push(ring);
const nested = (depth) => depth ? [nested(depth - 1), 0] : 1;
const fail = () => { throw new EvalError("mine"); };

await checkAll([
  // numbers and texts
  [() => [clone(true), clone(false), clone(2.5), clone(-0), clone(2 ** 53), clone(5n)], "[1,0,2.5,0,9007199254740992,5]"],
  [() => serialize([2n ** 63n - 1n, 3, 1e19]), "[9223372036854775807,3,10000000000000000000]"],
  [() => clone(2n ** 63n), "RangeError: vorex.clone(): a BigInt for Vorex fits into 64 bits, and this one does not"],
  [() => vorex.abs(Infinity), "RangeError: vorex.abs(): Vorex numbers must be finite, and this one is inf"],
  [() => vorex.abs(NaN), /this one is NaN$/],
  [() => [clone("é😀\0z"), vorex.len("é😀")], '["é😀\\u0000z",2]'],
  [() => clone({ "\udc00": "a\ud83d" }), '{"\ufffd":"a\ufffd"}'],
  [() => [vorex.match("hello", "h*o"), vorex.match("a", "b")], "[true,false]"],

  // lists and records
  [() => [clone([[1, 2, 3], [4, 5, 6]])[1][0], clone([[1], [2, 3]]), clone([])], "[4,[[1],[2,3]],[]]"],
  [() => clone({ Name$: "x", gone: undefined, none: null }), '{"name":"x"}'],
  [() => clone({ 7: { in: [1] } }), '{"7":{"in":[1]}}'],
  [() => clone(new (class { hp = 3; })()), '{"hp":3}'],
  [() => clone(new Proxy([1, 2], {})), "[1,2]"],
  [() => Object.keys(clone(JSON.parse('{"__proto__": {"a": 1}}'))), '["__proto__"]'],
  [() => clone([1, , 2]), "TypeError: vorex.clone(): a list for Vorex has no gaps"],
  [() => clone(new Map()), "TypeError: vorex.clone(): a Map cannot be passed to Vorex"],
  [() => clone([clone]), "TypeError: vorex.clone(): a function cannot be passed to Vorex"],
  [() => clone(Symbol()), "TypeError: vorex.clone(): a symbol cannot be passed to Vorex"],

  // limits
  [() => clone(nested(100)).length, "2"],
  [() => clone(nested(101)), "RangeError: vorex.clone(): a value for Vorex is nested too deeply, or holds itself"],
  [() => clone(ring), /nested too deeply, or holds itself/],
  [() => clone(new Array(4e9)), "RangeError: vorex.clone(): a value for Vorex is too large"],
  [() => clone("x".repeat(2 ** 30 - 2)), /too large|out of memory/],
  [() => clone(Object.assign(coord(1, 2), { length: 4e9 })), /too large/],
  [() => { const r = vorex.range(1, 2); r.start = r; return clone(r); }, /holds itself/],

  // the game's own code in the middle of a conversion
  [() => clone({ get a() { return fail(); } }), "EvalError: mine"],
  [() => clone(new Proxy({}, { ownKeys: fail })), "EvalError: mine"],
  [() => clone(new Proxy([], { get: fail })), "EvalError: mine"],
  [() => { const { proxy, revoke } = Proxy.revocable([], {}); revoke(); return clone(proxy); }, /^TypeError/],
  [() => { const list = [{ get a() { list.length = 0; return 1; } }, 2]; return clone(list); }, /no gaps/],
  [() => { const deep = { get a() { return clone(deep); } }; return clone(deep); }, /too much recursion/],
  [() => vorex.set_sprite(1, { get alpha() { return fail(); } }), "EvalError: mine"],

  // coordinates and ranges
  [() => { const c = vorex.lerp(coord(0, 0), coord(10, 20), 0.5), [x, y] = c; return [c.x, c[1], x, y, `${c}`]; },
   '[5,10,5,10,"(5, 10)"]'],
  [() => coord(1, "2"), "TypeError: a coordinate is a list of numbers, and this one holds a string"],
  [() => coord(1, NaN), /must be finite/],
  [() => clone(vorex.range(1, 5)), '{"start":1,"end":5}'],
  [() => clone(vorex.range(coord(1, 2), [3, 4])).end.y, "4"],
  [() => vorex.range(1, coord(1, 2)), "TypeError: a range is two numbers, or two coordinates of the same size"],

  // binding
  [() => vorex.left("a"), "TypeError: left() takes 2 arguments (1 given)"],
  [() => vorex.enable_sprite(), /^TypeError: enable_sprite\(\) is missing its/],
  [() => vorex.enable_sprite(1, { colour: 2 }), 'TypeError: enable_sprite() has no parameter called "colour"'],
  [() => vorex.enable_sprite(1, { id: 1 }), /both by position and by name/],
  [() => {
    vorex.enable_sprite({ id: 2 });
    vorex.move_sprite(2, [3, 4], {});
    vorex.set_sprite(2, null, undefined, { alpha_: 0.5, tag: "t", pattern: undefined });
    return [vorex.spritex(2), vorex.spritey(2), vorex.sprites("t")];
  }, "[3,4,[2]]"],
  [() => vorex.call_timer(5, 1), "TypeError: vorex.call_timer(): a callback is a function, not a number"],

  // the module
  [() => [vorex.nothing, vorex.resolve, vorex.read_record, typeof vorex.mousex], '[null,null,null,"number"]'],
  [() => new Set(Array.from({ length: 5 }, () => vorex.rnd)).size > 1, "true"],
  [() => { vorex.abs = 1; }, /^TypeError/],
  [() => { vorex.more = 1; }, /^TypeError/],
]);
