// What several threads or programs have in common while any of them keeps it.
#pragma once
#include <map>
#include <memory>
#include <mutex>

namespace vorex {

/// One value for each key. It is made for the first who asks, and gone with the last who keeps it.
template <class Key, class Value>
class InCommon {
public:
    std::shared_ptr<Value> get(const Key& key) {
        const std::lock_guard hold(lock);
        std::erase_if(kept, [](const auto& one) { return one.second.expired(); });
        auto& known = kept[key];
        auto value = known.lock();
        if (!value) known = value = std::make_shared<Value>();
        return value;
    }

private:
    std::mutex lock;
    std::map<Key, std::weak_ptr<Value>> kept;
};

}  // namespace vorex
