#include "vorexcore/net/room_scenes.h"

#include <algorithm>

#include "vorexgfx-protocol/touches.h"

namespace vorex {

using C = GfxCommand;

std::vector<GfxCommand> layer_settings_commands(const LayerState& settings, std::uint8_t layer) {
    std::vector<GfxCommand> commands;
    C::SetLayer plain{.id = layer,
                      .visible = settings.visible,
                      .alpha = settings.alpha,
                      .wrap_x = settings.wrap_x,
                      .wrap_y = settings.wrap_y};
    if (settings.clip) {
        const auto& [x1, y1, x2, y2] = *settings.clip;
        plain.clip_x1 = x1, plain.clip_y1 = y1, plain.clip_x2 = x2, plain.clip_y2 = y2;
    }
    if (plain.visible || plain.alpha || plain.wrap_x || plain.wrap_y || settings.clip) commands.push_back({plain});
    if (settings.plane) commands.push_back({*settings.plane});
    return commands;
}

static void update(C::SetLayerShader& shader, const C::UpdateLayerShaderParams& numbers) {
    for (const auto& [name, number] : numbers.params) shader.params.insert_or_assign(name, number);
}

void RoomScenes::Layer::record(const GfxCommand& command, const SharedMessage& message, std::uint64_t number) {
    changed = number;
    settings.apply(command);
    const auto* create = command.value.get_if<C::CreateLayer>();
    if (create) made = *create;
    if (create || command.value.get_if<C::DestroyTilemap>()) {
        filled = number;
        map.reset();
        cells.reset();
    } else if (const auto* tiles = command.value.get_if<C::CreateTilemap>()) {
        map = {message, tiles->wrap_x, tiles->wrap_y};
        filled = number;
    } else if (const auto* worn = command.value.get_if<C::SetLayerShader>()) {
        shader = worn->shader ? std::optional(*worn) : std::nullopt;
    } else if (const auto* numbers = command.value.get_if<C::UpdateLayerShaderParams>(); numbers && shader) {
        update(*shader, *numbers);
    }
}

const RoomScenes::Layer* RoomScenes::find(std::string_view room, std::uint8_t layer) const {
    for (const std::string_view name : {room, everywhere})
        if (const auto scene = rooms.find(name); scene != rooms.end())
            if (const auto found = scene->second.find(layer); found != scene->second.end()) return &found->second;
    return nullptr;
}

/// A room's own record starts from what its players see there already.
std::vector<RoomScenes::Layer*> RoomScenes::to_change(const std::string& room, std::uint8_t layer) {
    const Layer* seen = find(room, layer);
    Scene& own = rooms[room];
    if (!own.contains(layer)) own[layer] = seen ? *seen : Layer();
    std::vector<Layer*> all;
    for (auto& [name, scene] : rooms)
        if ((name == room || room == everywhere) && scene.contains(layer)) all.push_back(&scene[layer]);
    return all;
}

void RoomScenes::record(const std::string& room, const GfxCommand& command, const SharedMessage& message) {
    if (command.value.get_if<C::ResetLayers>()) return rooms.clear(), shaders.clear();
    const Touch touch = touch_of(command);
    const auto layer = touch.layer;
    if (!layer) return;
    if (touch.frees) {
        const bool scene_ends = command.value.get_if<C::DestroyLayer>();
        if (!scene_ends)
            std::erase_if(
                shaders, [&](const Worn& one) { return one.shader.id == *layer && Audience::in_room(room, one.room); });
        for (auto& [name, scene] : rooms) {
            if ((name != room && room != everywhere) || !scene.contains(*layer)) continue;
            const std::uint64_t filled = scene[*layer].filled;
            scene.erase(*layer);
            if (!scene_ends) continue;
            for (auto& before : stack)  // a scene that began meanwhile doesn't bring it back
                if (before)
                    std::erase_if((*before)[name],
                                  [&](auto& one) { return one.first == *layer && one.second.filled == filled; });
        }
        // What the others still have must not show through.
        if (find(everywhere, *layer)) rooms[room][*layer] = {.filled = ++changes_made, .changed = changes_made};
        return;
    }
    for (Layer* one : to_change(room, *layer)) one->record(command, message, ++changes_made);
}

void RoomScenes::record_map(const std::string& room, std::uint8_t layer, const std::shared_ptr<const TileMap>& map) {
    for (Layer* one : to_change(room, layer)) one->cells = map;
}

RoomScenes::Scene RoomScenes::scene(const std::string& room) const {
    const auto own = rooms.find(room), common = rooms.find(everywhere);
    Scene all = own == rooms.end() ? Scene() : own->second;
    if (common != rooms.end()) all.insert(common->second.begin(), common->second.end());
    for (const Worn& one : shaders) {
        if (!Audience::in_room(one.room, room)) continue;
        Layer& layer = all[one.shader.id];
        layer.shader = one.shader.shader ? std::optional(one.shader) : std::nullopt;
        layer.worn = one.number;
    }
    return all;
}

void RoomScenes::Layer::add_messages(std::uint8_t id, const Layer& shown, Messages& messages) const {
    if (changed == shown.changed && worn == shown.worn) return;
    const auto add = [&](const GfxCommand& command) { messages.push_back(encode_graphics_frame(command)); };
    if (filled != shown.filled) {  // else what the client has drawn on it stays
        if (made) add({*made});
        if (map) messages.push_back(map->message);
    }
    // What is set only on the screen must not stay there.
    LayerState wanted = settings;
    const auto undo = [&]<class T>(std::optional<T> LayerState::*setting, T usual) {
        if (shown.settings.*setting && !(wanted.*setting)) wanted.*setting = usual;
    };
    undo(&LayerState::visible, true);
    undo(&LayerState::alpha, 1.0f);
    undo(&LayerState::wrap_x, map && map->wrap_x);
    undo(&LayerState::wrap_y, map && map->wrap_y);
    undo(&LayerState::plane, C::SetLayerPlane{.layer = id});
    if (shown.settings.clip && !wanted.clip) add({C::SetLayer{.id = id, .clip_clear = true}});
    for (const auto& command : layer_settings_commands(wanted, id)) add(command);
    if (shader || shown.shader) add({shader.value_or(C::SetLayerShader{.id = id})});
}

RoomScenes::Messages RoomScenes::transition(Scene shown, Scene next) {
    Messages messages;
    for (const auto& [id, layer] : shown)
        if (!next[id].map && layer.map) messages.push_back(encode_graphics_frame({C::DestroyTilemap{id}}));
    for (const auto& [id, layer] : next) layer.add_messages(id, shown[id], messages);
    return messages;
}

RoomScenes::Messages RoomScenes::maps_before_scene() const {
    Messages maps;
    if (stack.empty() || !stack.back()) return maps;
    for (const auto& [room, scene] : *stack.back())
        for (const auto& [id, layer] : scene)
            if (layer.map) maps.push_back(layer.map->message);
    return maps;
}

LayerState RoomScenes::settings(const std::string& room, std::uint8_t layer) const {
    const Layer* found = find(room, layer);
    return found ? found->settings : LayerState();
}

std::shared_ptr<const TileMap> RoomScenes::map(const std::string& room, std::uint8_t layer) const {
    const Layer* found = find(room, layer);
    return found ? found->cells : nullptr;
}

// ---- shaders of players ----

void RoomScenes::wear(ProgramSlot player, const std::string& room, const C::SetLayerShader& shader) {
    const bool had_one =
        std::erase_if(shaders, [&](const Worn& one) { return one.player == player && one.shader.id == shader.id; });
    // Whoever takes off what is their own sees the host's again.
    if (shader.shader || !had_one) shaders.push_back({player, room, shader, ++changes_made});
}

void RoomScenes::wear(ProgramSlot player, const C::UpdateLayerShaderParams& numbers) {
    for (Worn& one : shaders)
        if (one.player == player && one.shader.id == numbers.id)
            update(one.shader, numbers), one.number = ++changes_made;
}

const RoomScenes::Worn* RoomScenes::worn(std::string_view room, std::uint8_t layer) const {
    const auto last = std::ranges::find_if(shaders.rbegin(), shaders.rend(), [&](const Worn& one) {
        return one.shader.id == layer && Audience::in_room(one.room, room);
    });
    return last == shaders.rend() ? nullptr : &*last;
}

ProgramSlot RoomScenes::wearer(std::string_view room, std::uint8_t layer) const {
    const Worn* found = worn(room, layer);
    return found ? found->player : ProgramSlot(0);
}

RoomScenes::Messages RoomScenes::still_worn(const C& command, std::string_view room) const {
    const Touch touch = touch_of(command);
    const Worn* found = touch.frees ? worn(room, *touch.layer) : nullptr;
    return found && found->shader.shader ? Messages{encode_graphics_frame({found->shader})} : Messages();
}

bool RoomScenes::has_shaders(ProgramSlot player) const { return std::ranges::count(shaders, player, &Worn::player); }

void RoomScenes::take_shaders(ProgramSlot player, const std::string& to_room) {
    for (Worn& one : shaders)
        if (one.player == player) one.room = to_room;
}

void RoomScenes::forget_shaders(ProgramSlot player) {
    std::erase_if(shaders, [&](const Worn& one) { return one.player == player; });
}

// ---- scenes of the host ----

void RoomScenes::push(bool fast) { stack.push_back(fast ? std::nullopt : std::optional(rooms)); }

void RoomScenes::pop() {
    if (stack.empty()) return;
    if (stack.back()) rooms = *std::move(stack.back());
    stack.pop_back();
}

}  // namespace vorex
