// The page that run.sh serves with a game that is tried.
"use strict";
const assert = require("node:assert/strict");
const {execFileSync} = require("node:child_process");
const fs = require("node:fs");
const path = require("node:path");
const test = require("node:test");
const {openTab} = require("../browser");
const {Server, stay, until} = require("../server");

/** Two frames: red beside green, and blue beside white. */
const drawFrames = () => {
    const canvas = Object.assign(document.createElement("canvas"), {width: 32, height: 16}), pen = canvas.getContext("2d");
    ["red", "lime", "blue", "white"].forEach((colour, at) => {
        pen.fillStyle = colour;
        pen.fillRect(at * 8, 0, 8, 16);
    });
    return canvas.toDataURL().split(",")[1];
};
const game = `
VOREXNET
    STREAM MOUSE
    PLAYER DATA
        said AS STRING
    END PLAYER DATA
    HOST DATA
        round AS INTEGER
    END HOST DATA
END VOREXNET

SUB Say(line$)
    IF line$ = "hello" THEN PRINT line$
    ME.said = line$
    EVENT CLIENT ME.SLOT "Heard" (LEN(line$), MOUSEX)
END SUB
SUB NextRound()
    MOVE SPRITE 2, (200, 100)  ' there is none
    SHOW SPRITE 2
    HOST.round = HOST.round + 1
END SUB

SUB Keys()
    EVENT CLIENT ME.SLOT "Keys" (KEYDOWN("ArrowRight"))
END SUB
SUB Menu()
    BEGIN SCENE "menu"
    DELAY UNTIL "play"
    END SCENE
END SUB
SUB ClearMap()
    FREE LAYER 1
END SUB
SUB Switch()
    SET LAYER 1 OFF
    DELAY UNTIL "on"
    SET LAYER 1 ON
END SUB
SUB Slip()
    EVENT SERVER 1 "chat"
END SUB

SCREEN 320, 200
LOADIMG "tiles.png", "two frames" AS SPRITESHEET(16, 16)
IF ME.ISHOST THEN
    CALL EVENT NextRound() AS "next"
    CALL EVENT Slip() AS "slip"
    CREATE MAP("level.json") AS LAYER 1
    SET SPRITE 1, 100, 100, "two frames" FRAME 1 FLIPX SYNC LAYER 1
    SHOW SPRITE 1
ELSE
    CALL EVENT Say() AS "chat"
    CALL EVENT Keys() AS "keys"
    CALL EVENT Menu() AS "menu"
    CALL EVENT ClearMap() AS "clear"
    CALL EVENT Switch() AS "off"
END IF`;
async function fire(tab, event, text, program = "your program") {
    await tab.enter({Event: event, Text: text});
    await tab.field("Program").selectOption(program);
    await tab.button("Fire").click();
}
const mirrored = 2 ** 31;
const level = {
    mapWidth: 2, mapHeight: 1, tileWidth: 16, tileHeight: 16, tileset: "tiles.png", layers: [{tiles: [[1, mirrored + 2]]}],
};

