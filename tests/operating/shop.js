// A game that sells things, a client that buys them, and a stand-in for Stripe.
"use strict";
const assert = require("node:assert/strict");
const {once} = require("node:events");
const http = require("node:http");
const path = require("node:path");
const Stripe = require("stripe");
const WebSocket = require("ws");
const {Server, atEnd, stay, until} = require("./server");

const secretKey = "sk_test_1", webhookSecret = "whsec_1";

const catalog = JSON.stringify({products: [
    {id: "hat", name: "Hat", description: "Tall", price: {amount: 499, currency: "usd"}, stripePriceId: "price_h&t=é +"},
    {id: "gems", productType: "consumable", name: "Gems", price: {amount: 500, currency: "JPY"}, stripePriceId: "price_gems"},
    {id: "cape", name: "Cape", price: {amount: 5, currency: "EUR"}},
]});

/** Tells its player of each "purchase" event, and what the player owns then and when they come. */
const game = `
FUNCTION Owned$()
  all$ = ""
  FOR PURCHASE
    IF PURCHASE.PURCHASED THEN all$ = all$ + PURCHASE.ID
  NEXT PURCHASE
  RETURN "[" + all$ + "]"
END FUNCTION
SUB Say(text$)
  EVENT CLIENT ME.SLOT "Say" ("<<" + text$ + ">>")
END SUB
isThere = 0
SUB Bought(product$, success, message$)
  DO WHILE NOT isThere    ' what was paid for before is told at once
    DELAY 1
  LOOP
  CALL Say("hears " + product$ + "," + success + "," + message$ + " " + Owned$())
END SUB
CALL EVENT Bought() AS "purchase"
IF NOT ME.ISHOST THEN CALL Say("comes with " + Owned$())
isThere = 1
` + stay;

// ---- the purchase connection ----

function short(number, content) {
    const bytes = Buffer.from(content), {length} = bytes;
    return Buffer.concat([Buffer.from([number << 3 | 2, ...length < 128 ? [length] : [length & 127 | 128, length >> 7]]), bytes]);
}

function frame(payload, {format = 4, channel = 6} = {}) {
    const header = Buffer.from([format, channel, 0, 0, 0, 0, 0, 0, 0, 0]);
    header.writeUInt32LE(payload.length, 6);
    return Buffer.concat([header, payload]);
}

const commands = {
    buy: product => short(1, short(1, product)),
    restore: () => short(2, ""),
    login: name => short(3, short(2, name)),
    logout: () => short(4, ""),
};

/** The fields of a protocol buffer that holds only numbers and bytes, as pairs. */
function fields(bytes) {
    const all = [];
    let at = 0;
    const number = (shift = 0) => bytes[at] < 128 ? bytes[at++] << shift : (bytes[at++] - 128 << shift) + number(shift + 7);
    while (at < bytes.length) {
        const key = number(), value = number();
        all.push([key >> 3, key & 2 ? bytes.subarray(at, at += value) : value]);
    }
    return all;
}

/** An event as one line: its name, then the fields that are there. */
function line(message) {
    assert.deepEqual([...message.subarray(0, 6), message.readUInt32LE(6)], [4, 6, 0, 0, 0, 0, message.length - 10]);
    const [[kind, content]] = fields(message.subarray(10));
    const name = ["products", "checkout", "purchase", "restore", "error", "", "login", "logout"][kind - 1];
    const shown = ([, value]) => name === "products" ? fields(value).map(field => field[1]).join("/") : value;
    return [name, ...fields(content).map(shown)].join(" | ");
}

/** A WebSocket whose messages are read one after the other, as lines. The first of them is kept as `first`. */
class Listener {
    lines = [];
    wake = () => {};

    static async connect(server, query) {
        const listener = new this();
        const socket = listener.socket = new WebSocket(`ws://127.0.0.1:${server.port}${listener.path}?${query}`);
        const hear = text => text && (listener.lines.push(text), listener.wake());
        socket.on("message", message => hear(listener.line(message))).on("close", code => hear(`closed ${code}`));
        await once(socket.on("error", () => {}), "open");
        listener.first = await listener.next();
        return listener;
    }

    async next() {
        if (!this.lines.length) await new Promise(resolve => this.wake = resolve);
        return this.lines.shift();
    }
}

