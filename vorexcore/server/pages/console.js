// The admin console: its sign-in, and the running game as it is every two seconds.
const pollPause = 2000, hour = 3600e3, gigabyte = 1024 ** 3;
let watch = 0;  // counts sign-ins and sign-outs, so that an earlier round of polling knows that it is over
let cartUrl = "", samples = [];

function byteSize(bytes) {
    if (bytes < 1024) return `${Math.round(bytes)} B`;
    if (bytes < 1024 ** 2) return `${(bytes / 1024).toFixed(1)} KB`;
    if (bytes < gigabyte) return `${(bytes / 1024 ** 2).toFixed(1)} MB`;
    return `${(bytes / gigabyte).toFixed(2)} GB`;
}

/** What would be sent in an hour, going by the last samples. */
function hourlyRate(total) {
    const now = Date.now();
    if (total < samples.at(-1)?.total) samples = [];  // the server has restarted
    samples = [...samples, {time: now, total}].filter(sample => now - sample.time <= 5 * 60e3).slice(-30);
    const [oldest] = samples;
    return now > oldest.time ? byteSize((total - oldest.total) / (now - oldest.time) * hour) : "–";
}

function showCap(cap) {
    show("cap", Boolean(cap));
    if (!cap) return;
    const percent = cap.usedBytes >= cap.capBytes ? 100 : 100 * cap.usedBytes / cap.capBytes;
    fill({
        capUse: `${(cap.usedBytes / gigabyte).toFixed(2)} / ${cap.capGb?.toFixed(2) ?? "∞"} GB (${Math.floor(percent)} %)`,
        capWindow: `Sent within the last ${cap.windowHours} h.`,
    });
    byId("capBar").setAttribute("aria-valuenow", Math.floor(percent));
    byId("capFill").className = percent >= 100 ? "red" : percent >= 80 ? "yellow" : "green";
    byId("capFill").style.width = `${percent}%`;
    show("capLocked", cap.source === "cli");
    show("capReached", percent >= 100);
}

async function control(command) {
    const answer = await call("POST", "/api/control", command);
    if (!answer.success) throw new Error(answer.message);
    return answer.message;
}

function playerRow({slot, name, isHost, connected}) {
    const kick = onClick(make("button", {className: "small danger", ariaLabel: `Kick ${name}`}, "Kick"), async () => {
        const text = `${name} in slot ${slot} will be disconnected, but may join again.`;
        if (!await ask({title: "Kick this player?", text, action: "Kick"})) return;
        if (!kick.isConnected) throw new Error("The players have changed meanwhile. Nobody was kicked.");
        const outcome = await control({type: "kick", slot});
        byId("playersTitle").focus();  // the button goes with the player
        return outcome;
    });
    const badge = isHost ? make("span", {className: "badge"}, "Host")
        : connected ? "" : make("span", {className: "badge warn"}, "Leaving");
    const cell = (...content) => make("td", {}, ...content);
    return make("tr", {}, cell(slot), cell(name, " ", badge), cell(slot === 0 ? "" : kick));
}

/** Rows of players who are still there stay as they are, with the keyboard's focus if they have it. */
function showPlayers(players) {
    const table = byId("players"), keys = players.map(player => JSON.stringify(player));
    for (const row of [...table.rows]) if (!keys.includes(row.key)) row.remove();
    players.forEach((player, place) => {
        if (table.rows[place]?.key !== keys[place])
            table.insertBefore(Object.assign(playerRow(player), {key: keys[place]}), table.rows[place] ?? null);
    });
}

function showStatistics({players, playerCount, maxPlayers, tick, bandwidth}) {
    fill({
        playerCount,
        slots: `of ${maxPlayers} slots`,
        tick: tick.toLocaleString("en"),
        sent: byteSize(bandwidth.sent),
        received: byteSize(bandwidth.recv),
        cartSent: byteSize(bandwidth.cartSent),
        rate: hourlyRate(bandwidth.sent + bandwidth.cartSent),
    });
    showCap(bandwidth.cap);
    showPlayers(players);
}

function showCart({cart, descriptor_url, public_http_url}) {
    show("noCart", !cart);
    show("cart", Boolean(cart));
    show("cartLinks", Boolean(cart));
    show("localUrls", Boolean(cart) && /^\w+:\/\/(localhost|127\.[\d.]+|\[::1\])([:/]|$)/.test(public_http_url));
    if (!cart) return;
    fill({
        cartName: cart.display_name,
        cartFile: cart.filename,
        cartSize: `${(cart.size / 1024).toFixed(1)} KB`,
        cartHash: cart.sha256.slice(0, 12),
    });
    cartUrl = `${public_http_url.replace(/\/+$/, "")}/carts/${encodeURIComponent(cart.filename)}`;
    byId("descriptorLink").href = descriptor_url;
}

function showHealth(failure) {
    fill({health: !failure ? "Running" : failure.status ? "Failing" : "Unreachable"});
    byId("health").className = `badge ${failure ? "bad" : "good"}`;
    tell(byId("trouble"), failure ? `${failure.message} What you see may be out of date.` : "");
}

async function showDashboard() {
    show("loginView", false);
    show("dashboardView");
    let knowsCart = false;
    for (const mine = ++watch; mine === watch; await new Promise(wake => setTimeout(wake, pollPause))) {
        try {
            if (!knowsCart) showCart(await call("GET", "/api/cart-info"));
            knowsCart = true;
            showStatistics(await call("GET", "/api/stats"));
            showHealth();
        } catch (failure) {
            knowsCart = false;  // the server may come back with another game
            if (mine === watch && !intercept(failure)) showHealth(failure);
        }
    }
}

function showLogin() {
    ++watch;
    document.querySelector("dialog")?.close();
    show("dashboardView", false);
    show("loginView");
    byId("loginForm").password.focus();
}

intercept = failure => {
    if (failure.status !== 401) return false;
    showLogin();
    tell(byId("loginNote"), "Your session has ended. Please sign in again.", "warn");
    return true;
};

onSubmit(byId("loginForm"), async (values, form) => {
    await call("POST", "/api/login", values).catch(failure => {
        throw failure.status === 401 ? new Error("Invalid password") : failure;
    });
    form.reset();
    showDashboard();
    byId("settingsLink").focus();
});

onSubmit(byId("broadcastForm"), async ({message}, form) => {
    if (!message.trim()) return;
    const outcome = await control({type: "broadcast", message: message.trim()});
    form.reset();
    return outcome;
});

onClick(byId("copyDescriptor"), () => copy(byId("descriptorLink").getAttribute("href")));
onClick(byId("copyCart"), () => copy(cartUrl));

if (byId("loginView").classList.contains("hidden")) showDashboard();
else showLogin();
