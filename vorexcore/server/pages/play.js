// Hands the game to the player's application, and watches for the player to arrive.

/** Whom the token names; nothing if it can't be read. */
function subjectOf(token) {
    try {
        const bytes = atob(token.split(".")[1].replaceAll("-", "+").replaceAll("_", "/"));
        return JSON.parse(new TextDecoder().decode(Uint8Array.from(bytes, byte => byte.charCodeAt(0)))).sub;
    } catch {
        return undefined;
    }
}

/** Only a connection that came after this page was opened is the one that it has begun. */
async function hasArrived(subject) {
    for (let round = 0; round < 200; ++round) {
        await new Promise(wake => setTimeout(wake, 1500));
        try {
            const {connected} = await call("GET", `/api/player-status?id=${encodeURIComponent(subject)}&within=${Math.floor(performance.now())}`);
            tell(byId("trouble"));
            if (connected) return true;
        } catch (failure) {
            if (failure.status === 0) tell(byId("trouble"), failure.message);
        }
    }
    return false;
}

async function launch() {
    const given = new URLSearchParams(location.search);
    const token = given.get("token") || given.get("jwt"), name = given.get("name");
    if (localAuthority && !token)
        return location.replace(`${base}/login?next=${encodeURIComponent(location.pathname + location.search)}`);

    const passedOn = new URLSearchParams(Object.entries({token, name}).filter(([, value]) => value)).toString();
    const query = passedOn && `?${passedOn}`;
    byId("launchLink").href = `vorexnet://${location.host}${base}/api/descriptor${query}`;
    byId("downloadLink").href = `${base}/api/descriptor/download${query}`;
    byId("webLink").href = `${base}/index.html${query}`;
    show("webLink", hasWebPlayer);
    fill({advice: `The descriptor opens ${displayName} in VorexPlayer. Whoever runs this server can tell you where to get that.`});
    location.href = byId("launchLink").href;

    const fallback = setTimeout(() => {
        show("fallback");
        fill({progress: "Still working on it…"});
    }, 2500);
    const subject = token && subjectOf(token);
    if (!subject || !await hasArrived(subject)) return;
    clearTimeout(fallback);
    show("fallback", false);
    byId("brand").classList.remove("pulsing");
    fill({progress: "You're in! It's safe to close this tab."});
    setTimeout(() => window.close(), 600);
}
launch();
