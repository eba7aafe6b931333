#include "vorexcore/slots/queue_reader.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <map>
#include <memory>

#include "vorexchannel/queue.h"
#include "vorexcore/exec/events.h"
#include "vorexcore/exec/threads.h"
#include "vorexcore/net/game_events.h"
#include "vorexcore/net/net_state.h"
#include "vorexcore/net/player_objects.h"
#include "vorexcore/net/wire/log_text.h"
#include "vorexcore/value/convert.h"
#include "vorexcore/value/letters.h"
#include "vorexcore/value/object.h"
#include "vorexerror/log.h"
#include "vorexerror/log_limit.h"
#include "vorexgfx-protocol/signals.h"
#include "vorexrecord/binary.h"

namespace vorex {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

/// What arguments are like, once all were weighed.
struct Scales {
    bool is_finite = true;   // else a handler that adds them up would end its program
    std::size_t memory = 0;  // about what they take up there, in the language where that is most

    void operator()(std::int64_t) { memory += 16; }
    void operator()(double number) {
        memory += 16;
        is_finite = is_finite && std::isfinite(number);
    }
    void operator()(const std::string& text) { memory += object + 2 * text.size(); }
    void operator()(const Coord2DProto& place) {
        memory += object;
        is_finite = is_finite && std::isfinite(place.x) && std::isfinite(place.y);
    }
    void operator()(const SignalValueProto& argument) { argument.value.visit(*this); }
    void operator()(const SignalObjectEntry& entry) {
        (*this)(entry.key);
        if (entry.value) (*this)(*entry.value);
    }
    void operator()(const SignalArrayProto& list) { weigh_all(list.items); }
    void operator()(const SignalObjectProto& object) { weigh_all(object.entries); }
    void operator()(const SignalCoordsProto& list) { weigh_all(list.coords); }
    void weigh_all(const auto& parts) {
        memory += object;
        for (const auto& part : parts) (*this)(part);
    }

private:
    static constexpr std::size_t object = 250;
};

/// Runs the handlers of what was delivered, one after the other, until the program ends.
void hand_over(ExecContext& context, Queue<SlotEvent>& deliveries) {
    Program& program = context.program;
    while (auto event = deliveries.receive(program.stop)) {
        if (program.is_ending()) return;  // the rest is for another program of the player's
        const std::shared_ptr<void> turn = event->delivery->begin(program.stop);
        // The handler may save what was delivered at any moment, so the program doesn't end before it.
        const std::shared_ptr<void> unfinished = turn ? program.put_off_end() : nullptr;
        if (!unfinished) continue;
        const auto over = std::make_shared<Queue<bool>>();
        const auto end = [turn, unfinished, over, delivery = event->delivery](bool is_handled) {
            try {
                delivery->end(is_handled);
            } catch (const std::exception& fault) { warn("[NetManager] WARNING: {}", fault.what()); }
            over->close();
        };
        fire_event(context, event->name, std::move(event->arguments), {.ended = end, .must_end = true});
        (void)over->receive(program.stop);
    }
}

class QueueReader {
public:
    QueueReader(ExecContext& context, std::shared_ptr<SlotQueue> queue)
        : context(context), program(context.program), queue(std::move(queue)) {}

    void read() {
        read_early_events();
        while (!program.killed())
            if (auto event = next(Clock::time_point::max())) fire(std::move(*event));
    }

private:
    void read_early_events();
    std::optional<SlotEvent> next(Clock::time_point until);
    bool is_expected(const SlotEvent& event) const;
    std::string name_in_program(const SlotEvent& event) const;
    bool decode_arguments(SlotEvent& event);
    bool may_be_fired(const SlotEvent& event, const std::string& name);
    void fire(SlotEvent event);
    void deliver(SlotEvent event);

