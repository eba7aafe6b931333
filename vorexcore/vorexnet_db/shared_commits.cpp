#include "vorexcore/vorexnet_db/shared_commits.h"

#include <exception>
#include <utility>

#include "vorexcore/vorexnet_db/store.h"

namespace vorex {

static Result<> attempt(ServerStore& store, const SharedCommits::Work& work) try {
    return store.together(work);
} catch (const std::bad_alloc&) {
    return Failure{"out of memory"};  // short enough to need none
} catch (const std::exception& fault) { return Failure{fault.what()}; }

void SharedCommits::write(ServerStore& store, const std::vector<Waiting*>& all) noexcept {
    const auto write_each = [&] {
        for (Waiting* one : all) one->outcome = attempt(store, one->work);
        return Result<>();
    };
    // A full disk ends the whole transaction, whoever filled it: then each tries in one of its own.
    if (all.size() == 1 || !attempt(store, write_each)) (void)write_each();
}

Result<> SharedCommits::commit(ServerStore& store, const Work& work) {
    Waiting mine{work};
    std::unique_lock hold(lock);
    waiting.push_back(&mine);
    written.wait(hold, [&] { return mine.is_done || !is_writing; });
    if (!mine.is_done) {
        is_writing = true;
        const std::vector<Waiting*> all = std::exchange(waiting, {});
        hold.unlock();
        write(store, all);
        hold.lock();
        for (Waiting* one : all) one->is_done = true;
        is_writing = false;
        written.notify_all();
    }
    return std::move(mine.outcome);
}

}  // namespace vorex
