/*
 * Checks that an inserted name, even one inserted twice, is found until record_manifest replaces
 * the whole list, which an empty manifest does as well.
 */
#include "vorexcache/cache.h"

#include <gtest/gtest.h>

namespace vorex {

TEST(AssetCache, HoldsWhatWasInsertedUntilAWindowReportsItsOwnList) {
    AssetCache cache;
    cache.insert("old");
    cache.insert("old");
    EXPECT_TRUE(cache.lookup("old"));
    const std::string reported[] = {"first", "second"};
    cache.record_manifest(reported);
    EXPECT_FALSE(cache.lookup("old"));
    EXPECT_TRUE(cache.lookup("second"));
    cache.record_manifest({});
    EXPECT_FALSE(cache.lookup("first"));
}

}  // namespace vorex
