// The pages that Stripe sends a buyer back to.
"use strict";
const assert = require("node:assert/strict");
const test = require("node:test");
const {openTab, startProxy} = require("../browser");
const {Server} = require("../server");

test("they say how it went, also behind a proxy", async t => {
    const tab = await openTab(t), proxy = await startProxy(t);
    proxy.server = await Server.start(t, ["-s", "--public-http-url", proxy.url]);
    const pages = [["success", "Purchase complete", "Your purchase has been recorded."], ["cancel", "Purchase cancelled", "No payment was taken."]];
    for (const [page, title, text] of pages) {
        await tab.page.goto(`${proxy.url}/iap/return/${page}?session_id=cs_1`);
        assert.equal(await tab.page.title(), title);
        await tab.sees(text);
        assert.ok(await tab.page.locator("img").evaluate(image => image.naturalWidth));
        await tab.isSound(`purchase-${page}`);
    }
});
