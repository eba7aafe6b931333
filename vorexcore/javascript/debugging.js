// Drives the engine's `Debugger` object. It has a global of its own, with the natives `fileNumber` and `atLine`.
(function (game, prelude, mainFile) {
  "use strict";

  const watch = new Debugger(), global = watch.addDebuggee(game);
  const showInGame = global.makeDebuggeeValue(prelude.show);
  const evaluated = { url: "<debug>" };

  // ---- lines ----

  const files = new WeakMap();  // for each script that has run, its file's number if it is the game's
  const reached = new WeakMap();  // for each frame, its last statement
  let mainScope;

  const fileOf = (frame) => files.get(frame.script);
  const goOnIf = (mayGoOn) => mayGoOn ? undefined : null;

  /** A line counts once, however many statements it has, and again in a loop's next round. */
  function atStatement(frame, statement) {
    const last = reached.get(frame);
    reached.set(frame, statement);
    if (last?.lineNumber === statement.lineNumber && last.offset < statement.offset) return undefined;
    return goOnIf(atLine(fileOf(frame), statement.lineNumber));
  }

  watch.onEnterFrame = (frame) => {
    const script = frame.script;
    if (files.has(script)) return;
    files.set(script, fileNumber(script.url ?? ""));
    if (fileOf(frame) === undefined) return;
    if (frame.type === "module" && script.url === mainFile) mainScope = frame.environment;
    for (const statement of script.getPossibleBreakpoints())
      if (statement.isStepStart) script.setBreakpoint(statement.offset, { hit: (at) => atStatement(at, statement) });
  };

  const lineOf = (frame) => frame.script.getOffsetMetadata(frame.offset).lineNumber;

  watch.onDebuggerStatement = (frame) =>
    fileOf(frame) === undefined ? undefined : goOnIf(atLine(fileOf(frame), lineOf(frame), true));

  /** The running calls of the game's own files, the innermost first. */
  function gameFrames() {
    const frames = [];
    for (let frame = watch.getNewestFrame(); frame; frame = frame.older)
      if (fileOf(frame) !== undefined) frames.push(frame);
    return frames;
  }

  /** Empty for the main module. */
  function nameOf(frame) {
    if (frame.type === "module") return frame.script.url === mainFile ? "" : "<module>";
    return frame.callee?.displayName || "(anonymous)";
  }

  // ---- values ----

  const isObject = (value) => value instanceof Debugger.Object;
  const wellFormed = (text) => text.replace(/\p{Surrogate}/gu, "\uFFFD");

  function printed(value) {
    const text = isObject(value) ? showInGame.call(undefined, value)?.return : String(value);
    return wellFormed(typeof text === "string" ? text : `[object ${value.class}]`);
  }

  function shown(value) {
    const longest = 300, text = typeof value === "string" ? JSON.stringify(value) : printed(value);
    return text.length > longest ? wellFormed(text.slice(0, longest)) + "…" : text;
  }

  const typeOf = (value) => value === null ? "null" : isObject(value) ? value.class : typeof value;
  const described = ([name, value]) => [name, shown(value), typeOf(value)];
  const listed = (variables) => [...variables].filter(([, value]) => !value?.callable).flatMap(described);

  // ---- scopes ----

  /** From that one outwards, up to the module's. */
  function scopesFrom(innermost) {
    const scopes = [];
    for (let scope = innermost; scope?.parent?.parent; scope = scope.parent) scopes.push(scope);
    return scopes;
  }

  /** Those that have a value now. An inner one hides an outer one of its name. */
  function variablesOf(scopes) {
    const variables = new Map();
    for (const scope of scopes)
      for (const name of scope.names()) {
        if (variables.has(name) || name === "arguments") continue;
        const value = scope.getVariable(name);  // any other object says why there is none
        if (typeof value !== "object" || value === null || isObject(value)) variables.set(name, value);
      }
    return variables;
  }

  /** Stands in for a scope that is about to end. */
  function copyOf(scope) {
    const variables = variablesOf([scope]);
    return {
      names: () => [...variables.keys()],
      getVariable: (name) => variables.get(name),
      setVariable: (name, value) => variables.set(name, value),
    };
  }

  /** What the game has put into `globalThis`. */
  function gamesGlobals() {
    return global.getOwnPropertyNames()
      .map((name) => [name, global.getOwnPropertyDescriptor(name)])
      .filter(([, property]) => property.enumerable && "value" in property)
      .map(([name, property]) => [name, property.value]);
  }

  /** Where there is no frame, code runs on copies of the variables, which are written back. */
  function evaluateIn(scopes, source) {
    const before = variablesOf(scopes), names = [...before.keys()];
    const all = `[eval(${JSON.stringify(source)}), ${names}]`;
    const completion = global.executeInGlobalWithBindings(all, Object.fromEntries(before), evaluated);
    if (!completion?.return) return completion;
    const valueAt = (place) => completion.return.getOwnPropertyDescriptor(place).value;
    for (const [place, name] of names.entries()) {
      if (Object.is(valueAt(place + 1), before.get(name))) continue;
      try {
        scopes.find((scope) => scope.names().includes(name)).setVariable(name, valueAt(place + 1));
      } catch (error) {
        return { throw: String(error) };
      }
    }
    return { return: valueAt(0) };
  }

  function isExpression(text) {
    try {
      return Boolean(new Function(`return (${text}\n);`));
    } catch {
      return false;
    }
  }

  /** Whether it has worked, and its value or its error as a text. */
  function outcome(text, run, show) {
    const givesValue = isExpression(text), completion = run(givesValue ? `(${text}\n)` : text);
    if (!completion) return [false, "halted"];
    if ("throw" in completion) return [false, printed(completion.throw)];
    return [true, givesValue ? show(completion.return) : ""];
  }

  // ---- standpoints: what the engine's side asks, answered in flat lists ----

  function standpoint(keep = (scope) => scope) {
    const frames = gameFrames(), [frame] = frames;
    const calls = frames.flatMap((each) => [wellFormed(nameOf(each)), fileOf(each), lineOf(each)]);
    const scopes = scopesFrom(frame?.environment ?? mainScope).map(keep);
    const run = (source) => frame?.onStack ? frame.eval(source, evaluated) : evaluateIn(scopes, source);
    return {
      calls: () => calls,
      locals: () => listed(variablesOf(scopes.slice(0, -1))),
      globals: () => listed(new Map([...gamesGlobals(), ...variablesOf(scopes.slice(-1))])),
      inspect: (name) => [...new Map([...gamesGlobals(), ...variablesOf(scopes)])]
        .filter(([found]) => found === name).flatMap(described),
      evaluate: (text) => outcome(text, run, shown),
      print: (text) => outcome(text, run, printed),
      runAtTop: (text) => outcome(text, (source) => evaluateIn(scopesFrom(mainScope), source), shown),
    };
  }

  // Only later does it turn out that nobody catches an error. By then the calls that it has left are gone.
  const thrownObjects = new WeakMap();
  let lastThrow;

  watch.onExceptionUnwind = (frame, value) => {
    if (fileOf(frame) === undefined || (isObject(value) && thrownObjects.has(value))) return;
    if (isObject(value)) thrownObjects.set(value, standpoint(copyOf));
    else if (!Object.is(lastThrow?.value, value) || lastThrow?.callers.get(frame) !== frame.offset)
      lastThrow = { value, at: standpoint(copyOf), callers: new Map(gameFrames().slice(1).map((each) => [each, each.offset])) };
  };

  return {
    depth: () => gameFrames().length,
    here: standpoint,
    whereThrown(thrown) {
      const value = global.makeDebuggeeValue(thrown);
      if (isObject(value)) return thrownObjects.get(value) ?? standpoint();
      return lastThrow && Object.is(lastThrow.value, value) ? lastThrow.at : standpoint();
    },
  };
})
