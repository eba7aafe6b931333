// The players' sign-in.

/** Where the token goes. The browser says where `next` would lead: `//host` and `/\host` look like paths, too. */
function destination() {
    const next = new URLSearchParams(location.search).get("next");
    try {
        const wanted = new URL(next, location.origin);
        if (next.startsWith("/") && wanted.origin === location.origin) return wanted;
    } catch {
        // There is none, or it is no address.
    }
    return new URL(`${base}/play`, location.origin);
}

onSubmit(byId("loginForm"), async ({username, password}) => {
    if (!username.trim() || !password) throw new Error("Username and password required.");
    const {token} = await call("POST", "/api/user-login", {username: username.trim(), password}).catch(failure => {
        if (failure.status === 0) throw new Error(`Login failed: ${failure.message}`);
        throw failure.status === 409 && !failure.words ? new Error("Server is not accepting local logins.") : failure;
    });
    const url = destination();
    url.searchParams.set("jwt", token);
    location.replace(url);
});
