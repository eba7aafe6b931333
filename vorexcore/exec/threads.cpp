#include "vorexcore/exec/threads.h"

#include <algorithm>

#include "vorexchannel/wait.h"

namespace vorex {

void ThreadTable::run(Entry& entry, const Body& body) {
    {
        ExecContext::Running running(*entry.context);
        if (!entry.context->stopped()) body(*entry.context);
    }
    entry.done = true;
}

std::vector<std::shared_ptr<ThreadTable::Entry>> ThreadTable::take_ended() {
    std::vector<std::shared_ptr<Entry>> ended;
    std::lock_guard hold(lock);
    const auto running =
        std::stable_partition(entries.begin(), entries.end(), [](auto& entry) { return !entry->done; });
    ended.assign(running, entries.end());
    entries.erase(running, entries.end());
    return ended;
}

void ThreadTable::start(std::string name, std::shared_ptr<ExecContext> context, Body body) {
    for (auto& ended : take_ended()) ended->thread.join();
    auto entry = std::make_shared<Entry>();
    entry->name = std::move(name);
    entry->context = std::move(context);
    std::lock_guard hold(lock);  // whoever joins waits until the thread is there
    entries.push_back(entry);
    entry->thread = std::thread([entry = entry.get(), body = std::move(body)] { run(*entry, body); });
}

bool ThreadTable::stop(std::string_view name) {
    std::lock_guard hold(lock);
    bool any = false;
    for (auto& entry : entries)
        if (entry->name == name) {
            entry->context->stop();
            any = true;
        }
    return any;
}

void ThreadTable::stop_all() {
    std::lock_guard hold(lock);
    for (auto& entry : entries) entry->context->stop();
}

bool ThreadTable::is_running(std::string_view name) const {
    std::lock_guard hold(lock);
    return std::ranges::any_of(
        entries, [&](auto& entry) { return entry->name == name && !entry->done && !entry->context->stopped(); });
}

bool ThreadTable::any_running() const {
    std::lock_guard hold(lock);
    return std::ranges::any_of(entries, [](auto& entry) { return !entry->done; });
}

void ThreadTable::join_all() {
    for (;;) {
        std::vector<std::shared_ptr<Entry>> all;
        {
            std::lock_guard hold(lock);
            all.swap(entries);
        }
        if (all.empty()) return;
        channel_blocking([&] {
            for (auto& entry : all) entry->thread.join();
        });
    }
}

}  // namespace vorex
