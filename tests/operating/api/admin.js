// The first-run setup, the administrator's session, and who gets in without one.
"use strict";
const assert = require("node:assert/strict");
const test = require("node:test");
const {Server, signed} = require("../server");

const setup = {password: "open sesame", password_confirm: "open sesame"};
const proxied = {"x-forwarded-for": "192.0.2.1"};
const cookieOf = answer => ({cookie: answer.headers["set-cookie"][0].split(";")[0]});

test("a setup is stored whole or not at all, and ends a server in setup mode", async t => {
    const server = await Server.start(t);
    const refused = (values, text) => ["POST", "/api/setup", {...setup, ...values}, 400, text];
    await server.answers([
        refused({password_confirm: "other"}, "Passwords do not match"),
        refused({password: "1234567", password_confirm: "1234567"}, "admin password must be at least 8 characters"),
        refused({password: "x".repeat(1025)}, "password is too long"),
        refused({bind_addr: "localhost:70000"}, "invalid port in bind address: 70000"),
        refused({bind_addr: "192.0.2.7:9005"}, "this machine doesn't have the address 192.0.2.7"),
        refused({max_players: 1}, "max_players out of range (got 1, expected 2..=64)"),
        refused({jwt_mode: "paste"}, "JWT secret cannot be empty"),
        ["POST", "/api/setup", setup, 401, "Not authenticated", proxied],
        ["POST", "/api/settings/password", {current_password: setup.password}, 401, "Current password is incorrect"],
    ]);
    const {bind_addr, max_players, setup_completed_at} = await server.get("/api/settings");
    assert.deepEqual([bind_addr, max_players, setup_completed_at], ["(default)", null, null]);

    const answer = await server.post("/api/setup", {...setup, bind_addr: "  ", max_players: 300});
    assert.deepEqual(Object.keys(answer), ["bind_addr", "jwt_secret", "max_players", "message", "ok"]);
    assert.deepEqual([answer.bind_addr, answer.max_players], ["127.0.0.1:9005", 4]);
    assert.equal(await server.ended, 0);
    assert.match(server.log, /\n\n={42}\nFirst-run setup complete.\nRestart the server to apply .*\n={42}\n/);

    await server.restart();
    assert.ok(await server.admits(signed(answer.jwt_secret)));
    await server.answers([["GET", "/api/stats", undefined, 401, ""], ["POST", "/api/setup", setup, 409, /already complete/]]);
});

test("of several setups one counts; it ends the open session but no server that has a secret", async t => {
    const server = await Server.start(t, ["--jwt-secret", "given"]);
    const open = cookieOf(await server.ask("POST", "/api/login", []));
    const answers = await Promise.all([2, 3, 4, 5].map(max_players => server.ask("POST", "/api/setup", {...setup, max_players})));
    assert.deepEqual(answers.map(answer => answer.status).sort(), [200, 409, 409, 409]);
    assert.equal(answers.find(answer => answer.json).json.jwt_secret, null);  // that one isn't in force
    await server.answers([["GET", "/api/stats", undefined, 401, "", open]]);
    const session = cookieOf(await server.ask("POST", "/api/login", setup));
    assert.equal((await server.get("/api/settings", session)).max_players, answers.find(answer => answer.json).json.max_players);
    assert.ok(await server.admits(signed("given")));
});

