// Getting a transaction onto the disk takes as long for a hundred saves as for one.
#pragma once
#include <condition_variable>
#include <functional>
#include <mutex>
#include <vector>

#include "vorexerror/result.h"

namespace vorex {

class ServerStore;

/// What comes while a transaction is being written shares the next one. Nothing waits for company.
class SharedCommits {
public:
    using Work = std::function<Result<>()>;

    /// Returns when the work is on the disk, or has failed alone. It may run on another thread, and a second time after
    /// it was undone. Not for inside `ServerStore::together`.
    Result<> commit(ServerStore& store, const Work& work);

private:
    struct Waiting {
        const Work& work;
        Result<> outcome = {};
        bool is_done = false;
    };
    static void write(ServerStore& store, const std::vector<Waiting*>& all) noexcept;

    std::mutex lock;
    std::condition_variable written;
    std::vector<Waiting*> waiting;
    bool is_writing = false;
};

}  // namespace vorex
