// A server whose database is backed up, breaks and is restored by the guides' own commands, as they stand there.
"use strict";
const assert = require("node:assert/strict");
const {execFileSync} = require("node:child_process");
const fs = require("node:fs");
const os = require("node:os");
const path = require("node:path");
const test = require("node:test");
const {atEnd, stay} = require("../server");
const {Buyer, Player, StandIn, catalog, logged} = require("../shop");

/** The host saves in each round. A player's program tells what they have saved, and saves their name. */
const game = `
DO WHILE ME.ISHOST
  SAVETEXT "state", "x" * 1000
  DELAY 16
LOOP
found$ = "nothing"
IF FILEEXISTS("save") THEN found$ = LOADTEXT("save")
SAVETEXT "save", ME.NAME$
EVENT CLIENT ME.SLOT "Say" ("<<finds " + found$ + ">>")
` + stay;

/** The commands that follow some words of a guide, but for those to the service. */
function commands(guide, words) {
    const text = fs.readFileSync(path.join(__dirname, "../../../docs", guide), "utf8");
    assert.ok(text.includes(words), words);
    const [block] = /(^( {4}.*)?\n)+/m.exec(text.slice(text.indexOf(words) + words.length).replace(/^.*\n/, ""));
    return block.replace(/^.*systemctl.*\n/gm, "");
}

const enter = commands("selling.md", "They own it when they next join.");

/** How the guides' database is reached here. */
const databases = {
    SQLite(t) {
        const folder = fs.mkdtempSync(path.join(os.tmpdir(), "vorex-test-"));
        atEnd(t, () => fs.rmSync(folder, {recursive: true}));
        for (const name of ["lib", "backups"]) fs.mkdirSync(`${folder}/${name}`);
        const here = text => text.replaceAll("/var/lib/bounce", `${folder}/lib`).replaceAll("/var/backups", `${folder}/backups`);
        return {
            options: ["--db-path", `${folder}/lib/game.db`],
            backup: here(commands("operating.md", "it keeps the last seven nights:")),
            destroy: `head -c 100000 /dev/urandom >${folder}/lib/game.db`,
            restore: here(commands("operating.md", "which would be written into the copy:")).replace("bounce-1", "bounce-$(date +%u)"),
            enter: here(enter),
        };
    },
    Postgres(t) {
        const folder = fs.mkdtempSync(path.join(os.tmpdir(), "vorex-test-"));
        const programs = fs.readdirSync("/usr/lib/postgresql").map(version => `/usr/lib/postgresql/${version}/bin`)[0];
        const user = process.getuid() ? "" : "setpriv --reuid=nobody --regid=nogroup --clear-groups";
        const run = line => execFileSync("sh", ["-ec", `cd ${folder}; ${user} ${programs}/${line} >output 2>&1 </dev/null`]);
        fs.chmodSync(folder, 0o777);
        run("initdb -D data -U postgres -A trust -E UTF8 --locale=C.UTF-8 --no-sync");
        run(`pg_ctl -D data -w -l log -o "-k ${folder} -c listen_addresses= -c fsync=off" start`);
        atEnd(t, () => (run("pg_ctl -D data -m immediate stop"), fs.rmSync(folder, {recursive: true})));
        run(`createdb -h ${folder} -U postgres games`);
        const here = text => `cd ${folder}; export PGHOST=${folder} PGUSER=postgres\n${text.replaceAll("sudo -u postgres ", "")}`;
        const [sql] = /INSERT[^"]*/.exec(enter);
        return {
            options: ["--db-backend", "postgres", "--db-url", `host=${folder} user=postgres dbname=games`, "--db-table-prefix", "bounce_"],
            backup: here(commands("operating.md", "made on the database's machine, disturbs nobody either:")),
            destroy: here("psql games -c 'DROP TABLE bounce_users, bounce_purchases, bounce_host_storage'"),
            restore: here(commands("operating.md", "To restore it:")),
            enter: here(`psql games -c "${sql.replace("INTO ", "INTO bounce_")}"`),
        };
    },
};

for (const [name, reach] of Object.entries(databases)) test(`after a restore on ${name} nobody finds what is another's, and no payment is lost`, async t => {
    const database = reach(t), sh = script => execFileSync("sh", ["-ec", script], {stdio: ["ignore", "ignore", "inherit"]});
    const stripe = await StandIn.start(t);
    const server = await stripe.serve(t, database.options, {"main.bas": game, "iap.json": catalog}, []);
    await server.post("/api/settings/jwt-regenerate");
    await server.post("/api/settings/local-auth", {enabled: true});
    const account = async username => {
        const {id} = await server.post("/api/users", {username, display_name: username, password: "password"});
        const {token} = await server.post("/api/user-login", {username, password: "password"});
        return {id, query: `token=${token}`};
    };
    const finds = async ({query}) => (await Player.connect(server, query)).first;

    const ann = await account("ann");
    assert.equal(await finds(ann), "finds nothing");
    sh(database.backup);
    const bob = await account("bob");
    assert.equal(await finds(bob), "finds nothing");
    const buyer = await Buyer.connect(server, bob.query), paid = stripe.paid(await buyer.checkout("hat"));
    await stripe.deliver(paid);
    assert.equal(await buyer.next(), "purchase | hat | 1");

    server.process.kill("SIGKILL");
    await server.ended;
    sh(database.destroy);
    sh(database.restore);
    assert.ok(await server.run(), server.log);

    const carl = await account("carl");
    for (const [player, found] of [[carl, "nothing"], [ann, "ann"], [bob, "nothing"]]) assert.equal(await finds(player), `finds ${found}`);
    await stripe.deliver(paid);
    const transaction = new Map(stripe.requests[0].form).get("client_reference_id");
    await logged(server, `CRITICAL: user=local:${bob.id} has paid for product=hat with pi=pi_cs_1, and the database knows nothing of it (txn=${transaction})`);
    const again = await Buyer.connect(server, bob.query);
    assert.equal(await again.ask("restore"), "restore | 1");
    sh(database.enter.replace("local:17", `local:${bob.id}`).replace("stripe_1_0a1b2c3d", transaction).replace("pi_3Q…", "pi_cs_1"));
    assert.equal(await again.ask("restore"), "restore | hat | 1");
});
