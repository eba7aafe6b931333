// Events, timers, threads and waits; players, rooms and purchases.
#include "vorexcore/ops/table/families.h"
#include "vorexcore/ops/table/shared.h"

namespace vorex::ops::table {
namespace {

// Describes the event, timer, thread, networking and purchase operations as constant tables: their
// names, options and the option combinations they turn down. Nothing here carries an operation
// out. Option lists and refusals come first, `rows` ties them to names and help text, and the
// `events` span hands the rows to `all()` and `find()` in families.h. A refusal pairs a predicate
// that is true for a bad call with the message for it. The operations that register a callback
// share their guard options and one refusal list, so a change to either reaches all of them.
constexpr std::string_view units[] = {"milliseconds", "millisecond", "seconds", "second", "minutes", "minute"};
constexpr std::string_view targets[] = {"server", "servers", "host", "client", "clients"};

constexpr OpParam callback_param{"callback", K::Function, "The function to call.", REQUIRED};
constexpr OpParam local_param{"local", K::TrueFalse,
                              "Run it on the client only: a server-side interpreter skips it (`LOCAL`)."};

// The message names no operation, so this one refusal can serve each call_* row. Both options
// still count as optional: giving neither passes, and so does guard= alone.
constexpr Refusal fails_needs_guard{without<N::guard_fails, N::guard>, "guard_fails= goes with guard="};

// Joined on last in each call_* option list, so the callback and the operation's own options keep
// the leading places.
constexpr OpParam guard_options[] = {
    {"guard", K::List,
     "Where it registers and how it runs: a list of one or more of \"host\", \"player\", \"client\", \"single\" "
     "(contexts) and \"once\" (never two at a time), even for just one (`GUARD`)."},
    {"guard_fails", K::TrueFalse, "A guard that does not hold is an error rather than skipped (`FAILS`)."},
};

constexpr auto call_event_takes =
    joined<OpParam>({callback_param,
                     {"event", K::Text, "The event's name (`AS`).", REQUIRED},
                     {"args", K::List, "Arguments it is always called with; without them it gets the event's own."},
                     local_param},
                    guard_options);
// Shared by all six call_* rows despite its name; a rule meant for call_event alone needs a list
// of its own.
constexpr Refusal call_event_refuses[] = {fails_needs_guard};

// `interval` is read through `unit`: by the help, 2 alone means two seconds and 2 with "minutes"
// means two minutes.
constexpr auto call_timer_takes = joined<OpParam>(
    {callback_param,
     {"interval", K::Number, "How long between calls.", REQUIRED},
     {"unit", K::Text, R"("milliseconds", "seconds" (the default) or "minutes".)", OPTIONAL, units},
     {"id", K::Text, "Its name, for `stop_timer` (`AS`)."},
     {"after", K::TrueFalse, "Call it once, after the interval (`AFTER`), not every interval (`EVERY`)."},
     {"args", K::List, "Arguments it is called with."},
     local_param},
    guard_options);

constexpr auto call_render_takes = joined<OpParam>({callback_param,
                                                    {"id", K::Text, "Its name, for `stop_render` (`AS`)."},
                                                    {"args", K::List, "Arguments it is called with."},
                                                    local_param},
                                                   guard_options);

constexpr auto call_thread_takes = joined<OpParam>({{"callback", K::Function, "The function to run.", REQUIRED},
                                                    {"id", K::Text, "Its name, for `stop_thread` (`AS`)."},
                                                    {"args", K::List, "Arguments it is called with."},
                                                    local_param},
                                                   guard_options);

// Serves stop_timer, stop_render and stop_thread. `id` stays optional because leaving it out means
// every one.
constexpr OpParam stop_timer_takes[] = {{"id", K::Text, "Which one."}};

constexpr OpParam event_takes[] = {
    {"name", K::Text, "The event.", REQUIRED},
    {"args", K::List, "Arguments its handlers are called with."},
    {"target", K::Text,
     "Where it fires: \"server\" (`SERVER`; with `slot`, `SERVER n`), \"servers\" (`SERVERS`; with `room`, `SERVERS "
     "ROOM`), \"host\" (`HOST`), \"client\" with `slot` (`CLIENT n`), \"clients\" (`CLIENTS`; with `room`, `CLIENTS "
     "ROOM`). Omitted: here. In a single-player game every target fires here.",
     OPTIONAL, targets},
    {"slot", K::Number, R"(The player slot `target="server"` or `"client"` names.)"},
    {"room", K::Text, R"(The room `target="servers"` or `"clients"` names (`ROOM`).)"},
};
constexpr Refusal event_refuses[] = {
    {[](const Given& given) {
         // Refuses slot= beside room=, and slot= with a target other than "server" or "client".
         // slot=2 with target="servers" is turned down; slot=2 with target="client" passes.
         return given[N::slot] && (given[N::room] || !given.word(N::target, {"server", "client"}));
     },
     R"(event(): slot= goes with target="server" or "client")"},
    {[](const Given& given) {
         // The !slot test leaves slot= with room= to the refusal above. "client" is in the list so
         // that room= with target="client" and no slot falls to the next refusal, which asks for
         // the missing slot=.
         return given[N::room] && !given[N::slot] && !given.word(N::target, {"servers", "clients", "client"});
     },
     R"(event(): room= goes with target="servers" or "clients")"},
    {[](const Given& given) { return given.word(N::target, {"client"}) && !given[N::slot]; },
     R"(event(): target="client" needs slot=)"},
};

constexpr OpParam delay_takes[] = {
    {"ms", K::Number, "How long."},
    {"until", K::Text, "Wait for the next firing of this event (`UNTIL`)."},
    {"timeout", K::Number, "Give up waiting for it after this many milliseconds (`TIMEOUT`)."},
};
// Exactly one of ms= and until= must be given. timeout=500 alone matches both the second and the
// third predicate; timeout=500 with until= matches none.
constexpr Refusal delay_refuses[] = {
    {both<N::ms, N::until>, "delay(): milliseconds, or until=, not both"},
    {without<N::timeout, N::until>, "delay(): timeout= goes with until="},
    {none_of<N::ms, N::until>, "delay(): give milliseconds, or until="},
};

// `id` is required here and in stop_host, unlike for timers and threads, so handlers are removed
// one at a time by name.
constexpr auto call_host_takes =
    joined<OpParam>({callback_param, {"id", K::Text, "Its name, for `stop_host` (`AS`).", REQUIRED}}, guard_options);

constexpr auto call_player_takes =
    joined<OpParam>({callback_param, {"id", K::Text, "Its name, for `stop_player` (`AS`).", REQUIRED}}, guard_options);

constexpr OpParam stop_host_takes[] = {{"id", K::Text, "Its id.", REQUIRED}};

constexpr OpParam set_room_takes[] = {{"room", K::Text, "The room.", REQUIRED}};

constexpr OpParam purchase_new_takes[] = {{"product", K::Text, "The product's id.", REQUIRED}};

constexpr OpSpec rows[] = {
    {{"call_event", "Call a function each time an event fires (`event`, `bevent` or the engine).", call_event_takes, 2,
      call_event_refuses}},
    {{"call_timer", "Call a function every `interval` (or once after it, with `after`).", call_timer_takes, 4,
      call_event_refuses}},
    {{"call_render", "Call a function once every frame, on the render tick, until `stop_render`.", call_render_takes, 2,
      call_event_refuses}},
    {{"call_thread", "Run a function on a thread of its own.", call_thread_takes, 2, call_event_refuses}},
    {{"stop_timer", "Stop the timer called `id`, or every one when `id` is omitted.", stop_timer_takes, 1}},
    {{"stop_render", "Stop the render callback called `id`, or every one when `id` is omitted.", stop_timer_takes, 1}},
    {{"stop_thread", "Stop the thread called `id`, or every one when `id` is omitted.", stop_timer_takes, 1}},
    {{"event", "Fire an event: here, or (in a VorexNet game) on the server, the host or the clients.", event_takes, 1,
      event_refuses}},
    {{"delay", "Wait `ms` milliseconds, or until an event fires (`until`, with an optional `timeout`).", delay_takes, 1,
      delay_refuses}},
    {{"pause", "Wait for a key to be pressed."}},
    {{"sync", "Mark a sync point for VorexNet's tick-based sync."}},
    {{"call_host", "Call a function when this player becomes the host (VorexNet).", call_host_takes, 2,
      call_event_refuses}},
    {{"call_player", "Call a function when a player joins or leaves (VorexNet).", call_player_takes, 2,
      call_event_refuses}},
    {{"stop_host", "Remove a `call_host` handler.", stop_host_takes, 1}},
    {{"stop_player", "Remove a `call_player` handler.", stop_host_takes, 1}},
    {{"set_room", R"(Move this player into a VorexNet room ("" leaves every room).)", set_room_takes, 1}},
    {{"purchase_new", "Buy a product: opens the store's purchase and waits; the `purchase` event reports how it went.",
      purchase_new_takes, 1}},
    {{"purchase_restore", "Restore the products this user bought before."}},
};

}  // namespace

// `constinit` fills the span before any dynamic initialisation, so start-up code in another source
// file cannot find this family empty. The extern declaration in families.h gives the const its
// external linkage; without that include the name would be local to this file.
constinit const std::span<const OpSpec> events = rows;

}  // namespace vorex::ops::table
