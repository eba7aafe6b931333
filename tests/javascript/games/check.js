// What the games in this folder test with. Each is played as a main.js, and saves its verdict.
const failures = [];

const shown = (value) => typeof value === "string" ? value : JSON.stringify(value) ?? "undefined";

/** What `body` gives, as JSON unless it is a text, or "TypeError: ..." for what it throws, must be `expected`. */
export async function check(body, expected) {
  let got;
  try {
    got = shown(await body());
  } catch (error) {
    got = String(error);
  }
  if (expected instanceof RegExp ? !expected.test(got) : got !== expected)
    failures.push(`${body}\n    gives ${got}\n    not   ${expected}`);
}

export async function checkAll(cases) {
  for (const [body, expected] of cases) await check(body, expected);
  vorex.save_text("out.txt", failures.join("\n") || "passed");
}
