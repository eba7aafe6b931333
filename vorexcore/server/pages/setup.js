// The first-run setup.
const setupForm = byId("setupForm");

setupForm.addEventListener("change", () => show("pasteField", setupForm.jwt_mode.value === "paste"));

onSubmit(setupForm, async ({jwt_secret_paste, ...values}) => {
    if (values.password !== values.password_confirm) throw new Error("Passwords do not match");
    if (values.jwt_mode === "paste") {
        if (!jwt_secret_paste.trim()) throw new Error("JWT secret is required when paste mode is selected");
        values.jwt_secret_paste = jwt_secret_paste;
    }
    const answer = await call("POST", "/api/setup", {...values, max_players: Number(values.max_players)}).catch(failure => {
        throw failure.words ? failure : new Error(`Setup failed: ${failure.message}`);
    });
    fill({secret: answer.jwt_secret ?? ""});
    show("ownSecret", Boolean(answer.jwt_secret));
    show("givenSecret", !answer.jwt_secret);
    show("setupForm", false);
    show("setupDone");
    byId("copySecret").focus();
});

onClick(byId("copySecret"), () => copy(byId("secret").textContent));
