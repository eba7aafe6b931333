// Purchases through Stripe, which a stand-in plays. Stripe's own package says what a request and a signature look like.
"use strict";
const assert = require("node:assert/strict");
const fs = require("node:fs");
const path = require("node:path");
const test = require("node:test");
const {until} = require("../server");
const {Buyer, Player, StandIn, catalog, logged, secretKey} = require("../shop");

async function openShop(t, options) {
    const stripe = await StandIn.start(t), server = await stripe.serve(t, options);
    return {stripe, server, player: await Player.connect(server, "name=Ann"), ann: await Buyer.connect(server, "name=Ann")};
}

test("the request for a checkout is the one that Stripe's package makes", async t => {
    const {stripe, server, ann} = await openShop(t, ["--public-http-url", "https://game.test/pong//"]);
    await logged(server, "[IAP] Mounting /iap route with StripeIapBackend (3 product(s) in catalog)");
    assert.match(await ann.ask("buy", "cape"), /^purchase \| cape \| Backend refused purchase: Product 'cape' has no stripePriceId/);
    assert.equal(await ann.checkout("hat"), "cs_1");

    const client_reference_id = new Map(stripe.requests[0].form).get("client_reference_id");
    assert.match(client_reference_id, /^stripe_1_[0-9a-f]{8}$/);
    await stripe.client.checkout.sessions.create({
        mode: "payment",
        line_items: [{price: "price_h&t=é +", quantity: 1}],
        success_url: "https://game.test/pong/iap/return/success?session_id={CHECKOUT_SESSION_ID}",
        cancel_url: "https://game.test/pong/iap/return/cancel?session_id={CHECKOUT_SESSION_ID}",
        client_reference_id,
        metadata: {shop: "https://game.test/pong", user: "sim_Ann", product: "hat"},
    });
    assert.deepEqual(stripe.requests[0], stripe.requests[1]);
});

test("a payment counts once after a restart, and only a full refund takes it back", async t => {
    const {stripe, server, ann} = await openShop(t);
    const session = await ann.checkout("hat"), paid = stripe.paid(session);
    await server.restart();
    const player = await Player.connect(server, "name=Ann");
    await Promise.all([stripe.deliver(paid), stripe.deliver(paid)]);
    assert.equal(await player.next(), "hears hat,1, [hat]");
    await logged(server, "[IAP/webhook] duplicate event evt_1 ignored");

    const refund = amount_refunded =>
        stripe.event("charge.refunded", {object: "charge", payment_intent: `pi_${session}`, amount: 499, amount_refunded});
    await stripe.deliver(refund(498));
    const again = await Buyer.connect(server, "name=Ann");
    assert.equal(await again.ask("restore"), "restore | hat | 1");
    await stripe.deliver(refund(499));
    assert.equal(await player.next(), "hears hat,0,Purchase refunded []");
    assert.equal(await again.ask("restore"), "restore | 1");

    await stripe.deliver(stripe.paid(await again.checkout("hat")));
    assert.equal(await again.next(), "purchase | hat | 1");
    assert.equal(await player.next(), "hears hat,1, [hat]");
    await stripe.deliver(stripe.event("charge.dispute.funds_withdrawn", {object: "dispute", payment_intent: "pi_cs_2"}));
    assert.equal(await player.next(), "hears hat,0,Purchase disputed (funds withdrawn) []");
});

test("an event that Stripe hasn't signed just now changes nothing", async t => {
    const {stripe, server, ann} = await openShop(t);
    const paid = stripe.paid(await ann.checkout("hat")), failed = "Stripe signature verification failed";
    const refused = (body, signature, text) => ["POST", "/iap/webhook", body, 400, text, signature && {"stripe-signature": signature}];
    await server.answers([
        refused(paid, undefined, "missing Stripe-Signature"),
        refused(paid, stripe.signature(paid) + "é", "missing Stripe-Signature"),
        refused(Buffer.from([0xff]), stripe.signature(paid), "body not UTF-8"),
        refused(paid, stripe.signature(paid, {secret: "whsec_2"}), failed),
        refused(paid, stripe.signature(paid, {age: 301}), failed),
        refused(paid + " ", stripe.signature(paid), failed),
        refused("[]", stripe.signature("[]"), failed),
    ]);
    assert.equal(await ann.ask("restore"), "restore | 1");

    // While a secret is being replaced, Stripe signs with both.
    await stripe.deliver(paid, stripe.signature(paid).replace("v1=", `v1=${"0".repeat(64)},v1=`));
    assert.equal(await ann.next(), "purchase | hat | 1");
});

