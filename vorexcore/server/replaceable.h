#pragma once
#include <mutex>
#include <utility>

namespace vorex {

/// Something that is replaced as a whole, while others go on with what they took out before.
template <class T>
class Replaceable {
public:
    T get() const {
        std::lock_guard lock(mutex);
        return content;
    }
    void set(T changed) {
        std::lock_guard lock(mutex);
        std::swap(content, changed);
    }

private:
    mutable std::mutex mutex;
    T content{};
};

}  // namespace vorex
