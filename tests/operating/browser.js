// Chromium, for the scripts in pages/.
"use strict";
const assert = require("node:assert/strict");
const {once} = require("node:events");
const http = require("node:http");
const axe = require("axe-core");
const {chromium} = require("playwright-core");
const {atEnd} = require("./server");

/** A tab on a phone. A fault of a page's script, or a request to another host, fails the test. */
async function openTab(test) {
    // Under the name game.test a page is what it is on a distant machine: neither local nor a secure context.
    const args = ["--host-resolver-rules=MAP game.test 127.0.0.1", "--no-proxy-server"];
    const browser = await chromium.launch({executablePath: "/usr/bin/chromium", args});
    const context = await browser.newContext({viewport: {width: 360, height: 740}, reducedMotion: "reduce"});
    context.setDefaultTimeout(60e3);
    const page = await context.newPage();
    const faults = [];
    page.on("pageerror", fault => faults.push(fault.message));
    page.on("request", request => {
        const {protocol, hostname} = new URL(request.url());
        if (protocol.startsWith("http") && !["127.0.0.1", "game.test"].includes(hostname)) faults.push(request.url());
    });
    atEnd(test, () => browser.close().then(() => assert.deepEqual(faults, [])));

    const button = name => page.getByRole("button", {name, exact: true});
    const field = name => page.getByLabel(new RegExp(`^\\s*${name}`)).filter({visible: true});
    return {
        page, button, field,
        sees: text => page.getByText(text).filter({visible: true}).first().waitFor(),
        async enter(values) {
            for (const [name, value] of Object.entries(values)) await field(name).fill(value);
        },
        /** Presses a button of the question that the page asks. */
        async reply(name) {
            await page.getByRole("dialog").getByRole("button", {name}).click();
            await page.locator("dialog").waitFor({state: "detached"});
        },
        /** What the button puts into the clipboard. */
        async copiedBy(name) {
            await button(name).click();
            await page.locator(".card", {has: button(name)}).getByText("Copied.").waitFor();
            const other = await page.context().newPage();
            await other.setContent("<textarea></textarea>");
            await other.press("textarea", "Control+V");
            return other.inputValue("textarea").finally(() => other.close());
        },
        /** As it is now, the page can be used by everybody and doesn't scroll sideways. */
        async isSound(name) {
            await page.evaluate(axe.source);
            for (const [colorScheme, width] of [["dark", 1280], ["light", 360]]) {
                await page.emulateMedia({colorScheme});
                await page.setViewportSize({width, height: 740});
                if (process.env.SCREENSHOTS)
                    await page.screenshot({path: `${process.env.SCREENSHOTS}/${name}-${width}.png`, fullPage: true});
                const {violations} = await page.evaluate(() => axe.run());
                assert.deepEqual(violations.map(({id, nodes}) => [id, ...nodes.map(node => node.html)]), [], name);
                assert.ok(await page.evaluate(() => document.documentElement.scrollWidth <= innerWidth), name);
            }
        },
    };
}

/** A reverse proxy that publishes `proxy.server` under http://game.test:port/pong/, as `proxy.url` says. */
async function startProxy(test) {
    const proxy = {};
    const listener = http.createServer((request, response) => {
        if (!request.url.startsWith("/pong/")) return response.writeHead(404).end();
        const options = {method: request.method, headers: {...request.headers, "x-forwarded-for": "192.0.2.1"}};
        const passed = http.request(proxy.server.url + request.url.slice("/pong".length), {...options, agent: false});
        passed.on("response", answer => answer.pipe(response.writeHead(answer.statusCode, answer.headers)));
        request.pipe(passed.on("error", () => response.headersSent ? response.destroy() : response.writeHead(502).end()));
    }).listen(0, "127.0.0.1");
    await once(listener, "listening");
    atEnd(test, () => {
        listener.close();
        listener.closeAllConnections();
    });
    return Object.assign(proxy, {url: `http://game.test:${listener.address().port}/pong`});
}

module.exports = {openTab, startProxy};
