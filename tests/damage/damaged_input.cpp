// Whatever reads what others made takes damaged input without a crash, a hang or a sanitizer's report.
#include <gtest/gtest.h>

#include <ostream>

#include "tests/damage/readers.h"
#include "tests/support/damage.h"
#include "tests/support/scratch.h"

namespace vorex {

void PrintTo(const Reader& reader, std::ostream* out) { *out << reader.name; }

namespace {

class DamagedInput : public testing::TestWithParam<Reader> {};

TEST_P(DamagedInput, IsReadOrRefused) {
    const Reader& reader = GetParam();
    const ScratchFolder scratch;
    const Inputs good = reader.good();
    ASSERT_TRUE(reader.read(good.front(), scratch)) << "damage to what is refused anyway shows nothing";

    Damage damage;
    int refused = 0;
    for (int left = damaged_inputs(reader.tries); left; --left) {
        const std::string& seed = damage.pick(good);
        refused += !reader.read(damage.of(seed, damage.pick(good), reader.bytes), scratch);
    }
    EXPECT_GT(refused, 0);
}

INSTANTIATE_TEST_SUITE_P(Readers, DamagedInput, testing::ValuesIn(readers.begin(), readers.end()));

}  // namespace
}  // namespace vorex
