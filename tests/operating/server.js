// The real vorexnet-server for the scripts beside this one, each with a game and a database of its own.
"use strict";
const assert = require("node:assert/strict");
const {spawn} = require("node:child_process");
const crypto = require("node:crypto");
const {once} = require("node:events");
const fs = require("node:fs");
const http = require("node:http");
const net = require("node:net");
const os = require("node:os");
const path = require("node:path");
const WebSocket = require("ws");

/** The last lines of a program that waits for its events. */
const stay = "\nDO\n  DELAY 60000\nLOOP\n";

/** Waits until the question is answered with something true, and gives that. */
async function until(question) {
    for (const end = Date.now() + 120e3; Date.now() < end; await new Promise(wake => setTimeout(wake, 20))) {
        const answer = await question();
        if (answer) return answer;
    }
    assert.fail(`it never came true: ${question}`);
}

/** Like `test.after`, but all run even if one fails: a server that was left running would keep the script alive. */
function atEnd(test, cleanUp) {
    if (!test.cleanUps) test.after(() => Promise.all(test.cleanUps.map(async each => each())));
    (test.cleanUps ??= []).push(cleanUp);
}

async function freePort() {
    const probe = net.createServer().listen(0, "127.0.0.1");
    await once(probe, "listening");
    const {port} = probe.address();
    await once(probe.close(), "close");
    return port;
}

/** A token as the hosting service would sign it. */
function signed(secret, claims = {}) {
    const part = value => Buffer.from(JSON.stringify(value)).toString("base64url");
    const now = Math.floor(Date.now() / 1000);
    const content = `${part({alg: "HS256", typ: "JWT"})}.${part({
        sub: "user-1", username: "ann", features: {premium: false, vorexnetMultiplayer: true},
        iat: now, exp: now + 3600, iss: "vorexbasic-mondrel", aud: "vorexbasic-client", ...claims,
    })}`;
    return `${content}.${crypto.createHmac("sha256", secret).update(content).digest("base64url")}`;
}

class Server {
    /** It ends with the test, which fails unless it ends well. */
    static async start(test, options = [], {files = {"main.bas": stay}, env = {}, name = "pong", program} = {}) {
        const server = Object.assign(new Server(), {options, env, headers: {}});
        server.program = program ?? [process.env.VOREXNET_SERVER];
        server.folder = fs.realpathSync(fs.mkdtempSync(path.join(os.tmpdir(), "vorex-test-")));
        server.game = path.join(server.folder, name);
        fs.mkdirSync(server.game);
        for (const [file, content] of Object.entries(files)) fs.writeFileSync(path.join(server.game, file), content);
        atEnd(test, () => server.stop().finally(() => fs.rmSync(server.folder, {recursive: true})));
        do server.port = await freePort();  // another test may take it first
        while (!await server.run() && server.log.includes("Address already in use"));
        assert.equal(server.process.exitCode, null, server.log);
        return server;
    }

    /** Answers whether it has come up. */
    async run() {
        const own = ["-a", `127.0.0.1:${this.port}`, "--db-path", path.join(this.folder, "server.db")];
        // So it ends with this script, whatever ends that.
        const command = ["--pdeathsig", "KILL", ...this.program, ...own, ...this.options, this.game];
        this.process = spawn("setpriv", command, {env: {...process.env, TMPDIR: this.folder, ...this.env}});
        this.log = "";
        for (const stream of [this.process.stdout, this.process.stderr]) stream.on("data", text => this.log += text);
        let hasEnded = false;
        this.ended = once(this.process, "close").then(([status]) => (hasEnded = true, status));
        await until(() => hasEnded || this.log.includes("\nVorexNet server "));
        return !hasEnded;
    }

    async stop() {
        this.process.kill("SIGINT");
        assert.equal(await this.ended, 0, this.log);
        assert.doesNotMatch(this.log, /Sanitizer/);
    }

    async restart() {
        await this.stop();
        assert.ok(await this.run(), this.log);
    }

    get url() { return `http://127.0.0.1:${this.port}`; }

    /** The target goes out as it is. A body that is no text or bytes is sent as JSON. */
    async ask(method, target, body, headers = {}) {
        if (body !== undefined && typeof body !== "string" && !Buffer.isBuffer(body))
            [body, headers] = [JSON.stringify(body), {"content-type": "application/json", ...headers}];
        const options = {port: this.port, host: "127.0.0.1", method, path: target, agent: false};
        const [response] = await once(http.request({...options, headers: {...this.headers, ...headers}}).end(body), "response");
        const pieces = [];
        for await (const piece of response) pieces.push(piece);
        const bytes = Buffer.concat(pieces), text = bytes.toString();
        const json = response.headers["content-type"] === "application/json" ? JSON.parse(text) : undefined;
        return {status: response.statusCode, headers: response.headers, bytes, text, json};
    }

    /** The JSON of an answer that must be 200. */
    async good(...request) {
        const {status, text, json} = await this.ask(...request);
        assert.equal(status, 200, `${request[1]}: ${text}`);
        return json;
    }
    get(target, headers) { return this.good("GET", target, undefined, headers); }
    post(target, body, headers) { return this.good("POST", target, body, headers); }

    /** Each case is [method, target, body, status, text or pattern, headers]. */
    async answers(cases) {
        for (const [method, target, body, status, text, headers] of cases) {
            const answer = await this.ask(method, target, body, headers);
            const what = `${method} ${target} ${JSON.stringify(body)?.slice(0, 200)}: ${answer.status} ${answer.text.slice(0, 200)}`;
            assert.equal(answer.status, status, what);
            assert.ok(text instanceof RegExp ? text.test(answer.text) : text === answer.text, what);
        }
    }

    /** A player, once the server has said its first word: `first`. `heard` waits for a text message. */
    async join(query) {
        const socket = new WebSocket(`ws://127.0.0.1:${this.port}/ws?${query}`), messages = [];
        socket.on("message", (data, isBinary) => isBinary || messages.push(data.toString())).on("error", () => {});
        const closed = new Promise(resolve => socket.on("close", resolve));
        await once(socket, "open");
        const heard = text => until(() => messages.find(message => message.includes(text)));
        return {socket, closed, heard, first: await heard("")};
    }

    async admits(token) {
        const player = await this.join(`token=${token}`);
        player.socket.close();
        return !player.first.includes("net_error");
    }
}

module.exports = {Server, atEnd, signed, stay, until};
