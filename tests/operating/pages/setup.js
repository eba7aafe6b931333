// The first-run setup.
"use strict";
const assert = require("node:assert/strict");
const test = require("node:test");
const {openTab} = require("../browser");
const {Server, signed} = require("../server");

test("the setup says what is wrong, then shows the secret", async t => {
    const tab = await openTab(t), server = await Server.start(t);
    const submit = async (values, answer) => {
        await tab.enter(values);
        await tab.button("Complete setup").click();
        await tab.sees(answer);
    };
    await tab.page.goto(`${server.url}/nowhere`);
    assert.equal(await tab.page.title(), "VorexNet Server · First-Run Setup");
    assert.equal(await tab.field("Bind address").inputValue(), `127.0.0.1:${server.port}`);
    await submit({"Admin password": "open sesame", "Confirm password": "open sesamy"}, "Passwords do not match");
    await submit({"Confirm password": "open sesame", "Bind address": "localhost:70000"}, "invalid port in bind address: 70000");
    await tab.field("Paste an existing").check();
    await submit({"Bind address": "localhost:7000"}, "JWT secret is required when paste mode is selected");
    await submit({"Secret in Base64": "AAAA"}, "JWT secret too short: 3 bytes");
    await tab.isSound("setup");

    await tab.field("Generate a new").check();
    await server.stop();
    await submit({"Max players": "9"}, "The server can't be reached.");
    await server.run();
    await submit({}, "Setup complete. Restart the server");
    assert.equal(await server.ended, 0);
    const secret = await tab.copiedBy("Copy");
    await tab.sees(secret);
    await tab.isSound("setup-done");

    await server.run();
    assert.ok(await server.admits(signed(secret)));
    assert.match(server.log, /Max players: 9/);
    await tab.page.reload();
    await tab.sees("Enter the admin password to continue");
});

test("from elsewhere it says how to get in, and with a secret from the start it shows none", async t => {
    const tab = await openTab(t), server = await Server.start(t, ["--jwt-secret", "given"]);
    await tab.page.goto(`http://game.test:${server.port}/admin`);
    await tab.sees("This server isn't set up yet.");
    await tab.isSound("not-set-up");
    await tab.page.goto(`${server.url}/admin`);
    await tab.enter({"Admin password": "open sesame", "Confirm password": "open sesame"});
    assert.equal(await tab.field("Paste an existing").count(), 0);
    await tab.button("Complete setup").click();
    await tab.sees("In force is the one that the server was started with");
});
