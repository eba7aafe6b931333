#include "vorexcore/media/scene_stack.h"

#include <algorithm>

namespace vorex {

/// A thread ends its own scenes from the last one on.
static auto last_open(auto& scenes, const void* thread) {
    return std::ranges::find_if(scenes.rbegin(), scenes.rend(),
                                [&](const auto& scene) { return scene.thread == thread && !scene.end; });
}

void SceneStack::begin(const void* thread, const std::function<void()>& tell) {
    const std::lock_guard hold(lock);
    all.push_back({thread});
    tell();
}

bool SceneStack::is_covered(const void* thread) const {
    const std::lock_guard hold(lock);
    return last_open(all, thread) != all.rbegin();
}

void SceneStack::end(const void* thread, std::function<void()> tell) {
    const std::lock_guard hold(lock);
    last_open(all, thread)->end = std::move(tell);
    for (; !all.empty() && all.back().end; all.pop_back()) all.back().end();
}

}  // namespace vorex
