// Room on a disk that nobody else can take.
#pragma once
#include <cstdint>
#include <mutex>
#include <string>

#include "vorexerror/log_limit.h"

namespace vorex {

/// A file beside another one that does nothing but take up a little of the disk. Once the disk is full, it lends that
/// to what can't wait. Any thread may call it.
class DiskReserve {
public:
    explicit DiskReserve(const std::string& user) : user(user), file(user + "-reserve") {}

    /// Takes what is missing, as far as the disk has it, and warns when that is less than it was. Not during a loan.
    void fill();
    void lend(std::int64_t bytes);
    /// As much as is left of it.
    void take_back();
    std::int64_t size() const {
        const std::lock_guard hold(lock);
        return held;
    }

    static constexpr std::int64_t usual_size = 8 << 20;

private:
    const std::string user, file;
    mutable std::mutex lock;
    std::int64_t held = 0;
    bool is_whole = true, has_lent = false;
    LogLimit warnings;
};

}  // namespace vorex
