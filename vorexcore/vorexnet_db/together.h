// Several statements of the store as one.
#pragma once
#include "vorexcore/vorexnet_db/store.h"

namespace vorex {

template <class Work>
Result<> ServerStore::together(Work work) {
    const std::lock_guard hold(lock);
    TRY(ask("{begin}"));
    Result<> done = work();
    if (done) {
        const auto ended = ask("COMMIT");
        if (ended) return done;
        done = Failure{ended.error()};
    }
    (void)ask("ROLLBACK");
    return done;
}

}  // namespace vorex