test("who tries a game sees its pictures and fields, fires events, and is told of faults", async t => {
    const tab = await openTab(t), {page} = tab;
    const files = {"main.bas": game + stay, "level.json": JSON.stringify(level)};
    files["tiles.png"] = Buffer.from(await page.evaluate(drawFrames), "base64");
    const server = await Server.start(t, ["--simulation"], {files});
    const folder = path.join(server.folder, "page");
    execFileSync(path.join(__dirname, "../../../scripts/page.sh"), [server.game, folder]);
    assert.deepEqual(fs.readdirSync(folder).sort(), ["index.html", "pictures.txt", "tiles.png"]);
    server.options.push("--player-dir", folder);
    await server.restart();

    await page.goto(`${server.url}/index.html?name=Ann`);
    await tab.sees("You are in slot 1.");
    const colours = () => page.evaluate(places => {
        const pen = document.querySelector("canvas").getContext("2d");
        return places.map(([x, y]) => [...pen.getImageData(x, y, 1, 1).data.slice(0, 3)].map(Boolean).map(Number).join(""));
    }, [[4, 8], [12, 8], [20, 8], [28, 8], [104, 108], [112, 108], [204, 104]]);
    const shows = expected => until(async () => (await colours()).join(" ") === expected);
    const expected = "100 010 111 001 111 001 000", withoutMap = "000 000 000 000 111 001 000";
    await shows(expected);

    await fire(tab, "next", "", "the host's");
    await tab.sees("round 1");
    assert.equal((await colours()).join(" "), expected);
    const line = "Grüße! ".repeat(30);  // longer than one byte can tell
    const {x, y, width} = await page.locator("canvas").boundingBox();
    await page.mouse.move(x + width / 2, y + 10);
    await fire(tab, "chat", line);
    await tab.sees(`You: said ${line.trim()}`);
    await tab.sees("Heard: 210, 160");

    await page.keyboard.down("ArrowRight");  // which plays again after the chat
    await fire(tab, "keys", "");
    await tab.sees("Keys: 1");
    await tab.field("Text").focus();
    await page.keyboard.up("ArrowRight");
    await fire(tab, "keys", "");
    await tab.sees("Keys: 0");

    await fire(tab, "off", "");
    await shows("000 000 000 000 000 000 000");
    await fire(tab, "on", "");
    await shows(expected);
    await fire(tab, "menu", "");
    await shows(withoutMap);
    await fire(tab, "play", "");
    await shows(expected);
    await fire(tab, "clear", "");
    await shows(withoutMap);

    await fire(tab, "chat", "hello");
    await tab.sees(/^Your program has a fault in main.bas, line 13: .* Your program has ended. The connection is closed.$/);
    await page.reload();
    await tab.sees(/^You are in slot/);
    await fire(tab, "chat", "");
    await until(() => server.log.includes("signal 'chat' from slot 1 has 0 argument(s), its handler takes 1; dropping it"));
    await tab.enter({Event: "slip", Text: ""});
    await tab.field("Program").selectOption("the host's");
    await tab.field("Text").press("Enter");  // an empty line is none
    await fire(tab, "chat", "still here");
    await tab.sees("You: said still here");
    await fire(tab, "slip", "", "the host's");  // an event with nothing for Say comes from no line
    await tab.sees(/^Your program has a fault: Wrong number of arguments[^]* needed! Your program has ended/);
});

test("what is typed in arrives as a whole number, another one or a text, and as the line that a game asks for", async t => {
    const kinds = `
FUNCTION Say(value)
    EVENT "Heard" !! args([TYPEOF(value), value]) target("client") slot(me.slot)
END FUNCTION
FUNCTION Ask()
    Say([input("Your name?")])
END FUNCTION
CALL EVENT Say, "chat"
CALL EVENT Ask, "ask"`;
    const server = await Server.start(t, ["--simulation", "--player-dir", path.join(__dirname, "../../../examples/viewer")],
                                      {files: {"main.vorex": kinds + stay}});
    const tab = await openTab(t);
    await tab.page.goto(`${server.url}/index.html?name=Ann`);
    await tab.sees("You are in slot 1.");
    for (const [text, kind] of [["3", "INTEGER"], ["-300", "INTEGER"], ["2.5", "FLOAT"], ["3 lions", "STRING"]]) {
        await fire(tab, "chat", text);
        await tab.sees(`Heard: ${kind}, ${text}`);
    }
    tab.page.on("dialog", dialog => dialog.accept(`${dialog.message()} Ann`));
    await fire(tab, "ask", "");
    await tab.sees('Heard: ARRAY, ["Your name? Ann"]');
});

test("who is leaving isn't among the players any more", async t => {
    const server = await Server.start(t, ["--simulation", "--player-dir", path.join(__dirname, "../../../examples/viewer")]);
    const tab = await openTab(t);
    let tell;
    await tab.page.routeWebSocket(/ws/, client => {
        client.connectToServer();
        tell = message => client.send(JSON.stringify(message));
    });
    await tab.page.goto(`${server.url}/index.html?name=Ann`);
    await tab.sees("You are in slot 1.");
    const player = {slot: 2, name: "Bob", is_host: false, connected: true, custom_data: {}};
    for (const players of [[player], [{...player, connected: false}]]) {
        tell({type: "net_state_update", players, host_data: {seen: players[0].connected}});
        await tab.sees(`seen ${players[0].connected}`);
        assert.equal(await tab.page.getByText("Bob").count(), Number(players[0].connected));
    }
});
