#include "vorexcore/exec/thread_reserve.h"

#include <pthread.h>

#include <future>
#include <list>
#include <mutex>
#include <system_error>
#include <utility>

namespace vorex {
namespace {

class Spare {
public:
    Spare()
        : thread([given = order.get_future()]() mutable {
              if (const auto work = given.get()) work();
          }) {}
    ~Spare() {
        if (!thread.joinable()) return;
        order.set_value({});
        thread.join();
    }

    std::thread start(std::function<void()> work) {
        order.set_value(std::move(work));
        return std::move(thread);
    }

private:
    std::promise<std::function<void()>> order;
    std::thread thread;
};

std::mutex lock;
std::list<Spare> spares;

}  // namespace

bool keep_thread_reserve() try {
    constexpr std::size_t enough = reserve_of_host + 8;  // for two programs that begin, or the handlers of several
    const std::lock_guard hold(lock);
    while (spares.size() < enough) spares.emplace_back();
    return true;
} catch (const std::system_error&) { return false; }

std::thread start_thread(std::function<void()> work, std::size_t left) {
    try {
        return std::thread(work);
    } catch (const std::system_error&) {
        const std::lock_guard hold(lock);
        if (spares.size() <= left) throw;
        std::thread woken = spares.front().start(std::move(work));
        spares.pop_front();
        return woken;
    }
}

void ensure_thread_stacks() {
    constexpr std::size_t needed = 8 << 20;
    pthread_attr_t attributes;
    std::size_t size = 0;
    if (pthread_getattr_default_np(&attributes)) return;
    if (!pthread_attr_getstacksize(&attributes, &size) && size < needed &&
        !pthread_attr_setstacksize(&attributes, needed))
        pthread_setattr_default_np(&attributes);
    pthread_attr_destroy(&attributes);
}

}  // namespace vorex
