// The purchase connection, with the mock.
"use strict";
const assert = require("node:assert/strict");
const {randomBytes} = require("node:crypto");
const test = require("node:test");
const {Server, signed, stay} = require("../server");
const {Buyer, Player, catalog, commands, frame, game, logged} = require("../shop");

const files = {"main.bas": game, "iap.json": catalog};
const upgrade = {connection: "upgrade", upgrade: "websocket", "sec-websocket-version": "13", "sec-websocket-key": "a2V5"};

test("a hat is bought once and kept, and gems again and again", async t => {
    const server = await Server.start(t, ["-s"], {files});
    await logged(server, "[IAP] Mounting /iap route with MockIapBackend (3 product(s) in catalog; no Stripe credentials configured)");
    const player = await Player.connect(server, "name=Ann"), ann = await Buyer.connect(server, "name=Ann");
    assert.equal(player.first, "comes with []");
    assert.equal(ann.first, "products | hat/Hat/Tall/$4.99 | gems/Gems/¥500 | cape/Cape/€0.05");

    assert.equal(await ann.ask("buy", "hat"), "purchase | hat | 1");
    assert.equal(await player.next(), "hears hat,1, [hat]");
    assert.equal(await ann.ask("buy", "hat"), "purchase | hat | Already purchased — use PURCHASE RESTORE to re-grant");
    assert.equal(await ann.ask("buy", "Hat"), "purchase | Hat | Product not found");
    for (const _ of [1, 2]) {
        assert.equal(await ann.ask("buy", "gems"), "purchase | gems | 1");
        assert.equal(await player.next(), "hears gems,1, [hat]");
    }
    assert.equal(await ann.ask("restore"), "restore | hat | 1");

    await server.restart();
    assert.equal((await Player.connect(server, "name=Ann")).first, "comes with [hat]");
    assert.equal((await Player.connect(server, "name=Bob")).first, "comes with []");
    assert.match((await Buyer.connect(server, "name=Ann")).first, /\$4.99\/1 \| gems\/Gems\/¥500 \|/);
});

test("a purchase counts when its buyer has gone, and once when they ask twice", async t => {
    const server = await Server.start(t, ["-s"], {files});
    const player = await Player.connect(server, "name=Ann"), ann = await Buyer.connect(server, "name=Ann");
    ann.send("buy", "hat");
    ann.send("buy", "hat");
    ann.socket.close();
    assert.equal(await player.next(), "hears hat,1, [hat]");
    assert.equal(await (await Buyer.connect(server, "name=Ann")).ask("buy", "gems"), "purchase | gems | 1");
    assert.equal(await player.next(), "hears gems,1, [hat]");
    assert.doesNotMatch(server.log, /CRITICAL/);
});

test("what was paid for while its buyer was away reaches their next program, and only that", async t => {
    const server = await Server.start(t, ["-s"], {files}), ann = await Buyer.connect(server, "name=Ann");
    for (const product of ["gems", "hat", "gems"]) assert.equal(await ann.ask("buy", product), `purchase | ${product} | 1`);
    await server.restart();
    const join = async () => {
        const player = await Player.connect(server, "name=Ann");
        assert.equal(player.first, "comes with [hat]");
        return player;
    };
    const player = await join();
    for (const _ of [1, 2]) assert.equal(await player.next(), "hears gems,1, [hat]");
    player.socket.close();
    await logged(server, "slot is free for rejoin");
    const back = await join();
    assert.equal(await (await Buyer.connect(server, "name=Ann")).ask("buy", "cape"), "purchase | cape | 1");
    assert.equal(await back.next(), "hears cape,1, [hatcape]");
});

test("what is no command is refused or passed over, and a login changes nobody", async t => {
    const server = await Server.start(t, ["--jwt-secret", "given"], {files});
    const ann = await Buyer.connect(server, `token=${signed("given")}&name=Bob`);
    const broken = [Buffer.from("short"), frame(commands.logout(), {channel: 1}), frame(Buffer.from([10, 9])),
                    frame(commands.buy(Buffer.from([0xff]))), frame(commands.buy("x".repeat(9000)))];
    for (const message of broken) {
        ann.socket.send(message);
        assert.equal(await ann.next(), "error | INVALID_MESSAGE | Failed to decode frame");
    }
    ann.socket.send("text");
    ann.socket.ping();
    ann.socket.send(frame(Buffer.alloc(0)));
    ann.socket.send(frame(commands.logout(), {format: 2}));
    assert.equal(await ann.next(), "logout | 1");
    assert.equal(await ann.ask("login", "bob"), "login | 1 | ann");
    assert.equal(await ann.ask("buy", "hat"), "purchase | hat | 1");
    await logged(server, "no live slot for user_id=user-1 (product=hat)");

    ann.socket.send(Buffer.alloc((1 << 20) + 1));
    assert.equal(await ann.next(), "closed 1009");
    await logged(server, "[iap-server] ws error for user=user-1: a message is too large");
});

test("who asks on and never reads is sent away before the answers take much memory", async t => {
    const server = await Server.start(t, ["-s"], {files});
    const ann = await Buyer.connect(server, "name=Ann"), bob = await Buyer.connect(server, "name=Bob");
    ann.socket.pause();
    // On a busy machine some of her commands may pile up first.
    const end = /for user=sim_Ann: (ws send: the client doesn't read|more than 64 commands are waiting)/;
    for (let sent = 0; !end.test(server.log); sent += 8) {
        assert.ok(sent < 4000, server.log);
        for (let count = 0; count < 8; ++count) ann.send("buy", randomBytes(6000).toString("base64"));
        for (let turn = 0; turn < 2; ++turn) await bob.ask("logout");  // most of hers are answered by then
    }
});

test("only those get in who may buy, where there is something to buy", async t => {
    const server = await Server.start(t, ["--jwt-secret", "given"], {files});
    const without = signed("given", {features: {premium: false, vorexnetMultiplayer: true, iap: false}});
    await server.answers([
        ["GET", "/iap", undefined, 401, "NOT_AUTHENTICATED: No token provided", upgrade],
        ["GET", `/iap?token=${without}`, undefined, 401, "NOT_AUTHORIZED: IAP scope not granted by this token", upgrade],
        ["GET", `/iap?token=${signed("other")}`, undefined, 401, /^INVALID_TOKEN: /, upgrade],
        ["GET", `/iap?token=${signed("given")}`, undefined, 400, /upgrade/],
        ["POST", "/iap/webhook", "garbage", 404, "Stripe webhooks not configured"],
    ]);

    const new_server = await Server.start(t, [], {files});
    await new_server.answers([["GET", "/iap", undefined, 503, /^server in setup mode .* before opening IAP$/, upgrade]]);

    const keys = ["-s", "--stripe-secret-key", "sk_test_1", "--stripe-webhook-secret", "whsec_1"];
    const empty = await Server.start(t, keys, {files: {"main.bas": stay}});
    await empty.answers([
        ["GET", "/iap", undefined, 404, "IAP not enabled on this server", upgrade],
        ["POST", "/iap/webhook", "{}", 503, "Stripe backend unavailable"],
    ]);
    assert.doesNotMatch(empty.log, /\[IAP\]/);
});
