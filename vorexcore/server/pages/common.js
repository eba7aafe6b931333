// What the scripts of all pages share. Whatever comes from the server is put into a page as text, never as markup.
"use strict";

const base = document.documentElement.dataset.base;
const byId = id => document.getElementById(id);
const show = (id, shown = true) => byId(id).classList.toggle("hidden", !shown);

function make(tag, properties = {}, ...children) {
    const element = Object.assign(document.createElement(tag), properties);
    element.append(...children);
    return element;
}

/** Gives the elements of these ids their texts. */
function fill(texts) {
    for (const [id, text] of Object.entries(texts)) byId(id).textContent = text;
}

/** A note without text isn't seen. The tone is "good", "warn" or "bad". */
function tell(note, text = "", tone = "bad") {
    note.className = `note ${tone}`;
    if (note.textContent !== text) note.textContent = text;  // or a screen reader would say it again
}

/** Why a call failed: the server's own words where it has some. The status is 0 when it wasn't reached. */
class Refusal extends Error {
    constructor(status, words) {
        super(words || `HTTP ${status}`);
        Object.assign(this, {status, words});
    }
}

/** Calls the server and gives its JSON answer, or throws a Refusal. */
async function call(method, path, body) {
    const unreachable = new Refusal(0, "The server can't be reached.");
    const headers = {"x-vorexnet-page": "1"};  // other pages can't send that with the session's cookie
    const request = {method, headers, cache: "no-store", signal: AbortSignal.timeout(15000)};
    if (body) Object.assign(headers, {"content-type": "application/json"}), request.body = JSON.stringify(body);
    let response, text;
    try {
        response = await fetch(base + path, request);
        text = await response.text();
    } catch {
        throw unreachable;
    }
    if (response.ok) return JSON.parse(text);
    if (response.status === 502 || response.status === 504) throw unreachable;  // says a proxy
    throw new Refusal(response.status, response.headers.get("content-type")?.startsWith("text/plain") ? text : "");
}

/** A page may replace it. Answers whether it has dealt with the failure, which is then not shown. */
let intercept = failure => false;

/**
 * Does the work of a control, once at a time, and shows in the note of its card what came of it: the text that the
 * work gives, or why it failed. The control stays enabled, since it would lose the keyboard's focus otherwise.
 */
async function perform(control, work) {
    if (control.getAttribute("aria-busy") === "true") return;
    const note = control.closest(".card").querySelector("[role=status]");
    control.setAttribute("aria-busy", "true");
    document.querySelectorAll("[role=status].note").forEach(older => tell(older));
    try {
        tell(note, await work(), "good");
    } catch (failure) {
        if (!intercept(failure)) tell(note, failure.message);
    } finally {
        control.removeAttribute("aria-busy");
        if (note.textContent) note.scrollIntoView({block: "nearest"});
    }
}

function onClick(button, work) {
    button.addEventListener("click", () => perform(button, work));
    return button;
}

/** The work gets the form's values by their names. */
function onSubmit(form, work) {
    form.addEventListener("submit", event => {
        event.preventDefault();
        perform(form, () => work(Object.fromEntries(new FormData(form)), form));
    });
}

/** Asks before something that can't be undone; answers whether to go on. `field` is a label with an input. */
function ask({title, text, action, field}) {
    const cancel = make("button", {type: "button", className: "end", autofocus: !field}, "Cancel");
    const go = make("button", {value: "go", className: field ? "primary" : "danger"}, action);
    const dialog = make("dialog", {}, make("form", {method: "dialog", className: "card"},
        make("h2", {}, title), make("p", {}, text), field ?? "", make("div", {className: "row"}, cancel, go)));
    dialog.setAttribute("aria-label", title);
    cancel.addEventListener("click", () => dialog.close());
    document.body.append(dialog);
    dialog.showModal();
    return new Promise(resolve => dialog.addEventListener("close", () => {
        dialog.remove();
        resolve(dialog.returnValue === "go");
    }));
}

/** Browsers keep `navigator.clipboard` from pages that came over plain HTTP, so the older way is there too. */
async function copy(text) {
    try {
        await navigator.clipboard.writeText(text);
    } catch {
        const focused = document.activeElement;
        const carrier = make("textarea", {value: text, readOnly: true, className: "unseen"});
        focused.after(carrier);
        carrier.select();
        const copied = document.execCommand("copy");
        carrier.remove();
        focused.focus();
        if (!copied) throw new Error(`The browser doesn't let this page copy. Select this instead: ${text}`);
    }
    return "Copied.";
}