test("whatever goes wrong at Stripe, the buyer is told, nothing is kept, and they can try again", async t => {
    const {stripe, server, ann} = await openShop(t), good = stripe.answer;
    const error = (status, message) => response => response.writeHead(status).end(JSON.stringify({error: {message}}));
    const failed = "Stripe checkout.sessions.create failed: ";
    const cases = [
        [error(401, `Invalid API Key provided: ${secretKey}`), `${failed}HTTP 401$`],
        [error(400, "No such price\n[IAP] forged"), `${failed}HTTP 400: No such price.n.IAP. forged$`],
        [response => response.end("<html>"), `${failed}HTTP 200: the answer is no JSON$`],
        [response => response.writeHead(307, {location: "/elsewhere"}).end("{}"), `${failed}HTTP 307$`],
        [(response, session) => good(response, {...session, url: null}), "Stripe returned a Checkout Session without a URL"],
        [(response, session) => good(response, {...session, id: 5}), `${failed}the answer names no session$`],
        [(response, session) => good(response, {...session, more: "x".repeat(1 << 20)}), `${failed}it is larger than`],
        [response => response.destroy(), failed],
    ];
    for (const [answer, words] of cases) {
        stripe.answer = answer;
        assert.match(await ann.ask("buy", "hat"), new RegExp(`^purchase . hat . Backend refused purchase: ${words}`));
        await stripe.deliver(stripe.paid(`cs_${stripe.requests.length}`));
    }
    assert.ok(stripe.requests.every(request => request.url === "/v1/checkout/sessions"));
    assert.equal(await ann.ask("restore"), "restore | 1");
    assert.ok(!server.log.includes(secretKey) && !server.log.includes("\n[IAP] forged"), server.log);
    stripe.answer = good;
    await ann.checkout("hat");
});

test("who asks again for an open checkout gets the same page and outcome", async t => {
    const {stripe, server, player, ann} = await openShop(t), good = stripe.answer;
    const twin = await Buyer.connect(server, "name=Ann"), bob = await Buyer.connect(server, "name=Bob");
    const held = new Promise(resolve => stripe.answer = (...given) => resolve(() => good(...given)));
    const early = [ann.checkout("hat"), twin.checkout("hat")], answer = await held;
    stripe.answer = good;
    assert.equal(await bob.checkout("hat"), "cs_2");  // while Stripe keeps the others waiting
    answer();
    assert.deepEqual([...await Promise.all(early), await ann.checkout("hat")], ["cs_1", "cs_1", "cs_1"]);

    await stripe.deliver(stripe.event("checkout.session.expired", {id: "cs_1"}));
    for (const buyer of [ann, ann, twin]) assert.equal(await buyer.next(), "purchase | hat | checkout session expired");
    assert.deepEqual([await ann.checkout("hat"), await twin.checkout("hat")], ["cs_3", "cs_3"]);
    await stripe.deliver(stripe.paid("cs_3"));
    for (const buyer of [ann, twin]) assert.equal(await buyer.next(), "purchase | hat | 1");
    assert.equal(await player.next(), "hears hat,1, [hat]");
});

