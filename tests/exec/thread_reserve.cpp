#include "vorexcore/exec/thread_reserve.h"

#include <gtest/gtest.h>
#include <sys/resource.h>
#include <unistd.h>

#include <atomic>
#include <system_error>
#include <vector>

namespace vorex {
namespace {

TEST(ThreadReserveDeathTest, IsThereWhenTheSystemGrantsNoMoreThreads) {
    const auto play = [] {
        if (!keep_thread_reserve()) _exit(1);
        const rlimit none{0, 0};
        if (::setrlimit(RLIMIT_NPROC, &none) || (::getuid() == 0 && ::setuid(65534))) _exit(2);  // root has no limit
        std::atomic<int> runs = 0;
        std::vector<std::thread> threads;
        try {
            for (;;) threads.push_back(start_thread([&] { ++runs; }));
        } catch (const std::system_error&) {}
        for (std::thread& thread : threads) thread.join();
        _exit(runs > 0 && runs == int(threads.size()) && !keep_thread_reserve() ? 0 : 3);
    };
    EXPECT_EXIT(play(), testing::ExitedWithCode(0), "");
}

}  // namespace
}  // namespace vorex
