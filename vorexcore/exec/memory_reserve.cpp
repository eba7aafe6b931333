#include "vorexcore/exec/memory_reserve.h"

#include <sys/mman.h>

#include <atomic>
#include <new>

#include "vorexcore/exec/context.h"

namespace vorex {
namespace {

constexpr std::size_t reserve_size = 64 << 20;  // never touched, so it counts only against limits
std::atomic<void*> reserve = nullptr;

[[noreturn]] void give_up_reserve() {
    if (void* kept = reserve.exchange(nullptr)) ::munmap(kept, reserve_size);
    throw std::bad_alloc();
}

}  // namespace

void keep_memory_reserve() {
    if (reserve) return;
    void* made =
        ::mmap(nullptr, reserve_size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
    if (made == MAP_FAILED) return;
    if (void* none = nullptr; !reserve.compare_exchange_strong(none, made)) ::munmap(made, reserve_size);
    std::set_new_handler(give_up_reserve);
}

void report_exception(ExecContext& context, const std::exception& fault) noexcept {
    try {
        if (dynamic_cast<const std::bad_alloc*>(&fault))
            context.report("", "There is no memory left", "Look for a list or a text that grows without end.");
        else
            context.report("", fault.what());
    } catch (const std::exception&) { context.program.kill(); }
}

}  // namespace vorex
