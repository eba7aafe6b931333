// The JavaScript half of the `vorex` module, and the globals beside it. It runs once for each program.
// `vorex` comes with a native for each operation, helper, builtin and variable; `host` has those that stay private.
(function (vorex, host) {
  "use strict";

  // ---- coordinates and ranges ----

  class Coordinate extends Array {
    static get [Symbol.species]() { return Array; }
    get x() { return this[0]; }
    get y() { return this[1]; }
    get z() { return this[2]; }
    set x(value) { this[0] = value; }
    set y(value) { this[1] = value; }
    set z(value) { this[2] = value; }
    toString() { return `(${this.join(", ")})`; }
  }

  function coordinate(parts) {
    const made = new Coordinate();
    for (let axis = 0; axis < parts.length; axis++) made[axis] = parts[axis];
    return made;
  }

  class Range {
    constructor(start, end) {
      this.start = start;
      this.end = end;
    }
    toString() { return `${this.start} TO ${this.end}`; }
  }

  vorex.coord = function coord(...parts) {
    const made = coordinate(parts);
    for (let axis = 0; axis < parts.length; axis++)
      if (!Number.isFinite(parts[axis])) return host.checked(made);  // which refuses it
    return made;
  };
  vorex.range = (start, end) => host.checked(new Range(start, end));

  // ---- shapes and grids: the engine's own objects, with these classes behind them ----

  /** What stands in brackets was meant for a place, even if it is no good one. */
  const isPlace = (key) => typeof key === "string" && (String(+key) === key || key === "undefined" || key === "null");

  /** Lets `object[place]` of a class's objects be read by `read`, and refuses to write it. */
  function readPlaces(kind, read, refusal) {
    Object.setPrototypeOf(kind.prototype, new Proxy({}, {
      get: (base, key, object) => isPlace(key) ? read(object, +key) : Reflect.get(base, key, object),
      set(base, key, value, object) {
        if (isPlace(key)) throw new TypeError(refusal);
        return Reflect.set(base, key, value, object);
      },
    }));
  }

  const { Mutation: makeShape, Grid: makeGrid } = vorex;

  class Mutation {
    constructor(points) { return Object.setPrototypeOf(makeShape(points), new.target.prototype); }
    get points() { return host.shape_points(this); }
    get length() { return host.shape_points(this).length; }
    assign(points) { host.shape_assign(this, points); }
    copy() { return new Mutation(host.shape_points(this)); }
    concat(...others) {
      return new Mutation([this, ...others].flatMap((shape) => Array.isArray(shape) ? shape : host.shape_points(shape)));
    }
    equals(other) {
      if (!(other instanceof Mutation)) return false;
      const own = this.points, others = other.points;
      return own.length === others.length && own.every(([x, y], i) => x === others[i][0] && y === others[i][1]);
    }
    [Symbol.iterator]() { return this.points.values(); }
    toString() { return host.shape_text(this); }
    toJSON() { return this.points; }
  }
  readPlaces(Mutation, (shape, place) => host.shape_points(shape)[place], "a shape's points are changed with assign()");

  function gridRow(grid, y) {
    const cells = () => Array.from({ length: grid.width }, (_, x) => host.grid_get(grid, y, x));
    const members = { length: grid.width, [Symbol.iterator]: () => cells().values(), toJSON: cells };
    return new Proxy(members, {
      get: (_, key) => isPlace(key) ? host.grid_get(grid, y, +key) : members[key],
      set(_, key, value) {
        host.grid_set(grid, y, isPlace(key) ? +key : NaN, value);
        return true;
      },
    });
  }

  class Grid {
    constructor(...given) {
      const grid = Object.setPrototypeOf(makeGrid(...given), new.target.prototype);
      const [width, height] = host.grid_size(grid);
      return Object.defineProperties(grid, { width: { value: width }, height: { value: height } });
    }
    get length() { return host.grid_size(this)[1]; }
    *[Symbol.iterator]() {
      for (let y = 0, height = host.grid_size(this)[1]; y < height; y++) yield this[y];
    }
    rows() { return Array.from(Grid.prototype[Symbol.iterator].call(this), (row) => row.toJSON()); }
    toString() { return `Grid(${host.grid_size(this).join(", ")})`; }
    toJSON() { return this.rows(); }
  }
  readPlaces(Grid, (grid, place) => {
    const y = host.grid_row(grid, place), row = gridRow(grid, y);
    Reflect.defineProperty(grid, y, { value: row });  // found without a proxy from now on
    return row;
  }, "a grid is written cell by cell: grid[y][x] = value");

  Object.assign(vorex, { Mutation, Grid });

  // ---- players ----

  const { parse } = Reflect;  // the engine's own parser, which games don't see
  delete Reflect.parse;

  const numbered = ({ line, column }) => line * 2 ** 32 + column;  // in the order of the text
  const shape = (node) => JSON.stringify(node, (key, value) =>
    key === "loc" ? undefined : typeof value === "bigint" ? `${value}n` : value);
  const waits = (value) => /"operator":"await"|"type":"YieldExpression"/.test(shape(value));

  /** Whether a value is what the place holds and something more: `place + 1 - 2`, `[...place, 3]`, `place.concat(list)`.
      While it waits for something, others may read the place for the same program. */
  function isSum(value, place) {
    let first = value;
    while (first.type === "BinaryExpression" && "+-".includes(first.operator)) first = first.left;
    if (first.callee?.property?.name === "concat") first = first.callee.object;
    if (first.elements?.[0]?.type === "SpreadExpression") first = first.elements[0].expression;
    const isNothing = ({ elements, value }) => !(elements?.length ?? value ?? true);
    if (["||", "??"].includes(first.operator) && isNothing(first.right)) first = first.left;  // (place || 0)
    return first !== value && shape(first) === shape(place) && !waits(value);
  }

  /** All that write to a member of something: from where to where the engine may say that it is, the member's name if the
      code tells it, and whether that is added to. */
  function writesIn(code, isList) {
    const all = parse(code, { target: "module" });
    const writes = [], rest = [[isList ? all.body[0].body[0].body.body.body[0].expression.elements : all, null]];
    function note({ type, computed, property }, adds, { start, end }) {
      if (type !== "MemberExpression") return;
      writes.push({ begin: numbered(start), end: numbered(end), field: computed ? property.value : property.name, adds });
    }
    while (rest.length) {
      let [node, unit] = rest.pop();
      const { type, loc, operator, left, right } = node;
      if (!unit || type === "VariableDeclaration" || type?.endsWith("Statement")) unit = loc;
      if (type === "UpdateExpression") note(node.argument, true, unit);
      if (type === "AssignmentExpression")
        note(left, operator === "=" ? isSum(right, left) : (operator === "+=" || operator === "-=") && !waits(right), unit);
      for (const key in node)
        if (typeof node[key] === "object" && node[key] && key !== "loc")
          rest.push([node[key], type === "SequenceExpression" ? null : unit]);
    }
    return writes;
  }

  /** The engine knows where the running statement begins, and whether it has come to a part of `a, b`, or to the last call
      inside it. The parser finds its end: there a list that isn't closed can't go on. Where that shows no write, the whole
      function does. */
  function findSum(field) {
    const [found, line, column, whole, ...within] = host.running_code();
    if (found === undefined) return false;
    const method = "class A { async *f() { ";
    const open = (code) =>  // without what only its class allows
      code.replace(/#(?=[\p{L}$_])/gu, "$").replace(/\bsuper\b/g, "this ");
    let alone = open(found.replace(/^\nreturn\b/, "\nyield "));  // which may stand in a list
    for (const list of ["[", "f("])  // the statement may stand in a list of either kind itself
      try {
        parse(`${method}${list}${alone}`, { target: "module", source: "code" });
      } catch ({ lineNumber, columnNumber }) {
        const lines = alone.split(/\r\n|[\n\r\u2028\u2029]/, lineNumber);
        lines.push(new RegExp(`^.{${columnNumber}}`, "u").exec(lines.pop())?.[0]);
        alone = lines.join("\n");
      }
    const places = [[`${method}[${alone}\n] } }`, line, column, true]];
    for (const [before, after] of [["({ async *f", "})"], ["(async ", ")"], ["", ""]])  // a function, an arrow, a module
      places.push([before + open(whole) + after, within[0], within[1] + (within[0] === 1 ? before.length : 0)]);
    for (const [code, line, column, isList] of places)
      try {
        const at = numbered({ line, column });
        const writes = writesIn(code, isList).filter((write) =>
          write.begin <= at && at < write.end && (write.field === field || write.field === undefined));
        const innermost = Math.max(...writes.map((write) => write.begin));
        if (writes.length > 0) return writes.every((write) => write.adds || write.begin < innermost);
      } catch {}
    return false;
  }

  const sums = new Map();

  /** Whether the running statement adds to the field that it writes. */
  function isAdding(field) {
    const place = [...host.running_place(), field].join(" ");
    if (!sums.has(place)) sums.set(place, findSum(field));
    return sums.get(place);
  }

  /** Looks like the record that `copy` gives, anew each time. */
  function live(copy, field, write, get) {
    const own = (key) => typeof key === "string" ? field(key) : undefined;
    return new Proxy({}, {
      get: get ?? ((base, key) => own(key) ?? base[key]),
      has: (_, key) => own(key) !== undefined,
      ownKeys: () => Object.keys(copy()),
      getOwnPropertyDescriptor(_, key) {
        const value = own(key);
        return value === undefined ? undefined : { value, writable: true, enumerable: true, configurable: true };
      },
      set(_, key, value) {
        if (value === null || value === undefined) throw new TypeError(`a ${value} cannot be passed to Vorex`);
        write(String(key), value);
        return true;
      },
      defineProperty: () => false,
      deleteProperty: () => false,
      preventExtensions: () => false,
    });
  }

  function playersRecord(name, slot) {
    const copy = () => host.read_record(name, slot);
    const field = (key) => Object.values(host.read_record(name, slot, key))[0];  // however it is spelled
    const write = (key, value) => {
      if (host.write_record(name, key, value, slot)) host.write_record(name, key, value, slot, isAdding(key));
    };
    return live(copy, field, write, host.read_field.bind(null, name, slot));
  }

  function player(key) {
    if (key === "count") return host.count_players();
    const isThere = /^(0|[1-9]\d{0,2})$/.test(key) && "slot" in host.read_record("player", +key, "slot");
    return isThere ? playersRecord("player", +key) : undefined;
  }

  vorex.me = playersRecord("me");
  vorex.host = playersRecord("host");
  vorex.players = live(() => host.read_record("players"), player, () => {
    throw new TypeError("vorex.players is written field by field: vorex.players[slot].score = value");
  });

  // ---- blocks and calls ----

  function inBlock(block, body) {
    if (!block) return undefined;
    try {
      return body();
    } finally {
      host.close_block(block);
    }
  }

  for (const [name, bodyAt] of Object.entries({ frame: 0, scene: 1, with_layer: 1, with_room: 1, memorybuffer: 1 })) {
    const begin = vorex[name];
    vorex[name] = (...given) => {
      const [body] = given.splice(bodyAt, 1);
      if (typeof body !== "function") throw new TypeError(`${name}() is missing its body argument (a function)`);
      if (body[Symbol.toStringTag]?.startsWith("Async"))
        throw new TypeError(`${name}(): the body runs at once and cannot be async`);
      return inBlock(begin(...given), body);
    };
  }

  const isRecord = (value) => typeof value === "object" && value !== null && !Array.isArray(value);

  vorex.call = function call(fn, args, options) {
    if (options === undefined && isRecord(args)) [args, options] = [undefined, args];
    const { args: named, ...guard } = options ?? {};
    args ??= named ?? [];
    if (typeof fn !== "function") throw new TypeError("call(): fn must be a function");
    if (!Array.isArray(args)) throw new TypeError("call(): args must be a list");
    // The engine keeps every function that it is given, and only "once" has to tell one from another.
    const known = /once/i.test(guard.guard) ? fn : String(fn.name || "function");
    return inBlock(host.guard(known, guard), () => fn(...args));
  };

  vorex.remote = function remote(fn) {
    if (typeof fn !== "function") throw new TypeError("remote(): fn must be a function");
    host.offer(fn);
    return fn;
  };

  // ---- SQL ----

  const openDatabase = vorex.open_database;

  class Database {
    #handle;
    constructor(...given) { this.#handle = openDatabase(...given); }
    call(name, values) { return host.call_sql(this.#handle, name, { values }); }
    close() {
      const handle = this.#handle;
      this.#handle = undefined;
      host.close_database(handle);
    }
  }
  vorex.open_database = (...given) => new Database(...given);

  // ---- console ----

  function show(value) {
    const isData = typeof value === "object" && value !== null &&
      [Object.prototype.toString, Array.prototype.toString, undefined].includes(value.toString);
    if (!isData) return String(value);
    try {
      return JSON.stringify(value, (_, part) => typeof part === "bigint" ? String(part) : part) ?? "undefined";
    } catch {
      return Object.prototype.toString.call(value);  // it holds itself
    }
  }

  const shown = (values) => values.map(show).join(" ");
  const log = (...values) => vorex.print(shown(values));
  function warn(...values) {
    if (!host.write_to_log(shown(values))) log(...values);
  }

  // ---- timers and the web ----

  const open = new Map();  // what to do when an item of the agenda comes due, by its number
  let lastNumber = 0;

  function startTimer(name, fn, milliseconds, args, repeats) {
    if (typeof fn !== "function") throw new TypeError(`${name}() takes a function`);
    const number = ++lastNumber, wait = Math.max(+milliseconds || 0, repeats ? 1 : 0);
    const run = () => {
      if (repeats) host.schedule(number, wait);
      else open.delete(number);
      fn(...args);
    };
    open.set(number, { isTimer: true, run });
    host.schedule(number, wait);
    return number;
  }

  function clearTimer(number) {
    if (!open.get(number)?.isTimer) return;
    open.delete(number);
    host.cancel(number);
  }

  function response(url, status, body) {
    return { url, status, ok: status >= 200 && status <= 299, text: async () => body, json: async () => JSON.parse(body) };
  }

  function fetch(address, options) {
    return new Promise((resolve, reject) => {
      const number = ++lastNumber, url = String(address), { method, body, headers } = options ?? {};
      const failure = new TypeError();  // made here, so that it knows the line that asked
      host.start_fetch(number, url, String(method ?? "GET").toUpperCase(), body, headers);
      const run = ([status, text]) => {
        open.delete(number);
        if (status) resolve(response(url, status, text));
        else reject(Object.assign(failure, { message: text }));
      };
      open.set(number, { run });
    });
  }

  async function later(fn) {
    await undefined;
    return fn();
  }

  // ---- the globals, and what the engine's side needs ----

  const globals = {
    console: { log, info: log, debug: log, warn, error: warn },
    setTimeout: (fn, milliseconds, ...args) => startTimer("setTimeout", fn, milliseconds, args, false),
    setInterval: (fn, milliseconds, ...args) => startTimer("setInterval", fn, milliseconds, args, true),
    clearTimeout: clearTimer,
    clearInterval: clearTimer,
    queueMicrotask(fn) {
      if (typeof fn !== "function") throw new TypeError("queueMicrotask() takes a function");
      later(fn);
    },
    fetch,
  };
  for (const [name, value] of Object.entries(globals))
    Object.defineProperty(globalThis, name, { value, writable: true, configurable: true });
  Object.defineProperty(globalThis, "vorex", { value: Object.freeze(vorex) });

  return {
    coordinatePrototype: Coordinate.prototype,
    rangePrototype: Range.prototype,
    coordinate,
    range: (start, end) => new Range(start, end),
    show,
    later,
    fire: (number, outcome) => open.get(number)?.run(outcome),
    exportsSource() {
      const names = Object.keys(vorex);  // some are reserved words
      return `const { ${names.map((name) => `${name}: _${name}`)} } = vorex;
              export { ${names.map((name) => `_${name} as ${name}`)} };
              export default vorex;`;
    },
  };
})
