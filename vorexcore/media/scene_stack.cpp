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
    all.push_back({&context, ++begun});
    tell();
}

void SceneStack::note(const ExecContext& context, const Thing& thing, const std::function<Undo()>& undo) {
    const std::lock_guard hold(lock);
    auto scene = last_open(all, context);
    // Handlers and timers fade the screen for the scene that is on it.
    if (scene == all.rend() && thing.kind == Thing::COLOR) scene = all.rbegin();
    if (scene == all.rend()) return;
    std::vector<Change>& of_thing = changes[thing];
    if (!std::ranges::count(of_thing, scene->number, &Change::scene)) of_thing.push_back({scene->number, undo()});
}

std::vector<SceneStack::Undo> SceneStack::take_back(const ExecContext& context) {
    const std::lock_guard hold(lock);
    const std::uint64_t scene = last_open(all, context)->number;
    std::vector<Undo> undone;
    for (auto& [thing, by_scenes] : changes) {
        const auto own = std::ranges::find(by_scenes, scene, &Change::scene);
        if (own == by_scenes.end()) continue;
        if (const auto next = std::next(own); next != by_scenes.end())
            next->undo = std::move(own->undo);
        else
            undone.push_back(std::move(own->undo));
        by_scenes.erase(own);
    }
    std::erase_if(changes, [](const auto& entry) { return entry.second.empty(); });
    return undone;
}

void SceneStack::end(const ExecContext& context, std::function<void()> tell) {
    const std::lock_guard hold(lock);
    last_open(all, context)->end = std::move(tell);
    for (; !all.empty() && all.back().end; all.pop_back()) all.back().end();
}

}  // namespace vorex
