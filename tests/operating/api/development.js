// An editor uploads files and restarts the game.
"use strict";
const assert = require("node:assert/strict");
const fs = require("node:fs");
const test = require("node:test");
const {Server, stay} = require("../server");

test("files are written, listed and removed, and nothing leads out of the folder", async t => {
    const server = await Server.start(t, ["--dev"]);
    fs.writeFileSync(`${server.folder}/outside`, "untouched");
    fs.symlinkSync("..", `${server.game}/up`);
    fs.symlinkSync("../outside", `${server.game}/link`);
    fs.symlinkSync("../new", `${server.game}/dangling`);
    fs.writeFileSync(Buffer.concat([Buffer.from(`${server.game}/z`), Buffer.of(0xff)]), "");
    const refused = (path, text) => ["PUT", "DELETE"].map(method => [method, `/dev/files/${path}`, undefined, 400, text]);
    await server.answers([
        ["PUT", "/dev/files/a/b/c%20d.txt", Buffer.alloc(3 << 20), 200, '{"bytes":3145728,"ok":true,"path":"a/b/c d.txt"}'],
        ["PUT", "/dev/files/a//b/c%20d.txt", "short", 200, /ok/],
        ["PUT", "/dev/files/./B.bas", "", 200, '{"bytes":0,"ok":true,"path":"./B.bas"}'],
        ["PUT", "/dev/files/.hidden", "", 200, /ok/],
        ["PUT", "/dev/files/a", "", 500, `write ${server.game}/a: Is a directory`],
        ["PUT", "/dev/files/B.bas/x", "", 500, /^mkdir parent: /],
        ["DELETE", "/dev/files/a", undefined, 500, /^remove /],
        ...[1, 2].map(() => ["DELETE", "/dev/files/main.bas", undefined, 200, '{"ok":true,"path":"main.bas"}']),
        ...["a/../x", "%2e%2e/outside"].flatMap(path => refused(path, "path traversal (..) is not allowed")),
        ...refused("%2Fetc/x", "path must be relative to game-dir"),
        ...refused("./.", "empty path"),
        ...["link", "dangling", "up/outside", "up/more/x"].flatMap(path => refused(path, /symbolic link/)),
    ]);
    assert.deepEqual(await server.get("/dev/files"), {files: [".hidden", "B.bas", "a/b/c d.txt", "z\ufffd"], game_dir: server.game});
    assert.equal(fs.readFileSync(`${server.game}/a/b/c d.txt`, "utf8"), "short");
    assert.equal(fs.readFileSync(`${server.folder}/outside`, "utf8"), "untouched");
});

test("a restart puts the new game in the old one's place, with its saves and limits", async t => {
    const server = await Server.start(t, ["--dev", "-m", "8"], {files: {}});
    const game = version => `
        VOREXNET
            HOST DATA
                hosts$ AS STRING
            END HOST DATA
        END VOREXNET
        SUB Told(message$, kind$)
            HOST.hosts$ = "${version} heard " + message$
        END SUB
        IF ME.ISHOST THEN
            hosts$ = "${version}"
            IF FILEEXISTS("hosts") THEN hosts$ = LOADTEXT("hosts") + hosts$
            SAVETEXT "hosts", hosts$
            CALL EVENT Told() AS "OnServerBroadcast"
            HOST.hosts$ = hosts$
        END IF` + stay;
    const restart = async main => {
        await server.good("PUT", "/dev/files/main.bas", main);
        return server.ask("POST", "/dev/restart");
    };
    const archives = () => fs.readdirSync(server.folder).filter(name => name.endsWith(".vorexcart"));
    const failed = new RegExp(`^rebuild: .* \\(in ${server.game}\\)$`, "s");
    await server.answers([["POST", "/dev/restart", undefined, 500, failed]]);

    assert.equal((await restart(stay)).text, '{"message":"Game restarted. Re-launch any VorexPlayers.","ok":true}');
    assert.equal((await server.get("/api/stats")).maxPlayers, 8);
    await restart(game("A"));
    const first = await server.join("name=Ann");
    await first.heard('"A"');

    assert.match((await restart("IF THEN")).text, failed);
    await server.post("/control", {type: "broadcast", message: "this"});
    await first.heard("A heard this");

    await restart(game("B"));
    await first.closed;
    await (await server.join("name=Ann")).heard('"AB"');

    await Promise.all([1, 2, 3, 4, 5, 6].map(() => server.post("/dev/restart")));
    await server.join("name=Ann");
    assert.deepEqual(archives(), [(await server.get("/api/cart-info")).cart.filename]);
    await server.stop();
    assert.deepEqual(archives(), []);
});

test("a slip in the main file or an imported one disturbs nobody, in any language", async t => {
    await Promise.all(Object.entries({
        "main.vorex": ['IMPORT "foe"\nthreshold = 1\nDO\n  DELAY 60000\nLOOP\n', "x = 1", "IF THEN"],
        "main.py": ["import vorex, foe\nthreshold = 1\nwhile True: vorex.delay(60000)", "x = 1", "def (:"],
        "main.luau": ["local threshold = require('foe') while true do vorex.delay(60000) end", "return 1", "local = 1"],
        "main.js": ['import "./foe"; let threshold = 1;\nwhile (true) await vorex.delay(60000);', "let x = 1;", "const = 1"],
    }).map(async ([main, [good, imported, bad]]) => {
        const files = {[main]: good, [main.replace("main", "foe")]: imported};
        const neverImported = {[main.replace("main", "old")]: bad};  // whose name stands in `threshold`
        const server = await Server.start(t, ["--dev"], {files: {...files, ...neverImported}});
        const player = await server.join("name=Ann");
        for (const [file, text] of Object.entries(files))
            await server.answers([
                ["PUT", `/dev/files/${file}`, `\n${bad}`, 200, /ok/],
                ["POST", "/dev/restart", undefined, 500, new RegExp(`^rebuild: .*${file}.*2.* \\(in ${server.game}\\)$`, "s")],
                ["POST", "/control", {type: "broadcast", message: "still there?"}, 200, /"recipientCount":1/],
                ["PUT", `/dev/files/${file}`, text, 200, /ok/],
            ]);
        await server.answers([["POST", "/dev/restart", undefined, 200, /restarted/]]);
        await player.closed;
    }));
});

test("without --dev there is nothing", async t => {
    const server = await Server.start(t, ["-s"]);
    await server.answers(["GET /dev/files", "PUT /dev/files/a", "DELETE /dev/files/a", "POST /dev/restart"]
        .map(line => [...line.split(" "), undefined, 404, "dev mode not enabled"]));
});
