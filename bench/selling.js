// The server while it sells through a Stripe that takes 5 s to answer: 200 buyers wait with an open checkout and ask for
// further ones all the time. Meanwhile bench-load plays, newcomers join, and one checkout after the other is paid.
//
//   scripts/build.sh release bench-load server-for-stand-in
//   NODE_PATH=build/npm/node_modules node bench/selling.js build/release/bin [bench-load's options]
"use strict";
const {spawn} = require("node:child_process");
const {once} = require("node:events");
const fs = require("node:fs");
const path = require("node:path");
const test = require("node:test");
const {setTimeout: sleep} = require("node:timers/promises");
const WebSocket = require("ws");
const {Buyer, StandIn, catalog} = require("../tests/operating/shop");

const [programs, ...loadOptions] = process.argv.slice(2);
process.env.VOREXNET_SERVER = path.resolve(programs, "vorexnet-server");

/** Times the step again and again, until the load is over. */
async function measure(name, load, step) {
    const times = [];
    while (load.exitCode === null) {
        const start = performance.now();
        await step(times.length);
        times.push(performance.now() - start);
        await sleep(200);
    }
    times.sort((one, other) => one - other);
    console.log(`${times.length} ${name}: ${times[times.length >> 1].toFixed(1)} ms usually, at most ${times.at(-1).toFixed(1)} ms`);
}

test("selling", async t => {
    const stripe = await StandIn.start(t), good = stripe.answer;
    const files = {"main.bas": fs.readFileSync(path.join(__dirname, "load/main.bas")), "iap.json": catalog};
    const server = await stripe.serve(t, [], files);

    const connect = name => Buyer.connect(server, `name=${name}`);
    const open = async buyer => Object.assign(buyer, {session: await buyer.checkout("hat")});
    const buyers = [], payers = [];
    for (let count = 0; count < 200; ++count) buyers.push(await open(await connect(`buyer${count}`)));
    for (let count = 0; count < 200; ++count) payers.push(await open(await connect(`player${count}`)));

    stripe.answer = (...given) => setTimeout(good, 5000, ...given).unref();
    for (const buyer of buyers) for (let count = 0; count < 8; ++count) buyer.send("buy", "gems");

    const load = spawn(path.join(programs, "bench-load"), [...loadOptions, `127.0.0.1:${server.port}`, server.process.pid],
                       {stdio: "inherit"});
    await sleep(2000);  // its players are joining
    await Promise.all([
        measure("joins", load, async count => {
            const socket = new WebSocket(`ws://127.0.0.1:${server.port}/ws?name=newcomer${count}`);
            await once(socket, "message");
            socket.close();
        }),
        measure("payments, from the webhook to the buyer", load, async count => {
            await Promise.all([stripe.deliver(stripe.paid(payers[count].session)), payers[count].next()]);
        }),
    ]);
});
