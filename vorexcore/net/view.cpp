#include "vorexcore/net/view.h"

namespace vorex {

using C = GfxCommand;

// ---- commands with places ----

/// The layers of the sprites that a command places without naming one.
static void note_layers(const GfxCommand& command, const SpriteWorld& world, std::map<SpriteId, std::uint8_t>& layers) {
    const auto note = [&](SpriteId id) { layers[id] = world.layer_of(id); };
    if (const auto* move = command.value.get_if<C::MoveSprite>()) {
        note(move->id);
    } else if (const auto* set = command.value.get_if<C::SetSprite>()) {
        if (!set->layer) note(set->id);
    } else if (const auto* batch = command.value.get_if<C::Batch>()) {
        for (const auto& inner : batch->commands) note_layers(inner, world, layers);
    }
}

static void take_off(const ScrollOffsets& offsets, std::uint8_t layer, auto& placed) {
    const auto found = offsets.find(layer);
    if (found == offsets.end()) return;
    placed.x -= found->second.x;
    placed.y -= found->second.y;
}

static void shift(GfxCommand& command, const ScrollOffsets& offsets, const std::map<SpriteId, std::uint8_t>& layers) {
    const auto layer_of = [&](SpriteId sprite) {
        const auto found = layers.find(sprite);
        return found == layers.end() ? std::uint8_t(0) : found->second;
    };
    if (auto* move = command.value.get_if<C::MoveSprite>()) {
        take_off(offsets, layer_of(move->id), *move);
    } else if (auto* set = command.value.get_if<C::SetSprite>()) {
        take_off(offsets, set->layer ? *set->layer : layer_of(set->id), *set);
    } else if (auto* update = command.value.get_if<C::SpriteStateUpdate>()) {
        for (auto& one : update->updates) take_off(offsets, one.layer.value_or(0), one);
    } else if (auto* batch = command.value.get_if<C::Batch>()) {
        for (auto& inner : batch->commands) shift(inner, offsets, layers);
    }
}

PlacedCommand::PlacedCommand(const GfxCommand& command, const SpriteWorld* world) : command(command) {
    if (world) note_layers(command, *world, layers);
}

const SharedMessage& PlacedCommand::plain() {
    if (!message) message = encode_graphics_frame(command);
    return message;
}

SharedMessage PlacedCommand::seen_from(const ScrollOffsets& offsets) const {
    GfxCommand own = command;
    shift(own, offsets, layers);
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
    if (const auto* freed = command.value.get_if<C::FreeLayer>())
        scroll(freed->id, {}, scrolled);
    else if (const auto* destroyed = command.value.get_if<C::DestroyLayer>())
        scroll(destroyed->id, {}, scrolled);
    else if (command.value.get_if<C::ResetLayers>())
        scroll_all({}, scrolled);
    return scrolled;
}

std::vector<View::Scrolled> View::put(const GfxCommand& command, const SharedMessage& message,
                                      const RoomScenes::Scene& room) {
    const std::lock_guard hold(lock);
    std::vector<Scrolled> scrolled = put_now(command, message);
    if (command.value.is_any<C::SceneSnapshot, C::SceneSnapshotFast>()) {
        scenes.push_back({offsets, room, !command.value.get_if<C::SceneSnapshot>()});
    } else if (command.value.get_if<C::SceneRestore>() && !scenes.empty()) {
        // Another thread may scroll while a scene begins or ends. What counts is the order in which the client hears.
        Scene before = std::move(scenes.back());
        scenes.pop_back();
        scroll_all(std::move(before.offsets), scrolled);
        if (covers_room()) return scrolled;
        for (const SharedMessage& change : RoomScenes::transition(std::move(before.room), room))
            outbox->put_or_warn(change);
    }
    return scrolled;
}

std::vector<View::Scrolled> View::put(const GfxCommand& command, const SharedMessage& message) {
    const std::lock_guard hold(lock);
    return covers_room() ? std::vector<Scrolled>() : put_now(command, message);
}

void View::put(const RoomScenes::Messages& changes) {
    if (changes.empty()) return;
    const std::lock_guard hold(lock);
    if (covers_room()) return;
    for (const SharedMessage& change : changes) outbox->put_or_warn(change);
    scrolls.clear();
}

void View::put_in_scene(const SharedMessage& message) {
    const std::lock_guard hold(lock);
    if (covers_room()) outbox->put_or_warn(message);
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
