// Settings, and what they do to the running server.
"use strict";
const assert = require("node:assert/strict");
const test = require("node:test");
const {Server, signed} = require("../server");

const post = (name, ...rest) => ["POST", `/api/settings/${name}`, ...rest];

test("a secret, an issuer or the mode is in force at once, in setup mode too", async t => {
    const server = await Server.start(t, ["-m", "32"]);
    assert.deepEqual(await server.get("/api/settings"), {
        bandwidth_cap_gb: null, bandwidth_cap_hours: 720, bandwidth_cap_locked_by_cli: false, bandwidth_cap_source: "unset",
        bind_addr: "(default)", db_path: `sqlite at ${server.folder}/server.db`, jwt_audience: "vorexbasic-client",
        jwt_issuer: "vorexbasic-mondrel", jwt_secret_locked_by_cli: false, local_auth_enabled: false, max_players: null,
        mondrel_managed: false, setup_completed_at: null,
    });
    await assert.rejects(server.join("name=Ann"), /503/);
    const {jwt_secret} = await server.post("/api/settings/jwt-regenerate");
    const early = await server.join(`token=${signed(jwt_secret)}`);

    const pasted = "AAAAAAAAAAAAAAAAAAAAAA==";
    await server.answers([
        post("jwt-paste", {secret: "AAAAAAAAAAAAAAAAAAAA"}, 400, /too short: 15 bytes/),
        post("jwt-paste", {secret: ` ${pasted}\n`}, 200, '{"ok":true}'),
        ["GET", "/api/settings/jwt", undefined, 200, `{"jwt_secret":"${pasted}"}`],
        post("jwt-validation", {issuer: "lost", audience: " "}, 400, "audience cannot be empty"),
        ["GET", "/api/settings", undefined, 200, /"jwt_issuer":"vorexbasic-mondrel"/],
        post("jwt-validation", {issuer: " me ", audience: "you"}, 200, /Saved\./),
    ]);
    const token = signed(pasted, {iss: "me", aud: "you"});
    assert.ok(await server.admits(token));
    assert.ok(!await server.admits(signed(jwt_secret, {iss: "me", aud: "you"})));
    await server.answers([
        post("local-auth", {enabled: "true"}, 400, "missing or non-bool `enabled` field"),
        post("local-auth", {enabled: true}, 200, '{"changed":true,"enabled":true,"ok":true}'),
        post("local-auth", {enabled: true}, 200, '{"changed":false,"enabled":true,"ok":true}'),
    ]);
    assert.ok(!await server.admits(token));
    await server.post("/api/control", {type: "broadcast", message: "still there?"});
    await early.heard("still there?");
});

test("Stripe's two secrets are stored together and never shown", async t => {
    const server = await Server.start(t, ["-s"]);
    await server.answers([
        post("stripe", [], 200, /Stripe config saved/),
        post("stripe", {stripe_secret_key: "pk_liä"}, 400, /\(got `pk_li`\)/),
        post("stripe", {stripe_secret_key: "sk_live_1"}, 400, /webhook secret is missing/),
        post("stripe", {stripe_secret_key: "sk_live_1", stripe_webhook_secret: "wrong"}, 400, /start with whsec_/),
        ["GET", "/api/settings/stripe", undefined, 200, /"stripe_secret_key_configured":false/],
        post("stripe", {stripe_secret_key: "sk_", stripe_webhook_secret: "whsec_äöüß"}, 200, /saved/),
    ]);
    for (const [key, mask, mode] of [[, "•••", "unset"], ["sk_12", "sk_…k_12", "unset"], ["sk_test_12345", "sk_…2345", "test"]]) {
        await server.post("/api/settings/stripe", {stripe_secret_key: key});
        const stripe = await server.get("/api/settings/stripe");
        assert.deepEqual([stripe.stripe_secret_key_mask, stripe.stripe_webhook_secret_mask, stripe.mode], [mask, "whs…äöüß", mode]);
    }
    await server.restart();
});

