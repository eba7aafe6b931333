// A player's way from a link into the game.
"use strict";
const assert = require("node:assert/strict");
const path = require("node:path");
const test = require("node:test");
const {openTab, startProxy} = require("../browser");
const {Server} = require("../server");

const ann = {username: "ann", display_name: "Ann", password: "password"};

async function signIn(tab, values = {Username: " ann ", Password: "password"}) {
    await tab.enter(values);
    await tab.button("Sign in").click();
}

test("a player is asked to sign in, gets the game and is told that they are in", async t => {
    const tab = await openTab(t), proxy = await startProxy(t), name = `</script><b>"&'__VOREXNET_BASE__`;
    const server = proxy.server =
        await Server.start(t, ["--jwt-secret", "given", "--cart-display-name", name, "--public-http-url", `${proxy.url}/`]);
    await server.post("/api/users", ann);
    await tab.page.goto(`${proxy.url}/login`);
    await signIn(tab);
    await tab.sees("Server is not in local-authority mode.");

    await server.post("/api/settings/local-auth", {enabled: true});
    const earlier = await server.post("/api/user-login", ann);  // from another device: no reason to close the page
    await server.join(`token=${earlier.token}`);
    await tab.page.goto(`${proxy.url}/?name=A%26B`, {waitUntil: "commit"});
    await signIn(tab, {});
    await tab.sees("Username and password required.");
    await signIn(tab, {Username: "ann", Password: "wrong"});
    await tab.sees("Invalid username or password.");
    await tab.isSound("login");
    await signIn(tab);

    await tab.sees("Still working on it…");
    assert.deepEqual([await tab.page.title(), await tab.page.textContent("h1")], [name, name]);
    await tab.sees(`The descriptor opens ${name} in`);
    const token = new URL(tab.page.url()).searchParams.get("jwt"), query = `?token=${token}&name=A%26B`;
    const link = text => tab.page.getByRole("link", {name: text}).getAttribute("href");
    assert.equal(await link("Open in VorexPlayer"), `${proxy.url.replace("http", "vorexnet")}/api/descriptor${query}`);
    assert.equal(await link("Download"), `/pong/api/descriptor/download${query}`);
    assert.equal(await tab.page.locator("#brand").evaluate(image => image.naturalWidth + image.naturalHeight), 640);
    await tab.isSound("play");

    await tab.page.evaluate(() => window.close = () => document.title = "closed");
    await server.join(`token=${token}`);
    await tab.sees("You're in! It's safe to close this tab.");
    await tab.page.waitForFunction(() => document.title === "closed");
    await tab.isSound("play-in");
});

test("the token never leaves the server's origin, and the viewer joins with it", async t => {
    const tab = await openTab(t), viewer = path.join(__dirname, "../../../examples/viewer");
    const server = await Server.start(t, ["--jwt-secret", "given", "-p", viewer]);
    await server.post("/api/users", ann);
    await server.post("/api/settings/local-auth", {enabled: true});
    const landing = async next => {
        const page = await tab.page.context().newPage();  // the play page leaves a question open in its tab
        await page.goto(`${server.url}/login?next=${encodeURIComponent(next)}`);
        await page.getByLabel("Username").fill("ann");
        await page.getByLabel("Password").pressSequentially("password\n");
        await page.waitForURL(/jwt=/, {waitUntil: "commit"});
        return page;
    };
    for (const next of ["//evil.example", "/\\evil.example", "/\t/evil.example", "https://evil.example", "javascript:1", "//"])
        assert.equal((await landing(next)).url().split("?")[0], `${server.url}/play`, next);
    assert.match((await landing("/health?a=b")).url(), /\/health\?a=b&jwt=/);

    const page = await landing("");
    await page.goto(server.url + await page.getByRole("link", {name: "Play in this browser"}).getAttribute("href"));
    await page.getByText("You are in slot 1.").waitFor();
    await server.post("/api/control", {type: "broadcast", message: "Dinner!"});
    await page.getByText("Dinner!").waitFor();
    await server.post("/api/control", {type: "kick", slot: 1});
    await page.getByText("You were kicked.").waitFor();
});
