// What one player will receive, in one order.
#pragma once
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <functional>
#include <mutex>
#include <optional>
#include <stop_token>
#include <utility>
#include <vector>

#include "vorexcore/net/wire/websocket.h"

namespace vorex {

using websocket::SharedMessage;

/// What a box takes. One message always fits an empty one.
struct OutboxLimits {
    std::size_t messages = 10'000, bytes = 64 << 20;
};

/// Any thread puts messages in and never waits; the network thread takes them out. A box that is full loses
/// the new message, so a player who reads slowly holds up nobody.
class Outbox {
public:
    /// `wake` is called, on whatever thread, when there is something to take after `take` had found nothing, and when
    /// the box is closed. Whoever puts a message in compresses it first, if the client takes that.
    explicit Outbox(std::function<void()> wake, bool packs = false, OutboxLimits limits = {})
        : packs(packs), limits(limits), wake(std::move(wake)) {}

    enum class Put { queued, dropped, closed };
    Put put(SharedMessage message);
    /// The same, and says on standard error that a message was lost, at most once a second.
    Put put_or_warn(SharedMessage message);

    /// For the player's own program, which must lose nothing: it waits while the box is more than half full. The other
    /// half is left to what others send. A close or the stop ends the wait.
    ///
    /// The host may be waiting for that program in turn, so a player who doesn't read holds it up only once for so
    /// long, and from then on loses messages until there is room again.
    void wait_for_room(const std::stop_token& stop, std::chrono::milliseconds patience = std::chrono::seconds(5));

    /// For a message whose place in the order is settled before it is made, since making it takes long: what is put in
    /// meanwhile waits behind it. None when the box is full or closed.
    std::optional<std::uint64_t> keep_place();
    /// Without a message the others go on.
    void fill(std::uint64_t place, SharedMessage message);
    /// How many messages and places it has taken so far.
    std::uint64_t taken_in() const {
        std::lock_guard lock(mutex);
        return taken_before + waiting.size();
    }
    /// Whether its messages are compressed. `packed` does that once for all, best before any lock is taken.
    const bool packs;

    /// A new box is held: what is put into it waits until `release`. Only join messages go out meanwhile, so a
    /// snapshot of the room always comes before what has changed since.
    void put_join_message(SharedMessage message);
    void release();

    /// The player still gets what is queued, then the close. Later messages are refused.
    void close(std::uint16_t code);
    /// The connection is gone, and with it everything queued.
    void shut();
    bool is_open() const;

    /// Numbers the frames of the player's own program: 1, 2, ... and 0 after 4,294,967,295.
    std::uint32_t next_frame_value() { return frame_value++; }

    /// What goes out in the next write: one message as it is, or several joined to at most 64 KiB. Like `shut`
    /// only for the network thread.
    struct Batch {
        SharedMessage single;
        std::string joined;
        std::size_t payload_size = 0;
        bool last = false;  // nothing follows: the connection can be ended

        std::string_view bytes() const { return single ? single->bytes() : std::string_view(joined); }
    };
    Batch take();

private:
    bool is_crowded() const { return count >= limits.messages / 2 || bytes >= limits.bytes / 2; }
    void wake_after(std::unique_lock<std::mutex>& lock);
    void warn_of_loss();
    void take_waiting();

    const OutboxLimits limits;
    mutable std::mutex mutex;
    std::condition_variable_any emptied;
    std::function<void()> wake;
    std::vector<SharedMessage> joining, waiting;  // null: a place that is kept
    std::uint64_t taken_before = 0;               // how many were in front of those that wait
    std::size_t kept = 0, given_up = 0;
    bool held = true, awake = false, closing = false, gone = false;
    std::atomic<bool> is_given_up = false;  // nobody waits for room any more
    std::uint16_t close_code = 0;
    std::chrono::steady_clock::time_point quiet_until{};

    // Of the network thread, which empties a whole list at its leisure, without the lock.
    std::vector<SharedMessage> leaving;
    std::size_t taken = 0;
    bool counted = false;  // join messages aren't: a large snapshot must not push out what follows it

    std::atomic<std::size_t> count = 0, bytes = 0;  // of what `put` has queued
    std::atomic<std::uint32_t> frame_value = 1;
};

/// One message for many boxes, with its place kept in each.
class LateMessage {
public:
    LateMessage() = default;
    LateMessage(LateMessage&&) = default;
    ~LateMessage() { put(nullptr); }

    void keep_place_in(const std::shared_ptr<Outbox>& box) {
        if (const auto place = box->keep_place()) places.emplace_back(box, *place);
    }
    bool is_awaited() const { return !places.empty(); }
    void put(const SharedMessage& message) {
        for (const auto& [box, place] : std::exchange(places, {})) box->fill(place, message);
    }

private:
    std::vector<std::pair<std::shared_ptr<Outbox>, std::uint64_t>> places;
};

}  // namespace vorex
