// The settings page. After a change it shows what the server then says, not what was typed.
let settings;  // as /api/settings last answered

intercept = failure => {
    if (failure.status !== 401 || failure.words === "Current password is incorrect") return false;
    location.replace(`${base}/admin`);
    return true;
};

/** Times are UTC, also where the database doesn't say so. */
function localTime(text) {
    const time = new Date(text.includes("T") ? text : `${text.replace(" ", "T")}Z`);
    return isNaN(time) ? text : time.toLocaleString([], {dateStyle: "medium", timeStyle: "short"});
}

/** With a reason, says it and disables the controls; without one, frees them. */
function lock(noteId, reason, ...controlIds) {
    fill({[noteId]: reason || ""});
    for (const id of controlIds) byId(id).disabled = Boolean(reason);
}

const managed = what => settings.mondrel_managed && `${what} managed by Mondrel.`;
const givenAtStart = (what, option, variable) =>
    `${what} is locked by the command line or the environment. To change it here, start the server without ` +
    `${option} and ${variable}.`;

async function loadSettings() {
    settings = await call("GET", "/api/settings");
    fill({
        bindAddress: settings.bind_addr,
        maxPlayers: settings.max_players ?? "(default)",
        setupTime: settings.setup_completed_at ? localTime(settings.setup_completed_at) : "Not yet",
        database: settings.db_path,
    });
    byId("localAuth").checked = settings.local_auth_enabled;
    // As defaults, so that what is being typed in another form stays.
    byId("policyForm").issuer.defaultValue = settings.jwt_issuer;
    byId("policyForm").audience.defaultValue = settings.jwt_audience;
    byId("capForm").cap_gb.defaultValue = settings.bandwidth_cap_gb ?? "";
    byId("capForm").cap_hours.defaultValue = settings.bandwidth_cap_hours;

    const secretLock = settings.jwt_secret_locked_by_cli && givenAtStart("The secret", "--jwt-secret", "VOREXNET_JWT_SECRET");
    lock("secretReason", secretLock, "showSecret", "copySecret");  // the stored one isn't in force
    lock("secretReason", managed("The secret is") || secretLock, "regenerate", "pasteControls");
    lock("policyReason", settings.local_auth_enabled && "Not in force while local authority is on.");
    lock("modeReason", managed("The authentication mode is"), "localAuth");
    lock("usersReason", managed("User accounts are"), "userControls");
    if (!settings.mondrel_managed && !settings.local_auth_enabled)
        fill({usersReason: "Users can sign in and get tokens only while local authority is on."});
    lock("capReason", settings.bandwidth_cap_locked_by_cli &&
        givenAtStart("The cap", "--bandwidth-cap-gb", "VOREXNET_BANDWIDTH_CAP_GB"), "capControls");
    lock("passwordReason", !settings.setup_completed_at &&
        "No admin password is stored before the first-run setup is done.", "passwordControls");
}

/** Posts a change and brings the page up to date; gives the server's answer. */
async function change(path, values, form) {
    const answer = await call("POST", `/api/settings/${path}`, values);
    await loadSettings();
    form?.reset();
    return answer;
}

// ---- tokens ----

async function storedSecret() {
    const {jwt_secret} = await call("GET", "/api/settings/jwt");
    if (!jwt_secret) throw new Error("No secret is stored yet. Regenerate makes one.");
    return jwt_secret;
}

function showSecret(secret) {
    fill({secret, showSecret: secret ? "Hide secret" : "Show secret"});
    show("secret", Boolean(secret));
}

onClick(byId("showSecret"), async () => showSecret(byId("secret").textContent ? "" : await storedSecret()));
onClick(byId("copySecret"), async () => copy(byId("secret").textContent || await storedSecret()));

onClick(byId("regenerate"), async () => {
    const text = "All tokens that were issued so far stop working. Players who are in the game stay.";
    if (!await ask({title: "Regenerate the secret?", text, action: "Regenerate"})) return;
    showSecret((await change("jwt-regenerate")).jwt_secret);
    return "The new secret is in force.";
});

onSubmit(byId("pasteForm"), async (values, form) => {
    await change("jwt-paste", values, form);
    showSecret("");
    return "The pasted secret is in force.";
});

onSubmit(byId("policyForm"), async (values, form) => (await change("jwt-validation", values, form)).message);

byId("localAuth").addEventListener("change", ({target}) => perform(target, async () => {
    try {
        const {enabled} = await change("local-auth", {enabled: target.checked});
        await loadUsers();
        return `Local authority is ${enabled ? "on" : "off"}.`;
    } finally {
        target.checked = settings.local_auth_enabled;
    }
}));

// ---- users ----

async function issueToken(user) {
    const {token, expires_in_seconds} = await call("POST", `/api/users/${user.id}/token`);
    fill({token, tokenOwner: `Token of ${user.username}, good for ${expires_in_seconds / 86400} days`});
    show("issued");
    await loadUsers();
    byId("copyToken").focus();
}

async function resetPassword(user) {
    const input = make("input", {type: "password", autocomplete: "new-password", minLength: 8, required: true});
    const text = `Tokens that ${user.username} already has stay good until they expire.`;
    const field = make("label", {}, "New password", input);
    if (!await ask({title: "Reset the password", text, field, action: "Set password"})) return;
    await call("POST", `/api/users/${user.id}/password`, {password: input.value});
    return `The password of ${user.username} was reset.`;
}

