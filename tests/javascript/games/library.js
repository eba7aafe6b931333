// Modules, promise jobs and timers.
import same, { left, yield as giveWay, Grid } from "vorex";
import { checkAll } from "./check";
import { count, url } from "./lib/counter";
import * as again from "lib/../lib/counter.mjs";

const sleep = (milliseconds) => new Promise((go) => setTimeout(go, milliseconds));

await checkAll([
  [() => [same === vorex, left("abc", 2), giveWay === vorex.yield, Grid === vorex.Grid], '[true,"ab",true,true]'],
  [() => [count(), again.count(), url, import.meta.url], '[1,2,"lib/counter.mjs","main.js"]'],
  [async () => (await import("./lib/slow")).default, "lib/counter.mjs and 3"],
  [async () => (await import("vorex")).mousex, "undefined"],
  [() => import("./nope"), "Error: no module './nope' in the game (looked for nope.js and nope.mjs)"],
  [() => import("../game/check.js"), /^Error: no module/],
  [() => import("/etc/passwd"), /^Error: no module/],
  [() => import("./lib/broken"), /^SyntaxError/],
  [() => import("./lib/broken"), /^SyntaxError/],
  [() => import("./lib/failing"), "RangeError: at its top"],

  [async () => {
    const log = [];
    setTimeout(() => log.push("timer"), 0);
    Promise.resolve().then(() => log.push("job"));
    queueMicrotask(() => log.push("task"));
    vorex.delay(5);
    log.push("main");
    await sleep(1);
    return log.join(" ");
  }, "main job task timer"],
  [async () => {
    const log = [], note = (word) => log.push(word);
    setTimeout(note, 0, "a");
    clearTimeout(setTimeout(note, 0, "cleared"));
    setTimeout(note, NaN, "b");
    const distant = setTimeout(note, Infinity, "distant");
    setTimeout(note, -5, "c");
    await sleep(1);
    clearTimeout(distant);
    return log.join(" ");
  }, "a b c"],
  [() => new Promise((done) => {
    let ticks = 0;
    const interval = setInterval(() => { if (++ticks === 3) clearInterval(interval), done(ticks); }, 1);
  }), "3"],
  [() => setTimeout("code"), "TypeError: setTimeout() takes a function"],
  [async () => {
    for (let i = 0; i < 1000; i++) await Promise.reject(i).catch(() => {});
    return "all were handled";
  }, "all were handled"],
  [() => fetch("ftp://nowhere"), /^TypeError: ./],

  // A callback's async code goes on while the main code waits, and while it computes.
  [() => {
    let done = false;
    vorex.call_thread(async () => { await 0; await 0; done = true; });
    while (!done) vorex.delay(1);
  }, "undefined"],
  [() => {
    let ticks = 0;
    vorex.call_timer(() => ticks++, 1, { unit: "milliseconds", id: "t" });
    while (ticks < 30);
    vorex.stop_timer("t");
  }, "undefined"],

  // It may empty an array at any moment, but not while the engine goes through it.
  [() => {
    const full = Array.from({ length: 200_000 }, (_, i) => i + 0.5);
    let list = [], emptied = 0, inTheMiddle = 0;
    vorex.call_timer(() => { list.length = 0; emptied++; }, 1, { unit: "milliseconds", id: "t" });
    while (emptied < 8) {
      list = full.slice();
      const before = emptied;
      list.join();
      inTheMiddle += emptied - before;
      (list = full.slice()).sort();
    }
    vorex.stop_timer("t");
    return inTheMiddle;
  }, "0"],

  // Turns nest: the code beneath goes on only when the thread on top of it has ended.
  [() => {
    let log = "";
    vorex.call_thread(() => { log += "<"; vorex.delay(30); log += ">"; });
    while (!log) vorex.delay(1);
    return log;
  }, "<>"],
  [() => {
    let depth = 0, deepest = 0, ended = 0;
    const visit = (number) => {
      deepest = Math.max(deepest, ++depth);
      if (number < 50) vorex.call_thread(visit, { id: `${number}`, args: [number + 1] });
      do vorex.delay(1); while (deepest < 32);
      depth--, ended++;
    };
    visit(1);
    while (ended < 50) vorex.delay(1);
    return deepest;
  }, "32"],
  [() => {
    let log = "";
    vorex.call_thread(() => {
      vorex.call_thread(() => { vorex.stop_thread("busy"); log += "stopped"; }, { id: "other" });
      try { for (;;); } finally { log += " finally"; }
    }, { id: "busy" });
    while (!log) vorex.delay(1);
    return log;
  }, "stopped"],

  // limits that a game may catch
  [() => (function again() { vorex.delay(0); again(); })(), /too much recursion/],
  [() => { const all = []; for (;;) all.push(new Uint8Array(1e7)); }, "out of memory"],
  [() => [typeof WeakRef, typeof WebAssembly, [1, 2].at(-1)], '["function","undefined",2]'],

  // From here on the module runs in that thread's turn.
  [() => new Promise((go) => vorex.call_thread(() => go("woken"))), "woken"],
]);
