// Accounts, the way into the game, and what the administrator sees of it and does to it.
"use strict";
const assert = require("node:assert/strict");
const crypto = require("node:crypto");
const test = require("node:test");
const {Server, signed, stay, until} = require("../server");

const ann = {username: " Ann ", display_name: " Ann A. ", password: "password"};

test("an account signs in, and its token joins", async t => {
    const server = await Server.start(t);
    const login = (values, ...answer) => ["POST", "/api/user-login", {...ann, ...values}, ...answer];
    await server.answers([
        ["POST", "/api/users", ann, 200, '{"id":1,"ok":true}'],
        ["POST", "/api/users", {...ann, username: "ANN"}, 400, 'username "ANN" is already taken'],
        login({}, 409, /^Server is not in local-authority mode. Ask/),
        ["POST", "/api/users/1/token", undefined, 409, /^Server is not in local-authority mode. Enable/],
        ["POST", "/api/settings/local-auth", {enabled: true}, 200, /ok/],
        login({}, 424, /no JWT secret/),
        ["POST", "/api/users/1/token", undefined, 424, /^JWT secret is not configured/],
        ["POST", "/api/settings/jwt-regenerate", undefined, 200, /jwt_secret/],
        login({password: "wrong"}, 401, "Invalid username or password."),
        login({username: "bob"}, 401, "Invalid username or password."),
        ["POST", "/api/users/2/token", undefined, 404, "no user with id 2"],
        ["POST", "/api/users/2/password", ann, 400, "no user with id 2"],
        ["DELETE", "/api/users/2", undefined, 200, '{"ok":true}'],
        ["GET", "/api/users", undefined, 200, /^{"users":\[{"created_at":"[^"]+","display_name":"Ann A.","id":1,"last_login_at":null,"username":"Ann"}]}$/],
    ]);
    const {token, ...answer} = await server.post("/api/user-login", {...ann, username: "aNN"});
    assert.deepEqual(answer, {display_name: "Ann A.", expires_in_seconds: 604800, ok: true, username: "Ann"});
    assert.ok((await server.get("/api/users")).users[0].last_login_at);

    const status = () => server.get("/api/player-status?id=local%3A1");
    assert.deepEqual(await status(), {connected: false, name: null, slot: null});
    const player = await server.join(`token=${token}`);
    await until(async () => (await status()).connected);
    assert.deepEqual(await status(), {connected: true, name: "Ann A.", slot: 1});
    assert.equal((await server.get("/api/player-status")).connected, false);
    assert.equal((await server.get("/api/player-status?id=local%3A1&within=0")).connected, false);
    assert.equal((await server.get("/api/player-status?id=local%3A1&within=4000000000")).connected, true);
    player.socket.close();
    await until(async () => !(await status()).connected);

    await server.answers([
        ["POST", "/api/users/1/password", {password: "another one"}, 200, /ok/],
        login({}, 401, /Invalid/),
        login({password: "another one"}, 200, /token/),
        ["DELETE", "/api/users/1", undefined, 200, /ok/],
        login({password: "another one"}, 401, /Invalid/),
    ]);
});

test("players sign in and join whatever their name, and however their keyboard writes it", async t => {
    const server = await Server.start(t, ["--jwt-secret", "given"]);
    assert.ok(await server.admits(signed("given", {username: "ann\ud83d"})));
    assert.match(server.log, /Player 'ann\ufffd' authenticated/);
    const ivan = {username: "Иван", display_name: "имя", password: "ange\u0301lique"};
    const taken = username => ["POST", "/api/users", {...ivan, username}, 400, `username "${username}" is already taken`];
    await server.answers([
        ["POST", "/api/users", ivan, 200, /ok/], ["POST", "/api/users", {...ivan, username: "Émile"}, 200, /ok/],
        taken("ИВАН"), taken("e\u0301mile"), ["POST", "/api/settings/local-auth", {enabled: true}, 200, /ok/],
        ["POST", "/api/user-login", {username: "иван", password: "angélique"}, 200, /"username":"Иван"/],
        ["POST", "/api/user-login", {username: "e\u0301MILE", password: "angélique"}, 200, /"username":"Émile"/],
        ["POST", "/api/user-login", {username: "иван", password: "angelique"}, 401, /Invalid/],
    ]);
});

test("a crowd of strangers doesn't fill the log", async t => {
    const server = await Server.start(t, ["--jwt-secret", "given"]);
    const lines = text => server.log.split(text).length - 1;
    for (let round = 1, strangers = 0; strangers < lines("Client connected") - round + 20; ++round) {
        assert.ok(round < 20, server.log);
        const crowd = await Promise.all(Array.from({length: 40}, () => server.join("token=x")));
        assert.ok(crowd.every(({first}) => first.includes("INVALID_TOKEN")));
        strangers += crowd.length;
        (await server.join(`token=${signed("given")}`)).socket.close();
        await until(() => lines("Player 'ann' authenticated") === round);  // behind all lines of this crowd
    }
    await until(() => server.log.includes("Authentication failed for"));
});

test("the administrator sees the players, speaks to them and sends them away", async t => {
    const main = `SUB Told(message$, kind$)
                      IF NOT ME.ISHOST THEN EVENT CLIENT ME.SLOT "Told" (kind$ + ": " + message$)
                  END SUB
                  CALL EVENT Told() AS "OnServerBroadcast"
                  IF NOT ME.ISHOST THEN EVENT CLIENT ME.SLOT "Listening"` + stay;
    const server = await Server.start(t, ["-s", "-m", "8"], {files: {"main.bas": main}});
    const player = await server.join("name=Ann");
    await player.heard("Listening");
    const {tick, ...statistics} = await server.get("/api/stats");
    assert.ok(tick >= 1);
    assert.equal(JSON.stringify(statistics), JSON.stringify({
        players: [{slot: 0, name: "Host", isHost: true, connected: true, joinedAt: null},
                  {slot: 1, name: "Ann", isHost: false, connected: true, joinedAt: null}],
        playerCount: 2, maxPlayers: 8, bandwidth: {sent: 0, recv: 0, cartSent: 0, cap: null},
    }));

    const control = (command, ...answer) => ["POST", "/control", command, ...answer];
    const stranger = {forwarded: "for=192.0.2.1"};
    await server.answers([
        ...[{type: "Kick", slot: 1}, {type: "kick", slot: 256}, {type: "kick"}, {type: "broadcast", message: 1}]
            .map(command => control(command, 422, /^Failed to deserialize the JSON body into the target type: /, stranger)),
        control({type: "kick", slot: 0}, 200, /^{"success":false,"message":"Slot 0 is the headless host[^"]+"}$/),
        control({message: "hello", type: "broadcast"}, 200,
                '{"success":true,"message":"Fired OnServerBroadcast on 1 client(s) and every server-side interpreter","recipientCount":1}'),
    ]);
    await player.heard('{"type":"server_broadcast","message":"hello","kind":"system"}');
    await player.heard("system: hello");
    await server.answers([
        ...[1, 7].map(slot => control({type: "kick", slot}, 200, `{"success":true,"message":"Player in slot ${slot} kicked"}`)),
        control({type: "broadcast", message: ""}, 200, /"recipientCount":0/),
    ]);
    await player.heard("KICKED");
    await player.closed;
});

test("the descriptor leads to the archive, whatever the game is called", async t => {
    const name = 'my "pöng" #1?';
    const files = {"main.bas": stay, "noise.bin": crypto.randomBytes(1 << 20)};
    const server = await Server.start(t, ["--jwt-secret", "given", "--public-http-url", "http://host/pong///"], {name, files});
    const {cart, descriptor_url} = await server.get("/api/cart-info");
    assert.equal(descriptor_url, "http://host/pong/api/descriptor/download");
    const {issued_at, ...descriptor} = await server.get("/api/descriptor?token=%20%20&jwt=unused");
    assert.ok(Math.abs(Date.parse(issued_at) - Date.now()) < 3600e3 && issued_at.endsWith("+00:00"));
    const target = `/carts/${encodeURIComponent(cart.filename)}`;
    assert.deepEqual(descriptor, {
        cart_sha256: cart.sha256, cart_url: `http://host/pong${target}`, display_name: name,
        server_url: "ws://host/pong/ws", version: 1,
    });

    const who = async token => {
        const answer = await server.get(`/api/descriptor?jwt=${token}`);
        assert.equal(answer.token, token);
        return [answer.player_id, answer.player_username, answer.player_display_name].join();
    };
    assert.equal(await who(signed("given")), "user-1,ann,ann");
    assert.equal(await who(signed("given", {displayName: "Ann A."})), "user-1,ann,Ann A.");
    for (const token of ["abc", signed("other"), signed("given", {exp: 1}), signed("given", {aud: "others"})])
        assert.equal(await who(token), ",,");
    const file = await server.ask("GET", "/api/descriptor/download");
    assert.match(file.text, /^{\n  "cart_sha256": "/);
    assert.match(file.headers["content-disposition"],
                 /^attachment; filename="my _p__ng_ #1\?-\w+\.vorexnet"; filename\*=UTF-8''my%20%22p%C3%B6ng%22%20%231%3F-\w+\.vorexnet$/);

    assert.equal((await server.ask("HEAD", target)).headers["content-length"], String(cart.size));
    const {bytes, headers} = await server.ask("GET", target);
    assert.equal(crypto.createHash("sha256").update(bytes).digest("hex"), cart.sha256);
    assert.equal(headers["x-vorexcart-sha256"], cart.sha256);
    assert.equal((await server.get("/api/stats")).bandwidth.cartSent, cart.size);
    await server.answers([
        ["GET", target.replace("my", "My"), undefined, 404, ""],
        ["POST", "/api/settings/bandwidth-cap", {cap_gb: 1e-30}, 200, /ok/],
        ["GET", target, undefined, 503, ""],
    ]);
});

test("without public addresses everybody gets those by which they came, also to an archive that was given", async t => {
    const packer = await Server.start(t, ["-s"]);
    const {cart} = await packer.get("/api/cart-info");
    const server = await Server.start(t, ["-s", "--cart-path", `${packer.folder}/${cart.filename}`]);
    await server.answers([
        ["GET", "/api/cart-info", undefined, 200, /"public_ws_url":"ws:\/\/games.lan:81\/ws"/, {host: "games.lan:81"}],
        ["GET", "/api/descriptor", undefined, 200, /"server_url":"ws:\/\/games.lan:81\/ws"/, {host: "games.lan:81"}],
        ["GET", `/carts/${cart.filename}`, undefined, 200, /./],
    ]);
});
