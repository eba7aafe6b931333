#include "vorexcore/vorexnet_db/disk_reserve.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>

#include "vorexerror/log.h"

namespace vorex {

void DiskReserve::fill() {
    const std::lock_guard hold(lock);
    if (held == usual_size || has_lent) return;
    const int descriptor = ::open(file.c_str(), O_CREAT | O_WRONLY | O_CLOEXEC, S_IRUSR | S_IWUSR);
    if (descriptor < 0) return;
    constexpr std::int64_t step = usual_size / 32;
    while (held < usual_size && ::posix_fallocate(descriptor, held, std::min(step, usual_size - held)) == 0)
        held = std::min(held + step, usual_size);
    ::close(descriptor);
    const bool was_whole = std::exchange(is_whole, held == usual_size);
    if (was_whole && !is_whole && warnings.allows())
        warn("[VorexNet] Warning: the disk is full. {} KiB of it are left for {}", held >> 10, user);
}

void DiskReserve::lend(std::int64_t bytes) {
    const std::lock_guard hold(lock);
    has_lent = true;
    struct stat found {};
    if (::stat(file.c_str(), &found) != 0) return;
    const std::int64_t rest = std::max<std::int64_t>(found.st_size - bytes, 0);
    if (::truncate(file.c_str(), rest) == 0) held = rest;
}

void DiskReserve::take_back() {
    {
        const std::lock_guard hold(lock);
        has_lent = false;
    }
    fill();
}

}  // namespace vorex
