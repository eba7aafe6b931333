// The main function of all tests. With CI set, a test that skips itself fails: nobody would read that it didn't run.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstdlib>

namespace {

class NoSkipping : public testing::EmptyTestEventListener {
    void OnTestEnd(const testing::TestInfo& test) override {
        if (test.result()->Skipped()) ADD_FAILURE() << "No test may be skipped when CI is set.";
    }
};

}  // namespace

int main(int count, char** arguments) {
    testing::InitGoogleMock(&count, arguments);
    if (std::getenv("CI")) testing::UnitTest::GetInstance()->listeners().Append(new NoSkipping);
    return RUN_ALL_TESTS();
}