async function deleteUser(user) {
    const text = `${user.username} can't sign in any more, and a new account of that name begins without their saves and ` +
        "purchases. A token that they already have stays good until it expires.";
    if (!await ask({title: "Delete this user?", text, action: "Delete"})) return;
    await call("DELETE", `/api/users/${user.id}`);
    show("issued", false);
    await loadUsers();
    byId("userForm").username.focus();
    return `${user.username} was deleted.`;
}

function userRow(user) {
    const button = (text, work, {className = "small", disabled = settings.mondrel_managed} = {}) =>
        onClick(make("button", {className, disabled, ariaLabel: `${text}: ${user.username}`}, text), () => work(user));
    const seen = user.last_login_at ? `last sign-in ${localTime(user.last_login_at)}` : "never signed in";
    return make("li", {},
        make("div", {},
            make("strong", {}, user.display_name), " ", make("span", {className: "mono"}, user.username),
            make("p", {className: "quiet"}, `Created ${localTime(user.created_at)}, ${seen}`)),
        make("div", {className: "row"},
            button("Issue token", issueToken, {disabled: settings.mondrel_managed || !settings.local_auth_enabled}),
            button("Reset password", resetPassword),
            button("Delete", deleteUser, {className: "small danger"})));
}

async function loadUsers() {
    const {users} = await call("GET", "/api/users");
    byId("users").replaceChildren(...users.map(userRow));
    show("users", users.length > 0);
    show("noUsers", users.length === 0);
}

onClick(byId("copyToken"), () => copy(byId("token").textContent));

onSubmit(byId("userForm"), async (values, form) => {
    await call("POST", "/api/users", values);
    form.reset();
    await loadUsers();
    return `${values.username.trim()} was created.`;
});

// ---- the cap ----

onSubmit(byId("capForm"), async ({cap_gb, cap_hours}, form) => {
    await change("bandwidth-cap", {cap_gb: Number(cap_gb), cap_hours: Number(cap_hours)}, form);
    return "The cap is in force.";
});

onClick(byId("disableCap"), async () => {
    await change("bandwidth-cap", {cap_gb: null, cap_hours: null}, byId("capForm"));
    return "The cap is disabled.";
});

// ---- Stripe ----

async function loadStripe() {
    const stripe = await call("GET", "/api/settings/stripe"), form = byId("stripeForm");
    const stored = mask => mask ? `Stored: ${mask}` : "None stored.";
    fill({
        keyMask: stored(stripe.stripe_secret_key_mask),
        webhookMask: stored(stripe.stripe_webhook_secret_mask),
        stripeMode: stripe.mode,
        stripeReason: [
            stripe.stripe_key_locked_by_cli && givenAtStart("The secret key", "--stripe-secret-key", "STRIPE_SECRET_KEY"),
            stripe.stripe_webhook_locked_by_cli &&
                givenAtStart("The webhook secret", "--stripe-webhook-secret", "STRIPE_WEBHOOK_SECRET"),
        ].filter(Boolean).join(" "),
    });
    byId("stripeMode").className = `badge ${{live: "good", test: "warn"}[stripe.mode] ?? ""}`;
    form.stripe_secret_key.disabled = stripe.stripe_key_locked_by_cli;
    form.stripe_webhook_secret.disabled = stripe.stripe_webhook_locked_by_cli;
    byId("removeStripe").disabled = !stripe.stripe_secret_key_configured && !stripe.stripe_webhook_secret_configured;
    byId("saveStripe").disabled = stripe.stripe_key_locked_by_cli && stripe.stripe_webhook_locked_by_cli;
}

onSubmit(byId("stripeForm"), async (values, form) => {
    const given = Object.fromEntries(Object.entries(values).filter(([, value]) => value.trim()));
    if (Object.keys(given).length === 0) throw new Error("Enter a key to save.");
    const text = "From the server's next start on, players pay with real money.";
    const isLive = given.stripe_secret_key?.trim().startsWith("sk_live_");
    if (isLive && !await ask({title: "Save a live key?", text, action: "Save live key"})) return;
    const {message} = await change("stripe", given, form);
    await loadStripe();
    return message;
});

onClick(byId("removeStripe"), async () => {
    const text = "From the server's next start on, players get what they buy for nothing, unless it is started with keys.";
    if (!await ask({title: "Remove the stored keys?", text, action: "Remove keys"})) return;
    await call("DELETE", "/api/settings/stripe");
    await loadStripe();
    byId("stripeForm").stripe_secret_key.focus();
    return "The keys are removed. Restart vorexnet-server for that to take effect.";
});

// ---- the admin password ----

onSubmit(byId("passwordForm"), async (values, form) => {
    if (values.new_password !== values.new_password_confirm) throw new Error("New passwords do not match.");
    await call("POST", "/api/settings/password", values);
    form.reset();
    return "Password updated. Re-login on next session.";
});

async function load() {
    try {
        await loadSettings();
        await Promise.all([loadUsers(), loadStripe()]);
        tell(byId("trouble"));
        show("topics");
    } catch (failure) {
        if (intercept(failure)) return;
        tell(byId("trouble"), `The settings can't be loaded: ${failure.message}`);
        setTimeout(load, 2000);
    }
}
load();