test("the cap is checked, in force at once, and kept", async t => {
    const server = await Server.start(t, ["-s"]);
    const cap = (gb, hours, source) =>
        `{"bandwidth_cap_gb":${gb},"bandwidth_cap_hours":${hours},"bandwidth_cap_source":"${source}","ok":true}`;
    const json = {"content-type": "application/json"};
    await server.answers([
        ...[0, -1, -0.5].map(cap_gb => post("bandwidth-cap", {cap_gb}, 400, "cap_gb must be > 0 (or null to clear)")),
        post("bandwidth-cap", {cap_gb: "5"}, 400, "cap_gb must be a number or null"),
        ...["0", "-1", "24.0", "4294967296", '"1"']
            .map(hours => post("bandwidth-cap", `{"cap_hours":${hours}}`, 400, /^cap_hours must be a positive/, json)),
        post("bandwidth-cap", {cap_gb: 5}, 200, cap("5.0", 720, "db")),
        post("bandwidth-cap", {}, 200, cap(null, 720, "unset")),
        post("bandwidth-cap", {cap_gb: 1.5, cap_hours: 24}, 200, cap(1.5, 24, "db")),
    ]);
    const expected = {capGb: 1.5, capBytes: 1610612736, windowHours: 24, usedBytes: 0, source: "db"};
    assert.deepEqual((await server.get("/api/stats")).bandwidth.cap, expected);
    await server.restart();
    assert.deepEqual((await server.get("/api/stats")).bandwidth.cap, expected);
});

test("what the server was started with is locked, hidden, and stays in force", async t => {
    const options = ["--jwt-secret", "given", "--bandwidth-cap-gb", "1", "--stripe-secret-key", "sk_given"];
    const server = await Server.start(t, options, {env: {STRIPE_WEBHOOK_SECRET: "whsec_given", VOREXNET_JWT_ISSUER: "given"}});
    await server.post("/api/settings/local-auth", {enabled: false});
    assert.ok(await server.admits(signed("given", {iss: "given"})));
    await server.answers([
        post("jwt-regenerate", undefined, 409, /^JWT secret is locked by CLI/),
        post("jwt-paste", {}, 409, /^JWT secret is locked by CLI/),
        post("bandwidth-cap", {}, 409, /^Bandwidth cap is locked by CLI/),
        post("stripe", {stripe_secret_key: "sk_1"}, 409, /^Stripe secret key is locked .* STRIPE_SECRET_KEY/),
        post("stripe", {stripe_webhook_secret: ""}, 409, /^Stripe webhook secret is locked .* --stripe-webhook-secret/),
        ["GET", "/api/settings/jwt", undefined, 200, '{"jwt_secret":""}'],
        ["GET", "/api/settings/stripe", undefined, 200, /"stripe_secret_key_mask":""/],
        post("jwt-validation", {issuer: "me", audience: "you"}, 200, /Saved/),
    ]);
    assert.ok(await server.admits(signed("given", {iss: "me", aud: "you"})));
});

test("a managed server leaves secret, mode and accounts to its service", async t => {
    const server = await Server.start(t, ["-s"], {env: {VOREXNET_ADMIN_USER_SUB: "owner"}});
    await server.answers([
        post("jwt-regenerate", undefined, 409, /managed by Mondrel. Rotating it here would/),
        post("jwt-paste", {}, 409, /managed by Mondrel. Pasting one here would/),
        post("local-auth", {}, 409, /^Authentication mode is managed by Mondrel/),
        ...["", "/1/password", "/1/token"].map(end => ["POST", `/api/users${end}`, {}, 409, /^User accounts are managed/]),
        ["DELETE", "/api/users/1", undefined, 409, /^User accounts are managed/],
        ["GET", "/api/users", undefined, 200, '{"users":[]}'],
        post("bandwidth-cap", {cap_gb: 1}, 200, /"db"/),
    ]);
});
