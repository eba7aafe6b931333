#include "vorexcore/server/traffic.h"

#include <arpa/inet.h>
#include <fmt/core.h>

#include <algorithm>
#include <chrono>
#include <cmath>
#include <condition_variable>
#include <limits>

#include "vorexcore/value/value.h"
#include "vorexerror/ascii.h"
#include "vorexerror/log.h"
#include "vorexerror/unix_time.h"

namespace vorex {
namespace {

constexpr double KB = 1024, MB = KB * 1024, GB = MB * 1024;
constexpr int log_period_secs = 60;

/// The largest unit that the number reaches, with two decimals.
std::string in_units(double number, std::string_view suffix) {
    if (number < MB) return fmt::format("{:.2f} KB{}", number / KB, suffix);
    if (number < GB) return fmt::format("{:.2f} MB{}", number / MB, suffix);
    return fmt::format("{:.2f} GB{}", number / GB, suffix);
}

bool is_address(const std::string& text) {
    unsigned char address[16];
    return ::inet_pton(AF_INET, text.c_str(), address) == 1 || ::inet_pton(AF_INET6, text.c_str(), address) == 1;
}

}  // namespace

void TrafficCounters::restore(const std::vector<BandwidthSnapshot>& window, std::int64_t total) {
    std::lock_guard lock(mutex);
    snapshots.assign(window.begin(), window.end());
    restored_total = std::uint64_t(total);
}

BandwidthSnapshot TrafficCounters::take_snapshot(std::int64_t window_secs, std::int64_t now) {
    const BandwidthSnapshot snapshot{now, std::int64_t(running_total())};
    std::lock_guard lock(mutex);
    while (!snapshots.empty() && snapshots.back().ts_secs > now) snapshots.pop_back();
    snapshots.push_back(snapshot);
    // One from before the window stays: it says where the window begins.
    while (snapshots.size() > 2 && snapshots[1].ts_secs < now - window_secs) snapshots.pop_front();
    return snapshot;
}

std::uint64_t TrafficCounters::window_used_bytes(std::int64_t window_secs, std::int64_t now) const {
    std::lock_guard lock(mutex);
    const auto total = running_total();
    if (snapshots.empty()) return total;
    auto first = std::ranges::lower_bound(snapshots, now - window_secs, {}, &BandwidthSnapshot::ts_secs);
    if (first == snapshots.end()) first = snapshots.begin();
    const auto before = std::uint64_t(first->total);
    return total > before ? total - before : 0;
}

std::string TrafficCounters::log_line() {
    const double sent = double(sent_since_log.exchange(0)), received = double(recv_since_log.exchange(0));
    return fmt::format("[Bandwidth] ↑ {} ↓ {} | Total: ↑ {} ↓ {} | Connections: {}",
                       format_byte_rate(sent / log_period_secs), format_byte_rate(received / log_period_secs),
                       format_byte_size(sent_total), format_byte_size(recv_total), connections.load());
}

std::uint64_t BandwidthCap::cap_bytes() const {
    const double bytes = cap_gb.value_or(0) * GB;
    if (!(bytes > 0)) return 0;
    return bytes >= 0x1p64 ? std::numeric_limits<std::uint64_t>::max() : std::uint64_t(bytes);
}

const char* BandwidthCap::source_name() const {
    return source == BandwidthCapSource::Cli ? "cli" : source == BandwidthCapSource::Db ? "db" : "unset";
}

std::string BandwidthCap::log_line() const {
    if (!cap_gb) return "Bandwidth cap: unset (no enforcement)";
    return fmt::format(
        "Bandwidth cap: {} GB / {} h ({})", display(*cap_gb), window_hours,
        source == BandwidthCapSource::Cli ? "CLI/env — UI cannot override" : "DB — editable from settings UI");
}

BandwidthCap choose_bandwidth_cap(const BandwidthChoice& options, const BandwidthChoice& settings) {
    constexpr std::uint32_t usual = BandwidthCap().window_hours;
    if (options.cap_gb) return {options.cap_gb, options.hours.value_or(usual), BandwidthCapSource::Cli};
    if (settings.cap_gb) return {settings.cap_gb, settings.hours.value_or(usual), BandwidthCapSource::Db};
    return {.window_hours = options.hours ? *options.hours : settings.hours.value_or(usual)};
}

std::optional<BandwidthUse> bandwidth_use(const BandwidthCap& cap, const TrafficCounters& traffic, std::int64_t now) {
    if (!cap.cap_gb) return {};
    BandwidthUse use{.used = traffic.window_used_bytes(cap.window_secs(), now),
                     .cap = cap.cap_bytes(),
                     .window_hours = cap.window_hours};
    use.reached = use.used >= use.cap;
    return use;
}

void restore_traffic(TrafficCounters& traffic, const BandwidthCap& cap, ServerStore& store) {
    // Traffic that can't be read is no reason to keep players out.
    const auto now = unix_time();
    std::vector<BandwidthSnapshot> window;
    if (auto loaded = store.load_bandwidth_snapshots(now - cap.window_secs())) window = *std::move(loaded);
    std::erase_if(window, [&](auto& one) { return one.ts_secs > now; });  // the clock was ahead
    const auto latest = store.latest_bandwidth_total();
    const auto total = !window.empty() ? window.back().total : latest ? latest->value_or(0) : 0;
    traffic.restore(window, total);
    if (total) say("Bandwidth cap: hydrated from DB (last persisted total = {} bytes)", total);
}

void bandwidth_task(TrafficCounters& traffic, const Replaceable<BandwidthCap>& cap, ServerStore& store,
                    std::stop_token stop) {
    std::mutex mutex;
    std::condition_variable_any never;
    std::unique_lock lock(mutex);
    for (auto next = std::chrono::steady_clock::now();;) {
        const bool last = stop.stop_requested();  // asked before the snapshot, so that it holds all until the stop
        if (last && store.is_away()) return;      // a minute's figures aren't worth the wait
        const auto window = cap.get().window_secs(), now = unix_time();
        if (const auto saved = store.upsert_bandwidth_snapshot(traffic.take_snapshot(window, now)); !saved)
            warn("[bandwidth] persist snapshot failed: {}", saved.error());
        if (last) return;
        (void)store.prune_bandwidth_snapshots(now - window, now);
        next += std::chrono::seconds(log_period_secs);
        never.wait_until(lock, stop, next, [] { return false; });
        if (!stop.stop_requested()) say("{}", traffic.log_line());
    }
}

bool is_metered(const Request& request) {
    if (!is_loopback(request.peer.address)) return true;
    // The proxy adds its client at the end: what stands before may be the client's own invention.
    std::string_view last;
    for (const auto& [name, value] : request.headers)
        if (same_letters(name, "x-forwarded-for")) last = value;
    if (!is_visible(last)) return false;
    const std::string address(trimmed(last.substr(last.rfind(',') + 1)));
    return is_address(address) && !is_loopback(address);
}

std::string format_byte_size(std::uint64_t bytes) {
    return bytes < 1024 ? fmt::format("{} B", bytes) : in_units(double(bytes), "");
}

std::string format_byte_rate(double rate) { return rate < KB ? fmt::format("{:.1f} B/s", rate) : in_units(rate, "/s"); }

}  // namespace vorex
