#include "vorexcore/slots/player_slot.h"

#include <fmt/format.h>

#include <algorithm>

#include "vorexcore/media/input_state.h"
#include "vorexcore/net/wire/log_text.h"
#include "vorexerror/log.h"

namespace vorex {

using In = InboundMessage;
using Out = OutboundMessage;

PlayerSlot::PlayerSlot(const RunningGame& game, ProgramSlot slot, std::string user, std::shared_ptr<Outbox> given)
    : outbox(std::move(given)),
      user_id(std::move(user)),
      state(game.state),
      number(slot),
      bridge(game.seat(*program, slot, outbox)),
      input(program->input),
      events(state->queue(slot)),
      events_of_host(state->queue(NetState::host_slot)),
      farewells(game.farewells.line) {}

// ---- what the client sends ----

void PlayerSlot::log_sound_fault(const AudioEvent& event) {
    if (const auto* load = event.value.get_if<AudioEvent::SoundLoadError>(); load && unloaded_sounds.allows())
        warn("[bridge] AUDIO ERROR: Failed to load '{}': {}", log_text(load->name), log_text(load->message));
    else if (const auto* fault = event.value.get_if<AudioEvent::Error>(); fault && sound_faults.allows())
        warn("[bridge] AUDIO ERROR: {}", log_text(fault->message));
}

void PlayerSlot::received(InboundMessage message) {
    if (auto* graphics = message.value.get_if<In::Gfx>()) {
        if (!input->apply(graphics->event)) bridge->screen.send_event(std::move(graphics->event));
    } else if (auto* line = message.value.get_if<In::LineInput>()) {
        bridge->screen.send_event(GfxEvent::LineInputComplete{std::move(line->text)});
    } else if (auto* audio = message.value.get_if<In::Audio>()) {
        log_sound_fault(audio->event);
        bridge->heard_from_speakers(std::move(audio->event));
    } else if (const auto* handled = message.value.get_if<In::NetClientSignalAck>()) {
        std::lock_guard hold(lock);
        if (!ended) state->ack_pending(number, true, handled->reply_token);
    } else if (message.value.get_if<In::Quit>()) {
        farewells->send([self = shared_from_this()] { self->end(Reason::program_ends); });
    }
}

void PlayerSlot::received(SignalHead signal, std::string_view payload) {
    const bool for_host = signal.target == 1;
    SlotEvent event{.name = std::move(signal.name),
                    .kind = for_host ? SlotEvent::host_event : SlotEvent::event,
                    .client = number,
                    .payload = std::string(payload)};
    {
        std::lock_guard hold(lock);
        if (ended || (for_host ? events_of_host : events)->push(std::move(event))) return;
    }
    if (dropped_signals.allows())
        warn("[NetManager] Warning: too many signals from slot {} are waiting, dropping signal", number);
}

void PlayerSlot::left() {
    farewells->send([self = shared_from_this()] { self->end(Reason::player_left); });
    connection_over.stop();
}

// ---- the program's life ----

void PlayerSlot::tell(OutboundMessage message) { outbox->put_or_warn(encode_outbound_message(message)); }

void PlayerSlot::play(RunningGame& game) {
    load_purchases(game);
    say("[Player {}] Starting interpreter", number);
    game.run(*program);
    say("[Player {}] Interpreter finished", number);
    end(Reason::program_ends);
    state->disconnect_player(number);
    if (ended->reason != Reason::program_ends) return;
    tell({Out::NetProgramTerminated{fmt::format("Player slot {} program finished", number)}});
    tell({Out::Exit{static_cast<std::int32_t>(bridge->exit_code())}});
    channel_wait(RunningGame::last_words, connection_over);
    outbox->close(websocket::normal);
}

void PlayerSlot::free_program() {
    std::shared_ptr<Program> freed;  // after the lock is let go
    std::lock_guard hold(lock);
    freed.swap(program);
}

std::shared_ptr<Program> PlayerSlot::running_program() const {
    std::lock_guard hold(lock);
    return program;
}

bool PlayerSlot::end(Reason reason) {
    const std::lock_guard until_told(leaving);
    {
        std::lock_guard hold(lock);
        if (ended) return false;
        ended = {reason, Clock::now()};
    }
    say("[NetManager] Removing player at slot {}", number);
    program->kill();  // first, or it would find that ME is nobody
    if (reason == Reason::kicked) {
        tell({Out::NetError{"KICKED"}});
        outbox->close(websocket::normal);
    }
    // Until a handler that puts off the program's end has finished, it finds its player here.
    if (program->killed())
        state->disconnect_player(number);
    else
        state->expect_departure(number);
    return true;
}

std::optional<PlayerSlot::Clock::time_point> PlayerSlot::ending_since() const {
    std::lock_guard hold(lock);
    return ended ? std::optional(ended->since) : std::nullopt;
}

// ---- purchases ----

void PlayerSlot::load_purchases(const RunningGame& game) {
    const GameSetup& setup = game.setup;
    const auto player = state->player_identity(number);
    if (!setup.catalog || !player) return;
    const std::string& user = player->user_id.empty() ? player->name : player->user_id;
    const auto owned = setup.store->list_non_consumables_for_user(user);
    if (!owned)
        return warn(
            "[NetManager] WARNING: could not hydrate IAP items for slot {} (user_id={}): {}. Server-side "
            "FOR PURCHASE will iterate zero times for this player.",
            number, log_text(user), owned.error());
    auto items = catalog_entries(setup.catalog->products, *owned);
    {
        std::lock_guard hold(lock);
        for (PurchaseItem& item : items)  // what was paid for or refunded meanwhile may not be in that list
            if (const auto told = told_purchases.find(item.id); told != told_purchases.end())
                item.purchased = told->second;
        program->set_purchases(std::move(items));
    }
    hand_over_consumables(*game.deliveries);
}

bool PlayerSlot::tell_of_purchase(std::string_view product_id, bool owned, std::string_view message) {
    std::lock_guard hold(lock);
    if (ended) return false;
    told_purchases[std::string(product_id)] = owned;
    auto items = program->purchases();
    if (const auto item = std::ranges::find(items, product_id, &PurchaseItem::id); item != items.end()) {
        item->purchased = owned;
        program->set_purchases(std::move(items));
    }
    events->push({"purchase", {product_id, owned, message}});
    return true;
}

bool PlayerSlot::hand_over_consumables(Deliveries& deliveries) {
    auto due = deliveries.events_for(user_id);
    if (!due)
        warn("[NetManager] WARNING: could not look for purchases of slot {} (user_id={}): {}", number,
             log_text(user_id), due.error());
    std::lock_guard hold(lock);
    if (ended) return false;
    if (due)
        for (SlotEvent& event : *due) events->push(std::move(event));
    return true;
}

}  // namespace vorex
