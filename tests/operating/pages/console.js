// The console, as it is used on a distant machine: through a proxy, under a path, over plain HTTP.
"use strict";
const assert = require("node:assert/strict");
const crypto = require("node:crypto");
const test = require("node:test");
const {openTab, startProxy} = require("../browser");
const {Server, stay, until} = require("../server");

const admin = {authorization: "Bearer given"};

async function open(t, files) {
    const tab = await openTab(t), proxy = await startProxy(t);
    const options = ["-s", "--admin-password", "given", "--public-http-url", `${proxy.url}/`, "--cart-display-name", "<b>Pong"];
    const server = proxy.server = await Server.start(t, options, {files, name: "my pong"});
    await tab.page.goto(`${proxy.url}/admin`);
    const signIn = async password => {
        await tab.sees("Enter the admin password to continue");
        await tab.page.keyboard.press("Control+A");
        await tab.page.keyboard.type(`${password}\n`);
    };
    return {tab, proxy, server, signIn};
}

test("players are shown, spoken to and kicked", async t => {
    const {tab, proxy, server, signIn} = await open(t);
    await signIn("wrong");
    await tab.sees("Invalid password");
    await tab.isSound("console-login");
    await signIn("given");
    const name = `<img src=x onerror=alert(1)>${"W".repeat(40)}`;
    const ann = await server.join("name=Ann"), other = await server.join(`name=${encodeURIComponent(name)}`);
    for (const text of ["Running", name, "3 of 4 slots", "<b>Pong", /^\d+ B$/]) await tab.sees(text);
    assert.equal(await tab.page.getByRole("button", {name: "Kick"}).count(), 2);

    await tab.enter({"Message to all": "  Dinner!  "});
    await tab.button("Broadcast").click();
    await ann.heard('"message":"Dinner!"');
    await tab.sees("Fired OnServerBroadcast on 2 client(s)");
    await tab.isSound("console");

    await tab.button("Kick Ann").click();
    await tab.reply("Cancel");
    await tab.button(`Kick ${name}`).press("Enter");
    await tab.isSound("console-kick");
    await tab.reply("Kick");
    await other.heard("KICKED");
    await other.closed;
    await tab.sees("2 of 4 slots");
    assert.equal(await tab.page.evaluate(() => document.activeElement.textContent), "Connected players");

    const {cart} = await server.get("/api/cart-info");
    assert.equal(await tab.page.evaluate(() => navigator.clipboard), undefined);
    assert.equal(await tab.copiedBy("Copy descriptor URL"), `${proxy.url}/api/descriptor/download`);
    assert.equal(await tab.copiedBy("Copy cart URL"), `${proxy.url}/carts/${cart.filename.replace(" ", "%20")}`);
    const [download] = await Promise.all([tab.page.waitForEvent("download"), tab.page.getByText("Download descriptor").click()]);
    assert.equal(download.suggestedFilename(), `${cart.stem}.vorexnet`);
    await tab.page.getByRole("link", {name: "Settings"}).click();
    await tab.page.getByRole("link", {name: "Back to console"}).click();
    await tab.sees("2 of 4 slots");

    await tab.page.goto(`${server.url}/admin`);  // as through a tunnel
    await signIn("given");
    await tab.sees("2 of 4 slots");
    await tab.page.getByRole("link", {name: "Settings"}).click();
    await tab.sees("sqlite at");
});

test("the cap's bar changes its colour, and a server that is gone is missed", async t => {
    const {tab, server, signIn} = await open(t, {"main.bas": stay, "noise.bin": crypto.randomBytes(1 << 20)});
    await signIn("given");
    await tab.sees("1 of 4 slots");
    const {cart} = await server.get("/api/cart-info");
    await server.ask("GET", `/carts/${encodeURIComponent(cart.filename)}`);
    const {bandwidth} = await server.post("/api/settings/bandwidth-cap", {cap_gb: 1}, admin).then(() => server.get("/stats", admin));
    for (const [share, colour] of [[0.5, "green"], [0.85, "yellow"], [2, "red"]]) {
        await server.post("/api/settings/bandwidth-cap", {cap_gb: bandwidth.cap.usedBytes / share / 1024 ** 3}, admin);
        await tab.page.locator(`#capFill.${colour}`).waitFor();
    }
    await tab.sees("(100 %)");
    await until(async () => /[MG]B/.test(await tab.page.textContent("#rate")));
    await tab.isSound("console-cap");

    await server.stop();
    await tab.sees("The server can't be reached.");
    await tab.sees("Unreachable");
    await server.run();
    await tab.sees("Your session has ended.");
    await signIn("given");
    await tab.sees("Running");
    await tab.sees((await server.get("/api/cart-info")).cart.filename);
});

test("a page on another port can't use the session that browsers send along", async t => {
    const {tab, proxy, server, signIn} = await open(t);
    await signIn("given");
    await tab.sees("Running");
    const secret = await server.get("/api/settings/jwt", admin);
    await tab.page.goto(`http://game.test:${server.port}/health`);
    const answers = await tab.page.evaluate(async console => {
        const path = `${console}/api/settings/jwt-regenerate`, ask = {method: "POST", credentials: "include"};
        const type = more => fetch(path, {...ask, ...more}).then(answer => answer.type, () => "refused");
        document.body.innerHTML = `<iframe src="${console}/admin"></iframe>`;
        await new Promise(resolve => document.querySelector("iframe").onload = resolve);
        return [await type({mode: "no-cors"}), await type({headers: {"x-vorexnet-page": "1"}})];
    }, proxy.url);
    assert.deepEqual(answers, ["opaque", "refused"]);
    assert.deepEqual(await server.get("/api/settings/jwt", admin), secret);
    assert.equal(tab.page.frames()[1].url(), "chrome-error://chromewebdata/");
});
