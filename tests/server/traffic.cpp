/*
 * Checks the accounting of sent bytes against a bandwidth cap: how use within a sliding window is
 * worked out from snapshots of a running total, how that total survives a restart through the
 * store, when the cap is reached and where it comes from. The remaining tests cover the log texts
 * and which requests are metered at all. Times are passed in as plain seconds where possible, so
 * that few tests depend on the clock.
 */
#include "vorexcore/server/traffic.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <thread>

#include "tests/support/scratch.h"
#include "vorexerror/unix_time.h"

namespace vorex {
namespace {

// Use is the present total less the total at the oldest snapshot within the window. At 13'600 the
// snapshot of 10'000 is exactly 3600 seconds old and still counts, giving 151 - 0; a second later
// the one of 13'000 takes over, giving 151 - 150. Received bytes are left out.
TEST(Traffic, countsWhatWasSentWithinTheWindow) {
    TrafficCounters traffic;
    EXPECT_EQ(traffic.window_used_bytes(3600, 10'000), 0u);
    traffic.take_snapshot(3600, 10'000);
    traffic.add_sent(100);
    traffic.cart_sent += 50;
    traffic.add_recv(7);
    EXPECT_EQ(traffic.window_used_bytes(3600, 10'060), 150u);
    traffic.take_snapshot(3600, 13'000);
    traffic.add_sent(1);
    EXPECT_EQ(traffic.window_used_bytes(3600, 13'600), 151u);
    EXPECT_EQ(traffic.window_used_bytes(3600, 13'601), 1u) << "the first snapshot has left the window";
    EXPECT_EQ(traffic.window_used_bytes(3600, 99'000), 151u) << "the oldest counts when all are too old";
    traffic.take_snapshot(3600, 12'000);
    // The window begins at 12'000, where the snapshot just taken holds 151, the whole total.
    EXPECT_EQ(traffic.window_used_bytes(3600, 15'600), 0u) << "the clock has gone back";
}

TEST(Traffic, goesOnWhereTheLastRunStopped) {
    const ScratchFolder folder;
    const auto file = folder / "traffic.db";
    const auto store = open_store({.address = file});
    ASSERT_TRUE(store) << store.error();
    const BandwidthCap cap{.cap_gb = 1, .window_hours = 1, .source = BandwidthCapSource::Db};
    Replaceable<BandwidthCap> cell;
    cell.set(cap);
    ASSERT_TRUE((*store)->upsert_bandwidth_snapshot({unix_time() - 4000, 100}));
    ASSERT_TRUE((*store)->upsert_bandwidth_snapshot({unix_time() - 1800, 500}));
    ASSERT_TRUE((*store)->upsert_bandwidth_snapshot({unix_time() - 60, 900}));
    ASSERT_TRUE((*store)->upsert_bandwidth_snapshot({unix_time() + 9000, 600}));  // the clock was ahead

    TrafficCounters traffic;
    restore_traffic(traffic, cap, **store);
    traffic.add_sent(30);
    // The total resumes at 900, not at the 600 dated in the future, and the window's base is the
    // 500 of half an hour ago: 900 + 30 - 500.
    EXPECT_EQ(traffic.window_used_bytes(3600, unix_time()), 430u);

    // The three rows to wait for are 500, 900 and the new 930; the one that is too old and the one
    // from the future are gone.
    std::jthread task([&](const std::stop_token& stop) { bandwidth_task(traffic, cell, **store, stop); });
    while ((*store)->load_bandwidth_snapshots(0)->size() != 3) std::this_thread::yield();  // those within the window
    EXPECT_EQ((*store)->latest_bandwidth_total()->value(), 930);
    traffic.add_sent(1);
    // The task writes once more when stopped, so it must be joined before the store is read, or
    // the last byte could be missing.
    task.request_stop(), task.join();
    EXPECT_EQ((*store)->latest_bandwidth_total()->value(), 931);
}

// Without a cap there is no result at all. One GB is 2^30 bytes, and no snapshot is taken here, so
// everything sent counts. A cap too large for 64 bits becomes the largest value.
TEST(Traffic, reachesTheCapWithItsLastByte) {
    TrafficCounters traffic;
    EXPECT_FALSE(bandwidth_use({}, traffic, 0));
    const BandwidthCap one{.cap_gb = 1};
    traffic.add_sent((1 << 30) - 1);
    EXPECT_FALSE(bandwidth_use(one, traffic, 0)->reached);
    traffic.add_sent(1);
    EXPECT_TRUE(bandwidth_use(one, traffic, 0)->reached);
    EXPECT_EQ((BandwidthCap{.cap_gb = 1e300}).cap_bytes(), 18'446'744'073'709'551'615u);
}

// Size and window come from the same source: 0.5 GB from the options gets the default 720 hours,
// not the settings' 24. An options window without a size gives way once the settings have a size,
// but is kept while neither has one.
TEST(Traffic, takesTheCapFromOptionsBeforeSettings) {
    const struct {
        BandwidthChoice options, settings;
        std::string line;
    } cases[] = {
        {{0.5, {}}, {9, 24}, "Bandwidth cap: 0.5 GB / 720 h (CLI/env — UI cannot override)"},
        {{{}, 48}, {50, 24}, "Bandwidth cap: 50 GB / 24 h (DB — editable from settings UI)"},
        {{{}, 48}, {{}, 24}, "Bandwidth cap: unset (no enforcement)"},
    };
    for (const auto& it : cases) EXPECT_EQ(choose_bandwidth_cap(it.options, it.settings).log_line(), it.line);
    EXPECT_EQ(choose_bandwidth_cap({{}, 48}, {{}, 24}).window_hours, 48u);
    EXPECT_EQ(choose_bandwidth_cap({}, {{}, 24}).window_hours, 24u);
}

TEST(Traffic, showsSizesAndRates) {
    const std::pair<std::uint64_t, const char*> sizes[] = {
        {1023, "1023 B"}, {1024, "1.00 KB"}, {1 << 20, "1.00 MB"}, {1 << 30, "1.00 GB"}, {1ull << 40, "1024.00 GB"}};
    for (const auto& [bytes, text] : sizes) EXPECT_EQ(format_byte_size(bytes), text);
    EXPECT_EQ(format_byte_rate(1023 / 60.0), "17.1 B/s");
    EXPECT_EQ(format_byte_rate(1024), "1.00 KB/s");

    // Rates are taken over 60 seconds, so 61'440 bytes make 1024 a second. Each call of log_line()
    // starts the next interval, which is why the second shows no rate but the same total.
    TrafficCounters traffic;
    traffic.add_sent(61'440);
    ++traffic.connections;
    EXPECT_EQ(traffic.log_line(), "[Bandwidth] ↑ 1.00 KB/s ↓ 0.0 B/s | Total: ↑ 60.00 KB ↓ 0 B | Connections: 1");
    EXPECT_EQ(traffic.log_line(), "[Bandwidth] ↑ 0.0 B/s ↓ 0.0 B/s | Total: ↑ 60.00 KB ↓ 0 B | Connections: 1");
}

// Loopback peers go unmetered unless they forward for somebody else, and then the last address in
// the list decides. The header is ignored from any other peer. An entry that isn't a bare address,
// such as one with a port, leaves the request unmetered.
TEST(Traffic, believesForwardedAddressesOnlyFromThisMachine) {
    const struct {
        const char *peer, *forwarded;
        bool counts;
    } cases[] = {
        {"127.5.5.5", nullptr, false},
        {"::1", nullptr, false},
        {"::ffff:127.0.0.1", nullptr, true},
        {"192.0.2.1", "127.0.0.1", true},
        {"127.0.0.1", "127.0.0.1, 192.0.2.1 ", true},
        {"127.0.0.1", "192.0.2.1, 127.0.0.1", false},
        {"127.0.0.1", "2001:db8::1", true},
        {"127.0.0.1", "192.0.2.1:80", false},
        {"127.0.0.1", "unknown", false},
    };
    for (const auto& it : cases) {
        Request request{.peer = {it.peer}};
        if (it.forwarded) request.headers = {{"X-Forwarded-For", it.forwarded}};
        EXPECT_EQ(is_metered(request), it.counts) << it.peer << " for " << (it.forwarded ? it.forwarded : "itself");
    }
}

}  // namespace
}  // namespace vorex