test("there is one session, which a sign-in or a new password ends", async t => {
    const server = await Server.start(t, ["-s"]);
    await server.post("/api/setup", setup);
    const first = await server.ask("POST", "/api/login", setup, proxied);
    assert.match(first.headers["set-cookie"][0], /^vorexserver_auth=[\w-]{32}; Path=\/; HttpOnly; SameSite=Strict; Max-Age=86400$/);
    server.headers = cookieOf(await server.ask("POST", "/api/login", setup));
    const change = (current_password, new_password, new_password_confirm = new_password) =>
        ["POST", "/api/settings/password", {current_password, new_password, new_password_confirm}];
    await server.answers([
        ["GET", "/stats", undefined, 401, "", cookieOf(first)],
        ["POST", "/api/login", {password: "wrong"}, 401, ""],
        [...change(setup.password, "a new one", "another"), 400, "New passwords do not match"],
        [...change("wrong", "short"), 401, "Current password is incorrect"],
        [...change(setup.password, "short"), 400, "admin password must be at least 8 characters"],
        [...change(setup.password, "a new one"), 200, '{"ok":true}'],
        [...change("a new one", "the next one"), 401, "Not authenticated"],
        ["POST", "/api/login", setup, 401, ""],
        ["POST", "/api/login", {password: "a new one"}, 200, '{"ok":true}'],
    ]);
});

test("before the setup, nothing of the administrator's is open to others", async t => {
    const server = await Server.start(t, ["--dev"]);
    const reads = ["/stats", "/api/stats", "/api/settings", "/api/settings/jwt", "/api/settings/stripe", "/api/users"];
    const changes = ["jwt-regenerate", "jwt-paste", "jwt-validation", "local-auth", "stripe", "password"]
        .map(name => `/api/settings/${name}`).concat("/api/setup", "/api/users", "/api/users/1/password", "/api/users/1/token");
    for (server.headers of [proxied, {host: "evil.example"}, {origin: "https://evil.example"}]) {
        await server.answers([
            ...reads.map(target => ["GET", target, undefined, 401, ""]),
            ...changes.map(target => ["POST", target, {}, 401, "Not authenticated"]),
            ...["/control", "/api/control", "/api/login"].map(target => ["POST", target, {type: "kick", slot: 1}, 401, ""]),
            ["POST", "/api/settings/bandwidth-cap", {}, 401, "auth required"],
            ["DELETE", "/api/users/1", undefined, 401, "Not authenticated"],
            ["GET", "/admin", undefined, 200, /This server isn't set up yet/],
            ...["GET /dev/files", "PUT /dev/files/a", "DELETE /dev/files/main.bas", "POST /dev/restart"]
                .map(line => [...line.split(" "), undefined, 403, "/dev/* endpoints are localhost-only"]),
        ]);
    }
});

test("the password of the command line is a credential from anywhere", async t => {
    const server = await Server.start(t, ["-s", "--admin-password", "given"]);
    await server.answers([
        ["POST", "/api/login", {}, 401, ""],
        ["POST", "/api/login", {password: "given"}, 200, /ok/, proxied],
        ["POST", "/api/setup", setup, 401, "Not authenticated"],
        ["POST", "/api/setup", setup, 200, /jwt_secret/, {...proxied, authorization: "Bearer given"}],
        ["POST", "/api/settings/password", {current_password: "given", new_password: "new again", new_password_confirm: "new again"},
         200, '{"ok":true}', {authorization: "Bearer given"}],
        ["POST", "/api/login", setup, 401, ""],
        ["POST", "/api/login", {password: "new again"}, 200, /ok/],
    ]);
});

test("the owner of a managed server signs in with their token, and nobody else", async t => {
    const options = ["-s", "--jwt-secret", "given", "--admin-password", "given", "--public-http-url", "http://host/pong/"];
    const server = await Server.start(t, options, {env: {VOREXNET_ADMIN_USER_SUB: "sim_owner"}});
    for (const token of [signed("given"), signed("other", {sub: "sim_owner"}), encodeURIComponent('{"name":"owner"}')]) {
        const {status, headers} = await server.ask("GET", `/admin?token=${token}`);
        assert.deepEqual([status, headers["set-cookie"]], [200, undefined]);
    }
    const answer = await server.ask("GET", `/admin?token=${signed("given", {sub: "sim_owner"})}`);
    assert.deepEqual([answer.status, answer.headers.location], [303, "/pong/admin"]);
    assert.match(answer.headers["set-cookie"][0], /SameSite=Lax/);
    await server.answers([["GET", "/admin", undefined, 200, /id="loginView" class="hidden"/, cookieOf(answer)]]);
});