test("a checkout outlasts a restart, and nobody pays again while a payment is on its way", async t => {
    const {stripe, server, ann} = await openShop(t);
    assert.equal(await ann.checkout("hat"), "cs_1");
    const after_restart = async () => (await server.restart(), await Buyer.connect(server, "name=Ann"));
    const again = await after_restart();
    assert.equal(await again.checkout("hat"), "cs_1");
    await stripe.client.checkout.sessions.retrieve("cs_1", {expand: ["payment_intent"]});
    assert.deepEqual(stripe.lookups[0], stripe.lookups[1]);

    const leaves_with = status => Object.assign(stripe.sessions.cs_1, {status: "complete", url: null, payment_intent: {status}});
    leaves_with("processing");
    const on_its_way = /refused purchase: a payment for it is already on its way$/;
    await stripe.deliver(stripe.paid("cs_1", {payment_status: "unpaid"}));
    assert.match(await again.ask("buy", "hat"), on_its_way);
    assert.match(await (await after_restart()).ask("buy", "hat"), on_its_way);
    leaves_with("requires_payment_method");
    const last = await after_restart();
    assert.equal(await last.checkout("hat"), "cs_2");
    await stripe.deliver(stripe.paid("cs_2"));
    assert.equal(await last.next(), "purchase | hat | 1");
});

test("a page whose time is over isn't given out again, and who pays on both is logged", async t => {
    const {stripe, server, ann} = await openShop(t), good = stripe.answer;
    stripe.answer = (response, session) => good(response, {...session, expires_at: 1});
    assert.deepEqual([await ann.checkout("hat"), await ann.checkout("hat")], ["cs_1", "cs_2"]);
    await stripe.deliver(stripe.paid("cs_1"));
    assert.equal(await ann.next(), "purchase | hat | 1");
    await stripe.deliver(stripe.paid("cs_2"));
    assert.match(await ann.next(), /^purchase \| hat \| Purchase recorded with the payment provider but server-side/);
    const transaction = new Map(stripe.requests[1].form).get("client_reference_id");
    await logged(server, `CRITICAL: payment succeeded but DB write failed for user=sim_Ann product=hat txn=${transaction}: `);
});

test("a connection waits for its newest 16 checkouts, and older ones count all the same", async t => {
    const {stripe, server, player, ann} = await openShop(t);
    for (let count = 1; count <= 17; ++count) assert.equal(await ann.checkout("gems"), `cs_${count}`);
    await stripe.deliver(stripe.paid("cs_1"));
    assert.equal(await player.next(), "hears gems,1, []");
    await logged(server, "but receiver was dropped (outcome was paid)");
    assert.equal(await ann.ask("logout"), "logout | 1");
    await stripe.deliver(stripe.paid("cs_2"));
    assert.equal(await ann.next(), "purchase | gems | 1");
});

test("the guide's game loses no gems of a buyer who plays in two windows", async t => {
    const guide = fs.readFileSync(path.join(__dirname, "../../../docs/selling.md"), "utf8");
    const tells = 'IF NOT ME.ISHOST THEN EVENT CLIENT ME.SLOT "Say" ("<<" + gems + ">>")\n  DELAY 50';
    const main = /```basic\n([^]*?)```/.exec(guide)[1].replace("DELAY 1000", tells);
    assert.ok(main.includes(tells));
    const stripe = await StandIn.start(t), server = await stripe.serve(t, [], {"main.bas": main, "iap.json": catalog});
    const windows = [await Player.connect(server, "name=Ann"), await Player.connect(server, "name=Ann")];
    const ann = await Buyer.connect(server, "name=Ann");
    for (const [index, gems] of ["100", "200"].entries()) {
        await stripe.deliver(stripe.paid(await ann.checkout("gems")));
        assert.equal(await ann.next(), "purchase | gems | 1");
        await until(async () => await windows[index].next() === gems);
        windows[index].socket.close();
        await logged(server, `Player slot ${index + 1} disconnected`);
    }
});

test("64 commands wait for a slow Stripe in their order, more close the connection, and the server can stop", async t => {
    const {stripe, ann} = await openShop(t), good = stripe.answer, held = [];
    stripe.answer = (...given) => held.push(given);
    const flood = async count => {
        ann.send("buy", "gems");
        await until(() => held.length);
        for (let sent = 0; sent < count; ++sent) ann.send("logout");
        await new Promise(resolve => ann.socket.once("pong", resolve).once("close", resolve).ping());
    };
    await flood(64);
    good(...held.pop());
    assert.match(await ann.next(), /^checkout/);
    for (let count = 0; count < 64; ++count) assert.equal(await ann.next(), "logout | 1");
    await flood(65);
    assert.equal(await ann.next(), "closed 1008");
});
