// Every program can send to every player, and some players don't read. So these must always hold:
//
// - Nobody waits for a player but that player's own program, in `wait_for_room` alone. `put` takes the lock for as
//   long as a message takes to be counted; nothing is joined, written or freed under it.
// - Messages leave in the order in which they were put, whatever their kind: a command may speak of a text before it.
//   The one exception is the snapshot for a newcomer. It is put while the room goes on sending, so all else is held
//   behind it until it is whole, and the newest state comes last.
// - A place that is kept holds up only what comes behind it. Whoever keeps one fills it soon, and whatever happens.
// - Memory is bounded. A message counts until `take` has given it out, and those that have been swapped to `leaving`
//   go on counting. Join messages don't, as they come once.
// - `wake` is called once for each time that `take` has found nothing: `awake` says that the network thread will come
//   anyway. It is called without the lock, since it may run into the connection, which takes from this box.
// - `leaving` and `taken` belong to the network thread, and need no lock. So only that thread may call `take` and
//   `shut`.
// - After `close` come the messages that were queued, then the close, then nothing.
#include "vorexcore/net/wire/outbox.h"

#include <algorithm>
#include <iterator>

#include "vorexchannel/wait.h"
#include "vorexerror/log.h"

namespace vorex {

using namespace std::chrono_literals;

Outbox::Put Outbox::put(SharedMessage message) {
    if (packs) message = packed(message);
    const std::size_t size = message->bytes().size();
    std::unique_lock lock(mutex);
    if (closing || gone) return Put::closed;
    if (count >= limits.messages || (count && bytes + size > limits.bytes)) return Put::dropped;
    ++count;
    bytes += size;
    waiting.push_back(std::move(message));
    if (!held && !kept) wake_after(lock);
    return Put::queued;
}

std::optional<std::uint64_t> Outbox::keep_place() {
    {
        std::lock_guard lock(mutex);
        if (closing || gone) return {};
        if (count < limits.messages) {
            ++count;
            ++kept;
            waiting.emplace_back();
            return taken_before + waiting.size() - 1;
        }
    }
    warn_of_loss();
    return {};
}

/// Stands where a place was given up.
static const SharedMessage& nothing() {
    static const SharedMessage nothing = websocket::make_message(websocket::Opcode::pong, "");
    return nothing;
}

void Outbox::fill(std::uint64_t place, SharedMessage message) {
    if (message && packs) message = packed(message);
    const std::size_t size = message ? message->bytes().size() : 0;
    bool is_lost = false;
    {
        std::unique_lock lock(mutex);
        if (gone) return;
        is_lost = bytes && bytes + size > limits.bytes;
        --kept;
        if (message && !is_lost) {
            bytes += size;
        } else {
            message = nothing();
            ++given_up;
        }
        waiting.at(place - taken_before) = std::move(message);
        if (!held) wake_after(lock);
    }
    if (is_lost) warn_of_loss();
}

Outbox::Put Outbox::put_or_warn(SharedMessage message) {
    const Put result = put(std::move(message));
    if (result == Put::dropped) warn_of_loss();
    return result;
}

void Outbox::warn_of_loss() {
    const auto now = std::chrono::steady_clock::now();
    {
        std::lock_guard lock(mutex);
        if (now < quiet_until) return;
        quiet_until = now + 1s;
    }
    warn("[Server] Warning: outbound buffer full, dropping message");
}

void Outbox::wait_for_room(const std::stop_token& stop, std::chrono::milliseconds patience) {
    if (!is_crowded()) {
        if (is_given_up) is_given_up = false;
        return;
    }
    if (is_given_up) return;
    channel_blocking([&] {
        std::unique_lock lock(mutex);
        const auto is_over = [this] { return closing || gone || !is_crowded(); };
        if (!emptied.wait_for(lock, stop, patience, is_over) && !stop.stop_requested()) is_given_up = true;
    });
}

void Outbox::put_join_message(SharedMessage message) {
    if (packs) message = packed(message);
    std::unique_lock lock(mutex);
    if (closing || gone) return;
    joining.push_back(std::move(message));
    wake_after(lock);
}

void Outbox::release() {
    std::unique_lock lock(mutex);
    held = false;
    if (!waiting.empty()) wake_after(lock);
}

void Outbox::close(std::uint16_t code) {
    std::unique_lock lock(mutex);
    if (closing || gone) return;
    closing = true;
    held = false;
    close_code = code;
    emptied.notify_all();
    // Even if a write is under way: whoever doesn't read mustn't keep the connection open for ever.
    awake = true;
    lock.unlock();
    wake();
}

void Outbox::shut() {
    std::vector<SharedMessage> unsent[2];  // freed without the lock
    std::lock_guard lock(mutex);
    gone = true;
    emptied.notify_all();
    joining.swap(unsent[0]);
    waiting.swap(unsent[1]);
    leaving = std::vector<SharedMessage>();
    taken = 0;
}

bool Outbox::is_open() const {
    std::lock_guard lock(mutex);
    return !closing && !gone;
}

void Outbox::wake_after(std::unique_lock<std::mutex>& lock) {
    if (awake) return;
    awake = true;
    lock.unlock();
    wake();
}

void Outbox::take_waiting() {
    const auto end = kept ? std::ranges::find(waiting, nullptr) : waiting.end();
    taken_before += std::uint64_t(end - waiting.begin());
    if (end == waiting.end()) {
        leaving.swap(waiting);
    } else {
        leaving.assign(std::move_iterator(waiting.begin()), std::move_iterator(end));
        waiting.erase(waiting.begin(), end);
    }
    if (!given_up) return;
    const std::size_t left_out = std::erase(leaving, nothing());
    given_up -= left_out;
    count -= left_out;
}

Outbox::Batch Outbox::take() {
    constexpr std::size_t most = 65536;
    Batch batch;
    if (taken == leaving.size()) {
        taken = 0;
        leaving.clear();
        if (leaving.capacity() > 256) leaving = std::vector<SharedMessage>();

        std::lock_guard lock(mutex);
        emptied.notify_all();
        counted = joining.empty();
        if (!counted)
            leaving.swap(joining);
        else if (!held)
            take_waiting();
        if (leaving.empty()) {
            awake = false;
            if (!closing || gone || kept) return batch;
            gone = batch.last = true;
            if (close_code) batch.single = websocket::make_close(close_code);
            return batch;
        }
    }

    const std::size_t first = taken;
    std::size_t size = 0;
    do {
        size += leaving[taken]->bytes().size();
        batch.payload_size += leaving[taken]->payload_size();
        ++taken;
    } while (taken < leaving.size() && size + leaving[taken]->bytes().size() <= most);

    if (taken == first + 1) {
        batch.single = std::move(leaving[first]);
    } else {
        batch.joined.reserve(size);
        for (std::size_t i = first; i < taken; ++i) {
            batch.joined += leaving[i]->bytes();
            leaving[i].reset();
        }
    }
    if (counted) {
        count -= taken - first;
        bytes -= size;
    }
    return batch;
}

}  // namespace vorex
