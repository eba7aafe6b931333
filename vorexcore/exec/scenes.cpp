#include "vorexcore/exec/scenes.h"

#include <algorithm>

#include "vorexcore/exec/context.h"

namespace vorex {

std::vector<Scenes::Scene>::iterator Scenes::find(std::uint64_t number) {
    return std::ranges::find(all, number, &Scene::number);
}

std::uint64_t Scenes::on_screen() const {
    const auto last = std::ranges::find(all.rbegin(), all.rend(), false, &Scene::is_over);
    return last == all.rend() ? 0 : last->number;
}

void Scenes::begin(ExecContext& context, const std::function<std::shared_ptr<const SceneSnapshot>()>& start) {
    const std::lock_guard hold(lock);
    all.push_back({++begun, context.scene});
    context.scene = begun;
    all.back().before = start();
}

void Scenes::note(const ExecContext& context, const Thing& thing, const std::function<Undo()>& undo) {
    const bool is_color = thing.kind == Thing::COLOR;
    if (!context.scene && !is_color) return;
    std::unique_lock hold(lock);
    // Handlers and timers fade the screen for the scene that is on it.
    const auto scene = [&] { return context.scene ? context.scene : on_screen(); };
    const auto is_wanted = [&] {
        return find(scene()) != all.end() && !std::ranges::count(changes[thing], scene(), &Change::scene);
    };
    if (!is_wanted()) return;
    hold.unlock();
    Undo before = undo();  // which may ask the player's screen
    hold.lock();
    if (is_wanted()) changes[thing].push_back({scene(), std::move(before)});
}

void Scenes::note(const ExecContext& context, Thing thing) {
    const std::uint64_t number = context.scene ? context.scene : context.started_in;
    if (!number) return;
    const std::lock_guard hold(lock);
    const auto scene = find(number);
    if (scene != all.end() && scene != all.begin()) scene->in_world.insert(std::move(thing));
}

std::vector<Scenes::Undo> Scenes::take_back(const ExecContext& context, const Restore& restore) {
    std::vector<Undo> undone, dropped;  // the latter die after the lock is let go
    const std::lock_guard hold(lock);
    const auto own = find(context.scene);
    own->is_over = true;
    const std::uint64_t left = on_screen();
    for (auto& [thing, by_scenes] : changes) {
        const auto change = std::ranges::find(by_scenes, own->number, &Change::scene);
        if (change == by_scenes.end()) continue;
        const auto next = std::next(change);
        if (left && left == own->outer && thing.kind == Thing::COLOR && by_scenes.size() == 1) {
            undone.push_back(change->undo);
            change->scene = left;  // for which a timer may change it again before it is back
            continue;
        }
        if (next != by_scenes.end()) change->undo.swap(next->undo);
        (next == by_scenes.end() ? undone : dropped).push_back(std::move(change->undo));
        by_scenes.erase(change);
    }
    std::erase_if(changes, [](const auto& entry) { return entry.second.empty(); });

    Things others;
    Scene* next = nullptr;
    for (auto later = std::next(own); later != all.end(); ++later) {
        if (later->end) continue;
        if (!next) next = &*later;
        others.insert(later->in_world.begin(), later->in_world.end());
    }
    restore(*own->before, next ? &others : nullptr);
    if (next) next->before = own->before;
    return undone;
}

void Scenes::end(ExecContext& context, std::function<void()> tell) {
    const std::lock_guard hold(lock);
    const auto own = find(context.scene);
    context.scene = own->outer;
    own->end = std::move(tell);
    for (; !all.empty() && all.back().end; all.pop_back()) all.back().end();
}

}  // namespace vorex
