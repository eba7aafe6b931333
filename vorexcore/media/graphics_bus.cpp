#include "vorexcore/media/graphics_bus.h"

#include <algorithm>

#include "vorexcore/exec/loader.h"
#include "vorexcore/exec/reports.h"
#include "vorexcore/value/letters.h"
#include "vorexgfx-protocol/touches.h"
#include "vorexrecord/json.h"

namespace vorex {

using C = GfxCommand;

GraphicsBus::GraphicsBus(Program& program, std::shared_ptr<GraphicsBackend> backend)
    : program(program), backend(std::move(backend)) {}

Result<> GraphicsBus::send(GfxCommand command) {
    if (is_redundant(command)) return {};
    return post(std::move(command));
}

Result<> GraphicsBus::post(GfxCommand command) {
    TRY(open_pending_frame());
    if (!program.has_slot) note_shown(command);
    note_layers(command);
    if (!command.value.is_any<C::BeginFrame, C::EndFrame>()) ++program.commands_posted;
    return backend->send(std::move(command));
}

Result<GfxEvent> GraphicsBus::request(GfxCommand command) { return request(std::move(command), program.stop); }

Result<GfxEvent> GraphicsBus::request(GfxCommand command, const std::stop_token& stop) {
    TRY(open_pending_frame());
    return backend->send_blocking(std::move(command), stop);
}

// ---- what the screen shows already ----

static auto thing_of(const Touch& touch) { return std::tuple(touch.sprite, touch.layer, std::string(touch.name)); }

bool GraphicsBus::repeats(const GfxCommand& command) {
    const Touch touch = touch_of(command);
    if (!touch.lasts) return false;
    std::lock_guard hold(lock);
    const auto found = shown.find(thing_of(touch));
    if (found == shown.end()) return false;
    const auto last = found->second.find(command.value.index());
    return last != found->second.end() && last->second == record::to_json(command);
}

void GraphicsBus::note_shown(const GfxCommand& command) {
    const Touch touch = touch_of(command);
    std::lock_guard hold(lock);
    if (const auto* moved = command.value.get_if<C::SpriteStateUpdate>())
        for (const auto& update : moved->updates) shown.erase(thing_of({.sprite = update.id}));
    if (touch.anew) shown.clear();
    // Commands about a sprite undo each other, as SHOW does HIDE, so only the last one is known to hold.
    if (touch.sprite || (touch.layer && !touch.lasts)) shown.erase(thing_of(touch));
    if (touch.lasts) shown[thing_of(touch)][command.value.index()] = record::to_json(command);
}

// ---- layers ----

void GraphicsBus::note_layers(const GfxCommand& command) {
    const auto& value = command.value;
    const Touch touch = touch_of(command);
    std::lock_guard hold(lock);
    if (const auto* numbers = value.get_if<C::UpdateLayerShaderParams>())
        if (const auto worn = layer_shaders.find(numbers->id); worn != layer_shaders.end())
            for (const auto& [name, number] : numbers->params) worn->second.params.insert_or_assign(name, number);
    if (const auto* gone = value.get_if<C::DestroyLayer>())
        std::erase_if(mounted, [&](const auto& one) { return std::get<0>(one) == gone->id; });
    if (const auto* scroll = value.get_if<C::SetScroll>())
        scrolls[scroll->layer] = {scroll->x, scroll->y};
    else if (touch.frees)
        layers.erase(*touch.layer), scrolls.erase(*touch.layer), shown_maps.erase(*touch.layer);
    else if (touch.layer)
        layers[*touch.layer].apply(command);
    else if (value.get_if<C::ResetLayers>())
        layers.clear(), scrolls.clear(), shown_maps.clear();
    else if (value.is_any<C::SceneSnapshot, C::SceneSnapshotFast>())
        scenes.emplace_back(layers, scrolls, shown_maps, mounted);
    else if (value.get_if<C::SceneRestore>() && !scenes.empty())
        std::tie(layers, scrolls, shown_maps, mounted) = std::move(scenes.back()), scenes.pop_back();
}

bool GraphicsBus::has_layer(std::uint8_t layer) const {
    std::lock_guard hold(lock);
    return layers.contains(layer);
}

LayerState GraphicsBus::layer_state(std::uint8_t layer) const {
    std::lock_guard hold(lock);
    const auto found = layers.find(layer);
    return found == layers.end() ? LayerState{} : found->second;
}

std::pair<float, float> GraphicsBus::layer_scroll(std::uint8_t layer) const {
    std::lock_guard hold(lock);
    const auto found = scrolls.find(layer);
    return found == scrolls.end() ? std::pair(0.0f, 0.0f) : found->second;
}

void GraphicsBus::put_map(std::uint8_t layer, std::string room, std::shared_ptr<const TileMap> map) {
    std::lock_guard hold(lock);
    mounted.emplace(layer, room, map->defined_as);
    auto& shown = shown_maps[layer];
    std::erase_if(shown, [&](const ShownMap& old) { return old.room == room; });
    shown.insert(shown.begin(), {std::move(room), std::move(map)});
}

std::shared_ptr<const TileMap> GraphicsBus::map_on(std::uint8_t layer, std::string_view room) const {
    std::lock_guard hold(lock);
    const auto found = shown_maps.find(layer);
    if (found == shown_maps.end()) return nullptr;
    for (const ShownMap& one : found->second)
        if (one.room == room || one.room == "_global") return one.map;
    return found->second.front().map;
}

bool GraphicsBus::was_mounted(std::uint8_t layer, const std::string& room, const std::string& tilemap) const {
    std::lock_guard hold(lock);
    return mounted.contains({layer, room, tilemap});
}

// ---- frames ----

Result<> GraphicsBus::open_pending_frame() {
    if (!frame_pending.exchange(false)) return {};
    return backend->send(C::BeginFrame{});
}

Result<> GraphicsBus::begin_frame() {
    if (!window_made) return Failure{"Screen not initialized"};
    program.frame_open = true;
    return frame_depth++ == 0 ? send(C::BeginFrame{}) : Result<>{};
}

Result<> GraphicsBus::begin_frame_deferred() {
    if (!window_made) return Failure{"Screen not initialized"};
    ++deferred_frames;
    if (frame_depth++ == 0) frame_pending = true;
    return {};
}

Result<> GraphicsBus::end_frame_deferred() {
    --deferred_frames;
    return end_frame();
}

Result<> GraphicsBus::end_frame() {
    auto depth = frame_depth.load();
    do
        if (depth == 0) return Failure{"Not in a frame"};
    while (!frame_depth.compare_exchange_weak(depth, depth - 1));
    program.frame_open = depth - 1 > deferred_frames;
    if (depth > 1 || frame_pending.exchange(false)) return {};
    return send(C::EndFrame{});
}

// ---- images ----

void GraphicsBus::remember_image(std::string_view name, std::uint32_t frames) {
    std::lock_guard hold(lock);
    images[{upper_case(name), std::string(name)}] = {frames, {}, true};
}

void GraphicsBus::note_image(std::string_view name, std::uint32_t frames, std::string file) {
    std::lock_guard hold(lock);
    KnownImage& known = images[{upper_case(name), std::string(name)}];
    known.frames = frames;
    known.file = std::move(file);
}

GraphicsBus::Images::const_iterator GraphicsBus::find_image(std::string_view name) const {
    const std::string capitals = upper_case(name);
    if (const auto exact = images.find({capitals, std::string(name)}); exact != images.end()) return exact;
    const auto alike = images.lower_bound({capitals, ""});
    return alike != images.end() && alike->first.first == capitals ? alike : images.end();
}

GraphicsBus::KnownImage GraphicsBus::known_image(std::string_view name) const {
    std::lock_guard hold(lock);
    const auto found = find_image(name);
    return found == images.end() ? KnownImage() : found->second;
}

bool GraphicsBus::has_image(std::string_view name) const { return known_image(name).on_screen; }
bool GraphicsBus::knows_image(std::string_view name) const {
    std::lock_guard hold(lock);
    return find_image(name) != images.end();
}
std::uint32_t GraphicsBus::image_frames(std::string_view name) const { return known_image(name).frames; }

std::optional<std::string> GraphicsBus::image_file(std::string_view name) const {
    std::string file = known_image(name).file;
    return file.empty() ? std::nullopt : std::optional(std::move(file));
}

/// However a statement spells its name, an image has one number.
std::string GraphicsBus::own_spelling(std::string_view name) const {
    const auto found = find_image(name);
    return found == images.end() ? std::string(name) : found->first.second;
}

std::optional<std::uint8_t> GraphicsBus::image_target(std::string_view name) {
    std::lock_guard hold(lock);
    const std::string image = own_spelling(name);
    for (const auto& [target, its_image] : image_targets)
        if (its_image == image) return target;
    for (unsigned target = 100; target <= 255; ++target)
        if (!layers.contains(target) && image_targets.try_emplace(target, image).second) return target;
    return {};
}

std::optional<std::uint8_t> GraphicsBus::forget_image(std::string_view name) {
    std::lock_guard hold(lock);
    const std::string image = own_spelling(name);
    images.erase({upper_case(image), image});
    const auto target = std::ranges::find(image_targets, image, [](const auto& entry) { return entry.second; });
    if (target == image_targets.end()) return {};
    return image_targets.extract(target).key();
}

// ---- colours ----

GfxCommand::SetPalette palette_command(std::size_t index, Color color) {
    const auto part = [color](int shift) { return static_cast<std::uint8_t>(color >> shift); };
    return {static_cast<std::uint32_t>(index), part(16), part(8), part(0), part(24)};
}

Result<> GraphicsBus::read_palette_file(std::string_view file) {
    const auto text = channel_blocking([&] { return program.loader->read_text(file); });
    if (!text) return failure(Report::palette_file_unreadable, {file, text.error()});
    const auto colors = TRY(read_palette(*text));
    for (std::size_t i = 0; i < colors.size(); ++i) {
        palette.set(i, colors[i]);
        // A client that is gone needs no colours, and the program's own are set.
        (void)send(palette_command(i, colors[i]));
    }
    return {};
}

}  // namespace vorex
