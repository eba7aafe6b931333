// For tests that must hold on SQLite and on Postgres:
//
//     using Purchases = OnBothDatabases;
//     ON_BOTH_DATABASES(Purchases);
//     TEST_P(Purchases, AreKept) { const auto store = open(); … }
#pragma once
#include <gtest/gtest.h>

#include <memory>
#include <stdexcept>
#include <string>

#include "tests/support/postgres.h"
#include "tests/support/scratch.h"
#include "vorexcore/vorexnet_db/store.h"

namespace vorex {

/// One for all tests of a process, since it takes seconds to start.
inline TestPostgres& shared_postgres() {
    static TestPostgres postgres;
    return postgres;
}

inline std::unique_ptr<ServerStore> opened(const StoreConfig& config) {
    auto store = open_store(config);
    if (!store) throw std::runtime_error(store.error());
    return std::move(*store);
}

/// Each test begins with an empty database.
class OnBothDatabases : public testing::TestWithParam<StoreConfig::Backend> {
protected:
    OnBothDatabases() {
        if (on_postgres()) shared_postgres().clear();
    }

    bool on_postgres() const { return GetParam() == StoreConfig::Backend::postgres; }
    StoreConfig config(const std::string& prefix = "") const {
        return {GetParam(), on_postgres() ? shared_postgres().address() : (folder / "vorexnet.db").string(), prefix};
    }
    std::unique_ptr<ServerStore> open(const std::string& prefix = "") const { return opened(config(prefix)); }
    /// A connection beside the store's.
    std::unique_ptr<StoreDriver> connect() const {
        return *(on_postgres() ? open_postgres(config().address, "") : open_sqlite(config().address));
    }

    const ScratchFolder folder;
};

#define ON_BOTH_DATABASES(Suite)                                                                                     \
    INSTANTIATE_TEST_SUITE_P(, Suite, testing::Values(StoreConfig::Backend::sqlite, StoreConfig::Backend::postgres), \
                             [](const auto& test) { return test.index == 0 ? "sqlite" : "postgres"; })

}  // namespace vorex
