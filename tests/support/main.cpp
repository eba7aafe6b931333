// The main function of all tests. With CI set, a test that skips itself fails: nobody would read that it didn't run.
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/mman.h>
#include <unistd.h>

#include <csignal>
#include <cstdlib>

#include "tests/support/sanitizers.h"

namespace {

class NoSkipping : public testing::EmptyTestEventListener {
    void OnTestEnd(const testing::TestInfo& test) override {
        if (test.result()->Skipped()) ADD_FAILURE() << "No test may be skipped when CI is set.";
    }
};

/// Of several tests, only those that fail show what they wrote to standard error: the others log thousands of lines.
class FailuresLog : public testing::EmptyTestEventListener {
public:
    FailuresLog() {
        for (const int end : {SIGABRT, SIGSEGV})
            std::signal(end, [](int signal) {
                show();
                std::signal(signal, SIG_DFL);
                std::raise(signal);
            });
    }

private:
    void OnTestStart(const testing::TestInfo&) override {
        if (testing::UnitTest::GetInstance()->test_to_run_count() == 1) return;
        if (::ftruncate(log, 0) == 0 && ::lseek(log, 0, SEEK_SET) == 0) ::dup2(log, STDERR_FILENO);
    }
    void OnTestEnd(const testing::TestInfo& test) override {
        test.result()->Failed() ? show() : void(::dup2(terminal, STDERR_FILENO));
    }

    static void show() {
        ::dup2(terminal, STDERR_FILENO);
        char part[4096];
        ::lseek(log, 0, SEEK_SET);
        for (ssize_t size; (size = ::read(log, part, sizeof part)) > 0;)
            if (::write(terminal, part, size) < 0) return;
    }

    static inline const int terminal = ::dup(STDERR_FILENO), log = ::memfd_create("log", MFD_CLOEXEC);
};

}  // namespace

int main(int count, char** arguments) {
    testing::InitGoogleMock(&count, arguments);
    auto& listeners = testing::UnitTest::GetInstance()->listeners();
#ifndef VOREX_SANITIZED  // which writes its findings there, and ends the program in ways of its own
    listeners.Append(new FailuresLog);
#endif
    if (std::getenv("CI")) listeners.Append(new NoSkipping);
    return RUN_ALL_TESTS();
}
