#include "vorexcore/media/scene_stack.h"

#include <algorithm>

namespace vorex {

/// A thread ends its own scenes from the last one on.
static auto last_open(auto& scenes, const ExecContext& context) {
    return std::ranges::find_if(scenes.rbegin(), scenes.rend(),
                                [&](const auto& scene) { return scene.context == &context && !scene.end; });
}

void SceneStack::begin(const ExecContext& context, const std::function<void()>& tell) {
    const std::lock_guard hold(lock);
    all.push_back({&context});
    tell();
}

bool SceneStack::is_covered(const ExecContext& context) const {
    const std::lock_guard hold(lock);
    return last_open(all, context) != all.rbegin();
}

void SceneStack::end(ExecContext& context, std::function<void(ExecContext&)> tell) {
    const std::lock_guard hold(lock);
    last_open(all, context)->end = std::move(tell);
    for (; !all.empty() && all.back().end; all.pop_back()) all.back().end(context);
}

}  // namespace vorex
