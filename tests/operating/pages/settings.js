// Every control of the settings page.
"use strict";
const assert = require("node:assert/strict");
const test = require("node:test");
const {openTab} = require("../browser");
const {Server, signed} = require("../server");

async function open(t, options, more) {
    const tab = await openTab(t), server = await Server.start(t, ["--admin-password", "given", ...options], more);
    server.headers = {authorization: "Bearer given"};
    const use = async (button, values, answer) => {
        await tab.enter(values);
        await tab.button(button).click();
        if (answer) await tab.sees(answer);
    };
    await tab.page.goto(`${server.url}/admin/settings`);  // leads to the sign-in
    await use("Sign In", {Password: "given"});
    await tab.page.getByRole("link", {name: "Settings"}).click();
    await tab.sees(`sqlite at ${server.folder}`);
    return {tab, server, use};
}

test("secret, policy, mode and users", async t => {
    const {tab, server, use} = await open(t, []);
    await use("Show secret", {}, "No secret is stored yet.");
    await use("Use this secret", {"Paste a secret": "AAAA"}, "JWT secret too short");
    const pasted = "AAAAAAAAAAAAAAAAAAAAAA==";
    await use("Use this secret", {"Paste a secret": pasted}, "The pasted secret is in force.");
    await use("Regenerate", {});
    await tab.reply("Cancel");
    await use("Show secret", {}, pasted);
    await use("Hide secret", {});
    await use("Regenerate", {});
    await tab.reply("Regenerate");
    await tab.sees("The new secret is in force.");
    const secret = await tab.copiedBy("Copy secret");
    await use("Save policy", {Issuer: "me", Audience: "you"}, "Saved. New WebSocket connections");
    assert.ok(await server.admits(signed(secret, {iss: "me", aud: "you"})));

    const ann = {Username: "<i>ann", "Display name": "<b>Ann", Password: "password"};
    await use("Create user", ann, "<i>ann was created.");
    await use("Create user", ann, 'username "<i>ann" is already taken');
    await use("Create user", {Username: "bob", "Display name": "Bob the Builder"}, "bob was created.");
    assert.ok(await tab.button("Issue token: bob").isDisabled());
    await tab.field("Local authority").press("Space");
    await tab.sees("Local authority is on.");
    await use("Issue token: <i>ann", {}, "Token of <i>ann, good for 7 days");
    assert.ok(await server.admits(await tab.copiedBy("Copy token")));
    await tab.isSound("settings");

    await use("Reset password: bob", {});
    await tab.isSound("settings-reset");
    await tab.page.getByRole("dialog").getByLabel("New password").pressSequentially("another one\n");
    await tab.sees("The password of bob was reset.");
    await use("Delete: bob", {});
    await tab.sees("a new account of that name begins without their saves and purchases");
    await tab.page.keyboard.press("Escape");
    await server.post("/api/user-login", {username: "bob", password: "another one"});
    await use("Delete: bob", {});
    await tab.reply("Delete");
    await tab.sees("bob was deleted.");
    assert.equal((await server.get("/api/users")).users.length, 1);

    await server.stop();
    await tab.field("Local authority").click();
    await tab.sees("The server can't be reached.");
    assert.ok(await tab.field("Local authority").isChecked());
    await server.run();
    await use("Save policy", {}, "Enter the admin password to continue");
});

test("cap, Stripe and the admin password", async t => {
    const {tab, server, use} = await open(t, ["-s"]);
    await tab.sees("No admin password is stored");
    await use("Set cap", {"Cap in GB": "0"}, "cap_gb must be > 0");
    await use("Set cap", {"Cap in GB": "2.5", "Window in hours": "24"}, "The cap is in force.");
    const {capGb, windowHours} = (await server.get("/stats")).bandwidth.cap;
    assert.deepEqual([capGb, windowHours], [2.5, 24]);
    await use("Disable cap", {}, "The cap is disabled.");
    assert.equal(await tab.field("Cap in GB").inputValue(), "");

    await use("Save keys", {}, "Enter a key to save.");
    await use("Save keys", {"Secret key": "sk_test_1234"}, "The Stripe webhook secret is missing.");
    await use("Save keys", {"Webhook secret": "whsec_5678"}, "Stored: whs…5678");
    await use("Save keys", {"Secret key": "sk_live_4321"});
    await tab.reply("Cancel");
    assert.equal((await server.get("/api/settings/stripe")).mode, "test");
    await use("Save keys", {});
    await tab.reply("Save live key");
    await tab.sees(/^live$/);
    await use("Remove", {});
    await tab.reply("Remove keys");
    await tab.sees("The keys are removed.");
    assert.ok(await tab.button("Remove").isDisabled());
    assert.equal((await server.get("/api/settings/stripe")).mode, "unset");

    await server.post("/api/setup", {password: "open sesame", password_confirm: "open sesame"});
    await tab.page.reload();
    await use("Sign In", {Password: "open sesame"});
    await tab.page.getByRole("link", {name: "Settings"}).click();
    await use("Change password", {"Current password": "wrong", "New password": "a new one", "Confirm new": "another"},
              "New passwords do not match.");
    await use("Change password", {"Confirm new": "a new one"}, "Current password is incorrect");
    await use("Change password", {"Current password": "open sesame"}, "Password updated. Re-login on next session.");
    await server.post("/api/login", {password: "a new one"});
});

test("what is locked or managed says why", async t => {
    const env = {VOREXNET_ADMIN_USER_SUB: "owner", STRIPE_SECRET_KEY: "sk_1", STRIPE_WEBHOOK_SECRET: "whsec_1"};
    const {tab} = await open(t, ["--jwt-secret", "given", "--bandwidth-cap-gb", "1"], {env});
    for (const text of ["The secret is managed by Mondrel.", "The authentication mode is managed", "User accounts are managed",
                        "without --bandwidth-cap-gb", "without --stripe-secret-key", "without --stripe-webhook-secret"])
        await tab.sees(text);
    assert.deepEqual(await tab.page.getByRole("button", {disabled: false}).allTextContents(), ["Save policy"]);
    assert.ok(await tab.field("Local authority").isDisabled());
    await tab.isSound("settings-locked");
});