/** Hears what the game above says. */
class Player extends Listener {
    path = "/ws";
    line = message => /<<(.*)>>/.exec(message)?.[1];
}

class Buyer extends Listener {
    path = "/iap";
    line = line;

    send(command, value) { this.socket.send(frame(commands[command](value))); }
    ask(command, value) { return this.send(command, value), this.next(); }

    /** The id of the Checkout Session that buying leads to. */
    async checkout(product) {
        const answer = await this.ask("buy", product), start = `checkout | ${product} | https://pay.test/`;
        assert.ok(answer.startsWith(start), answer);
        return answer.slice(start.length);
    }
}

// ---- Stripe ----

class StandIn {
    requests = [];
    lookups = [];
    sessions = {};
    /** What each session's shop has told of it, which Stripe only repeats. */
    notes = {};
    /** Takes the response and the session that it would give. */
    answer = (response, session) => response.end(JSON.stringify(this.sessions[session.id] = session));

    static async start(test) {
        const stripe = new StandIn();
        const listener = http.createServer(async (request, response) => {
            let body = "";
            for await (const piece of request) body += piece;
            const {method, url, headers: {authorization, "content-type": type}} = request;
            if (method === "GET") return stripe.lookups.push({url, authorization}), stripe.find(response);
            const form = [...new URLSearchParams(body)], id = `cs_${stripe.requests.push({method, url, authorization, type, form})}`;
            stripe.notes[id] = {client_reference_id: new Map(form).get("client_reference_id"), metadata: {}};
            for (const [name, value] of form)
                if (name.startsWith("metadata[")) stripe.notes[id].metadata[name.slice(9, -1)] = value;
            const expires_at = Math.floor(Date.now() / 1000) + 3600;
            stripe.answer(response, {id, object: "checkout.session", url: `https://pay.test/${id}`, expires_at});
        }).listen(0, "127.0.0.1");
        await once(listener, "listening");
        atEnd(test, () => (listener.close(), listener.closeAllConnections()));  // in Node 18 close gives nothing
        stripe.port = listener.address().port;
        stripe.client = new Stripe(secretKey, {host: "127.0.0.1", port: stripe.port, protocol: "http"});
        return stripe;
    }

    /** Answers who asks what has become of a session. */
    find(response) {
        const session = this.sessions[/cs_\d+/.exec(this.lookups.at(-1).url)];
        if (!session) return response.writeHead(404).end("{}");
        const status = session.expires_at * 1000 > Date.now() ? "open" : "expired";
        response.end(JSON.stringify({status, payment_status: "unpaid", ...session}));
    }

    /** A server that sells through it, to anybody or, without `-s`, to those with a token. */
    async serve(test, options = [], files = {"main.bas": game, "iap.json": catalog}, mode = ["-s"]) {
        const program = [path.join(path.dirname(process.env.VOREXNET_SERVER), "server-for-stand-in"), `http://127.0.0.1:${this.port}`];
        const keys = ["--stripe-secret-key", secretKey, "--stripe-webhook-secret", webhookSecret];
        return this.server = await Server.start(test, [...mode, ...keys, ...options], {files, program, env: {no_proxy: "*"}});
    }

    events = 0;
    event(type, object) { return JSON.stringify({id: `evt_${++this.events}`, object: "event", type, data: {object}}); }
    paid(id, more = {}) {
        const session = {id, object: "checkout.session", payment_status: "paid", payment_intent: `pi_${id}`, ...this.notes[id], ...more};
        return this.event("checkout.session.completed", session);
    }

    /** Stripe's own package signs it. */
    signature(payload, {secret = webhookSecret, age = 0} = {}) {
        const timestamp = Math.floor(Date.now() / 1000) - age;
        return this.client.webhooks.generateTestHeaderString({payload, secret, timestamp});
    }

    /** The server must accept it. */
    async deliver(payload, signature = this.signature(payload)) {
        await this.server.answers([["POST", "/iap/webhook", payload, 200, "", {"stripe-signature": signature}]]);
    }
}

const logged = (server, text) => until(() => server.log.includes(text));

module.exports = {Buyer, Player, StandIn, catalog, commands, frame, game, logged, secretKey};
