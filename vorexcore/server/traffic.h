// How much the server has sent and received, and the cap on what it sends within a rolling window.
#pragma once
#include <atomic>
#include <cstdint>
#include <deque>
#include <mutex>
#include <optional>
#include <stop_token>
#include <string>
#include <vector>

#include "vorexcore/server/http/http.h"
#include "vorexcore/server/replaceable.h"
#include "vorexcore/vorexnet_db/store.h"

namespace vorex {

class TrafficCounters {
public:
    void add_sent(std::uint64_t bytes) { sent_total += bytes, sent_since_log += bytes; }
    void add_recv(std::uint64_t bytes) { recv_total += bytes, recv_since_log += bytes; }

    std::atomic<std::uint64_t> sent_total = 0, recv_total = 0;  // of players' connections
    std::atomic<std::uint64_t> cart_sent = 0;                   // of game archives, to whoever downloads them
    std::atomic<std::uint64_t> connections = 0;                 // of players, open now

    /// Takes over what an earlier run has left, before anything else is counted.
    void restore(const std::vector<BandwidthSnapshot>& window, std::int64_t total);
    std::uint64_t running_total() const { return sent_total + cart_sent + restored_total; }
    /// Notes the running total, and forgets what the window no longer needs, or what a clock that was ahead has left.
    BandwidthSnapshot take_snapshot(std::int64_t window_secs, std::int64_t now);
    /// What was sent within the last seconds.
    std::uint64_t window_used_bytes(std::int64_t window_secs, std::int64_t now) const;

    /// The line for the log; rates count from the line before, a minute ago.
    std::string log_line();

private:
    std::atomic<std::uint64_t> sent_since_log = 0, recv_since_log = 0;
    std::uint64_t restored_total = 0;
    mutable std::mutex mutex;
    std::deque<BandwidthSnapshot> snapshots;  // oldest first
};

enum class BandwidthCapSource : std::uint8_t { Unset, Cli, Db };

struct BandwidthCap {
    std::optional<double> cap_gb;  // of 1024³ bytes; there exactly when a source is
    std::uint32_t window_hours = 720;
    BandwidthCapSource source = BandwidthCapSource::Unset;

    std::uint64_t cap_bytes() const;
    std::int64_t window_secs() const { return std::int64_t(window_hours) * 3600; }
    const char* source_name() const;
    std::string log_line() const;
};

/// What the command line or the settings say.
struct BandwidthChoice {
    std::optional<double> cap_gb;
    std::optional<std::uint32_t> hours;
};
BandwidthCap choose_bandwidth_cap(const BandwidthChoice& options, const BandwidthChoice& settings);

struct BandwidthUse {
    bool reached = false;
    std::uint64_t used = 0, cap = 0;  // bytes
    std::uint32_t window_hours = 0;
};
/// Nothing when there is no cap.
std::optional<BandwidthUse> bandwidth_use(const BandwidthCap& cap, const TrafficCounters& traffic, std::int64_t now);

/// Goes on counting where the last run of the server stopped.
void restore_traffic(TrafficCounters& traffic, const BandwidthCap& cap, ServerStore& store);

/// Saves a snapshot at once and then every minute, with a line for the log, and a last one when it is stopped.
void bandwidth_task(TrafficCounters& traffic, const Replaceable<BandwidthCap>& cap, ServerStore& store,
                    std::stop_token stop);

/// Whether a client's bytes count: not for clients on this machine. A proxy on this machine speaks for its clients with
/// the last address of X-Forwarded-For; from anybody else that header means nothing.
bool is_metered(const Request& request);

std::string format_byte_size(std::uint64_t bytes);
std::string format_byte_rate(double bytes_a_second);

}  // namespace vorex