    ExecContext& context;
    Program& program;
    const std::shared_ptr<SlotQueue> queue;
    std::shared_ptr<Queue<SlotEvent>> deliveries;             // none until one has come
    std::map<std::uint8_t, LogLimit> not_finite, miscounted;  // by client
};

std::optional<SlotEvent> QueueReader::next(Clock::time_point until) {
    return channel_blocking([&] { return queue->next(until, program.stop); });
}

void QueueReader::read_early_events() {
    using Sort = std::pair<SlotEvent::Kind, std::string>;     // events that have the same handlers
    std::map<Sort, std::map<std::uint64_t, SlotEvent>> held;  // by their place in the queue
    std::uint64_t count = 0;

    const auto start = Clock::now();
    const auto over = [&] { return program.events->beginning() + 10s; };
    for (bool is_over = false; !is_over && !program.killed();) {
        // Most handlers are registered at once, or never: the longer it takes, the less often it pays to look.
        const auto now = Clock::now(), look_again = now + 1ms + (now - start) / 4;
        if (auto event = next(held.empty() ? over() : std::min(look_again, over()))) {
            auto& alike = held[{event->kind, upper_case(event->name)}];
            alike.emplace(++count, std::move(*event));
        }
        is_over = Clock::now() >= over();
        std::map<std::uint64_t, SlotEvent> due;
        for (auto sort = held.begin(); sort != held.end();) {
            if (is_over || is_expected(sort->second.begin()->second)) due.merge(sort->second);
            sort = sort->second.empty() ? held.erase(sort) : std::next(sort);
        }
        for (auto& [place, event] : due) fire(std::move(event));
    }
}

bool QueueReader::is_expected(const SlotEvent& event) const {
    if (event.kind == SlotEvent::join) return !program.net->player_handlers(program.slot).empty();
    return program.events->is_expected(name_in_program(event));
}

std::string QueueReader::name_in_program(const SlotEvent& event) const {
    if (event.kind != SlotEvent::host_event || program.events->has(event.name)) return event.name;
    std::string host_handler = host_handler_event(event.name);
    return program.events->has(host_handler) ? host_handler : event.name;
}

/// False: the client's signal is dropped.
bool QueueReader::decode_arguments(SlotEvent& event) {
    if (!event.client) return true;
    PlayerSignalProto signal;
    if (record::read_binary(event.payload, signal) == record::Payload::broken) return false;
    Scales scales;
    scales.weigh_all(signal.args);
    event.memory = scales.memory;
    if (!scales.is_finite) {
        if (not_finite[*event.client].allows())
            warn("[NetManager] Warning: signal '{}' from slot {} has a number that isn't finite; dropping it",
                 log_text(event.name), *event.client);
        return false;
    }
    for (const SignalValueProto& argument : signal.args) event.arguments.push_back(from_signal(argument));
    return true;
}

/// A wrong number of arguments is a fault that ends the program, and all that it takes is an empty line in a chat.
bool QueueReader::may_be_fired(const SlotEvent& event, const std::string& name) {
    if (!event.client) return true;
    const auto handler = program.events->handler(name);
    if (!handler || !handler->takes_arguments) return true;
    const Callable target = find_callable(program, handler->callback.handler);
    const std::size_t given = event.arguments.size();
    if (!target || target.counts().hold(given)) return true;
    if (miscounted[*event.client].allows())
        warn("[NetManager] Warning: signal '{}' from slot {} has {} argument(s), its handler takes {}; dropping it",
             log_text(event.name), *event.client, given, target.counts().nearest(given));
    return false;
}

void QueueReader::fire(SlotEvent event) {
    if (event.kind == SlotEvent::join) {
        for (const std::string& id : program.net->player_handlers(program.slot)) {
            const GameValue player = player_object(*event.player);
            player.as<Object>().set("JOINED", event.player->connected);
            fire_event(context, player_handler_event(id), {player}, {.player = event.player->slot});
        }
        return;
    }
    const auto end = [&net = *program.net, slot = program.slot, queue = queue, pending = event.pending,
                      client = event.client, bytes = event.payload.size()](std::size_t memory) {
        if (pending) net.ack_pending(slot, false, pending);
        if (client) queue->client_event_ended(*client, bytes, memory);
    };
    // The table keeps every name that was fired, and a client could make up any number of them.
    const std::string name = name_in_program(event);
    if (!program.events->is_expected(name) || !decode_arguments(event) || !may_be_fired(event, name)) return end(0);
    if (event.client && !queue->take_memory(event)) return end(0);
    if (event.delivery) return deliver(std::move(event));
    fire_event(context, name, std::move(event.arguments),
               {.sender = event.client == program.slot ? std::nullopt : event.client,
                .player = event.client,
                .ended = [end, memory = event.memory](bool) { end(memory); }});
}

void QueueReader::deliver(SlotEvent event) {
    if (!deliveries) {
        deliveries = std::make_shared<Queue<SlotEvent>>();
        program.services->start("deliveries", ExecContext::make(program, &context, "deliveries"),
                                [all = deliveries](ExecContext& own, const std::stop_token&) { hand_over(own, *all); });
    }
    deliveries->send(std::move(event));
}

}  // namespace

void start_queue_reader(ExecContext& main) {
    Program& program = main.program;
    const auto queue = program.net->queue(program.slot);
    if (!queue) return;  // the player has left already
    program.services->start("events", ExecContext::make(program, &main, "events"),
                            [queue](ExecContext& own, const std::stop_token&) { QueueReader(own, queue).read(); });
}

}  // namespace vorex
