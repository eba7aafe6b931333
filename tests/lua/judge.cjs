// Asks the real Luau, built as WebAssembly: node judge.cjs FILE_OF_JUDGED | slips.txt
const { readFileSync } = require("node:fs");
const { pathToFileURL } = require("node:url");

async function judge(path) {
  const { LuauState } = await import(pathToFileURL(`${process.env.NODE_PATH}/luau-web/src/index.js`));
  const state = await LuauState.createAsync();
  const text = readFileSync(path, "utf8");
  if (path.endsWith(".luau")) {
    const checks = readFileSync(`${__dirname}/checks.luau`, "utf8");
    return state.loadstring(`do ${checks} end do ${text} end done()`, "judged", true)();
  }
  for (const row of text.trim().split("\n").filter((row) => !row.startsWith("#"))) {
    const [line, , source] = row.split(" | ");
    const answer = state.loadstring(source.replaceAll("⏎", "\n"), "slip", false);
    if (typeof answer !== "string" || !answer.includes(`]:${line}:`)) throw new Error(`${row}: ${answer}`);
  }
}

judge(process.argv[2]).catch((error) => {
  console.error(error.message);
  process.exitCode = 1;
});
