#include "vorexcore/net/view.h"

#include "vorexgfx-protocol/touches.h"

namespace vorex {

using C = GfxCommand;

// ---- commands with places ----

/// Visits each place of a sprite in a command, with the layer where it says one.
static void each_place(auto& command, const auto& visit) {
    if (auto* move = command.value.template get_if<C::MoveSprite>()) {
        visit(*move, std::nullopt);
    } else if (auto* set = command.value.template get_if<C::SetSprite>()) {
        visit(*set, set->layer);
    } else if (auto* update = command.value.template get_if<C::SpriteStateUpdate>()) {
        for (auto& one : update->updates) visit(one, one.layer.value_or(0));
    } else if (auto* batch = command.value.template get_if<C::Batch>()) {
        for (auto& inner : batch->commands) each_place(inner, visit);
    }
}

PlacedCommand::PlacedCommand(const GfxCommand& command, const SpriteWorld* world) : command(command) {
    if (!world) return;
    each_place(command, [&](const auto& sprite, std::optional<std::uint8_t> layer) {
        if (!layer) layers[sprite.id] = world->layer_of(sprite.id);
    });
}

const SharedMessage& PlacedCommand::plain() {
    if (!message) message = encode_graphics_frame(command);
    return message;
}

SharedMessage PlacedCommand::seen_from(const ScrollOffsets& offsets) const {
    GfxCommand own = command;
    each_place(own, [&](auto& sprite, std::optional<std::uint8_t> layer) {
        if (const auto known = layers.find(sprite.id); !layer && known != layers.end()) layer = known->second;
        const auto by = offsets.find(layer.value_or(0));
        if (by != offsets.end()) sprite.x -= by->second.x, sprite.y -= by->second.y;
    });
    return encode_graphics_frame(own);
}

// ---- what the player sees ----

void View::put(PlacedCommand& command) {
    if (command.is_long()) return keep_place().put(command);
    const std::lock_guard hold(lock);
    outbox->put_or_warn(offsets.empty() ? command.plain() : command.seen_from(offsets));
}

View::Place View::keep_place() {
    const std::lock_guard hold(lock);
    Place place{offsets};
    place.message.keep_place_in(outbox);
    return place;
}

void View::put(const SharedMessage& plain, const std::function<const MovedSprites&()>& moved) {
    const std::lock_guard hold(lock);
    outbox->put_or_warn(offsets.empty() ? plain : moved().seen_from(offsets));
}

bool View::knows(const C::SetScroll& scroll) const {
    const auto known = scrolls.find(scroll.layer);
    return known != scrolls.end() && known->second.x == scroll.x && known->second.y == scroll.y &&
           known->second.angle == scroll.angle;
}

bool View::is_scrolled(const C::SetScroll& to) {
    const std::lock_guard hold(lock);
    return knows(to);
}

bool View::tell(const C::SetScroll& scroll, const std::function<void()>& before) {
    if (knows(scroll)) return false;
    if (before) before();
    const bool is_told =
        outbox->put_or_warn(encode_graphics_frame({scroll}, outbox->next_frame_value())) == Outbox::Put::queued;
    if (is_told)
        scrolls[scroll.layer] = scroll;
    else
        scrolls.clear();
    return is_told;
}

std::vector<View::Scrolled> View::scroll(const C::SetScroll& to, const std::function<void()>& before) {
    std::vector<Scrolled> scrolled;
    // Two threads of a program may scroll at once. Whichever is last holds for the layer and for what stands on it.
    const std::lock_guard hold(lock);
    if (tell(to, before)) scroll(to.layer, {to.x, to.y}, scrolled);
    return scrolled;
}

bool View::scroll(const C::SetScroll& to, const std::function<void()>& before, const SharedMessage& places,
                  std::uint64_t asked) {
    std::vector<Scrolled> scrolled;
    const std::lock_guard hold(lock);
    if (outbox->taken_in() != asked) return false;
    if (tell(to, before)) scroll(to.layer, {to.x, to.y}, scrolled);
    for (Scrolled& layer : scrolled) layer.message.put(places);
    return true;
}

std::vector<View::Scrolled> View::put_now(const GfxCommand& command, const SharedMessage& message) {
    std::vector<Scrolled> scrolled;
    outbox->put_or_warn(message);
    scrolls.clear();
    if (const Touch touch = touch_of(command); touch.frees)
        scroll(*touch.layer, {}, scrolled);
    else if (command.value.get_if<C::ResetLayers>())
        scroll_all({}, scrolled);
    return scrolled;
}

std::vector<View::Scrolled> View::put(const GfxCommand& command, const SharedMessage& message,
                                      const RoomScenes::Scene& room) {
    const std::lock_guard hold(lock);
    std::vector<Scrolled> scrolled = put_now(command, message);
    if (command.value.is_any<C::SceneSnapshot, C::SceneSnapshotFast>()) {
        Scene scene{offsets, uncovered(room), !command.value.get_if<C::SceneSnapshot>()};
        if (!scene.is_fast)
            for (const auto& [layer, its] : room) scene.covered.insert(layer);
        scenes.push_back(std::move(scene));
    } else if (command.value.get_if<C::SceneRestore>() && !scenes.empty()) {
        // Another thread may scroll while a scene begins or ends. What counts is the order in which the client hears.
        Scene before = std::move(scenes.back());
        scenes.pop_back();
        scroll_all(std::move(before.offsets), scrolled);
        put_now(std::move(before.room), room);
    }
    return scrolled;
}

std::vector<View::Scrolled> View::put_from_host(const GfxCommand& command, const SharedMessage& message,
                                                RoomScenes::Scene before, const RoomScenes::Messages& worn) {
    const std::lock_guard hold(lock);
    const auto layer = touch_of(command).layer;
    if (layer && covers(*layer)) return {};
    if (!layer && !std::ranges::all_of(scenes, &Scene::is_fast))
        return put_now(std::move(before), {}), std::vector<Scrolled>();
    auto scrolled = put_now(command, message);
    for (const SharedMessage& one : worn) outbox->put_or_warn(one);
    return scrolled;
}

void View::put(RoomScenes::Scene shown, RoomScenes::Scene next) {
    const std::lock_guard hold(lock);
    put_now(std::move(shown), std::move(next));
}

void View::enter(RoomScenes::Scene shown, RoomScenes::Scene next) {
    const std::lock_guard hold(lock);
    RoomScenes::Scene seen = uncovered(shown);
    for (const auto& [layer, its] : next)
        if (its.filled != shown[layer].filled)
            for (Scene& scene : scenes) scene.covered.erase(layer);
    put_now(std::move(seen), std::move(next));
}

RoomScenes::Scene View::uncovered(RoomScenes::Scene room) const {
    std::erase_if(room, [&](const auto& layer) { return covers(layer.first); });
    return room;
}

void View::put_now(RoomScenes::Scene shown, RoomScenes::Scene next) {
    const auto changes = RoomScenes::transition(uncovered(std::move(shown)), uncovered(std::move(next)));
    for (const SharedMessage& change : changes) outbox->put_or_warn(change);
    if (!changes.empty()) scrolls.clear();
}

void View::put_in_scene(std::uint8_t layer, const SharedMessage& message) {
    const std::lock_guard hold(lock);
    if (covers(layer)) outbox->put_or_warn(message);
}

void View::scroll_all(ScrollOffsets wanted, std::vector<Scrolled>& scrolled) {
    for (unsigned layer = 0; layer <= UINT8_MAX; ++layer)
        scroll(std::uint8_t(layer), wanted[std::uint8_t(layer)], scrolled);
}

void View::scroll(std::uint8_t layer, Point2F to, std::vector<Scrolled>& scrolled) {
    const auto before = offsets.find(layer);
    const Point2F old = before == offsets.end() ? Point2F() : before->second;
    if (to.x == old.x && to.y == old.y) return;
    if (to.x == 0 && to.y == 0)
        offsets.erase(layer);
    else
        offsets[layer] = to;
    scrolled.push_back({layer, to});
    scrolled.back().message.keep_place_in(outbox);
}

}  // namespace vorex
