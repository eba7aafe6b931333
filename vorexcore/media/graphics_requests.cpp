// Commands that need an answer: windows, loaded files, pixels, shaders.
#include "vorexcore/exec/loader.h"
#include "vorexcore/media/graphics_bus.h"
#include "vorexcore/media/input_state.h"
#include "vorexcrypto/crypto.h"
#include "vorexcrypto/encoding.h"
#include "vorexerror/log.h"
#include "vorexrecord/json.h"

namespace vorex {
namespace {

using C = GfxCommand;
using E = GfxEvent;

constexpr std::uint32_t default_width = 640, default_height = 480, character_size = 8;

Failure unexpected(std::string_view what, const GfxEvent& answer) {
    return {"Unexpected response to " + std::string(what) + ": " + record::to_json(answer)};
}

}  // namespace

/// Gives the answer of the kind that is wanted. The client's own error texts are passed on as they are.
template <class Answer>
Result<Answer> GraphicsBus::ask(GfxCommand command, std::string_view what, bool window_may_close) {
    auto answer = TRY(request(std::move(command)));
    if (auto* wanted = answer.value.template get_if<Answer>()) return std::move(*wanted);
    if (auto* error = answer.value.template get_if<E::Error>()) return Failure{error->message};
    if (window_may_close && answer.value.template get_if<E::WindowClosed>()) return Failure{"Window closed"};
    return unexpected(what, answer);
}

Result<GfxEvent::ResourceLoaded> GraphicsBus::ask_for(GfxCommand command, std::string_view what,
                                                      const std::string& name) {
    auto loaded = TRY(ask<E::ResourceLoaded>(std::move(command), what));
    if (loaded.name != name) return unexpected(what, loaded);
    return loaded;
}

// ---- windows ----

void GraphicsBus::note_client(const GfxEvent::Ready& ready) {
    if (program.input) program.input->apply(ready);
    if (!ready.cache_manifest) return;
    std::vector<std::string> keys;
    for (const auto& [key, entry] : *ready.cache_manifest) keys.push_back(key);
    held_by_client.record_manifest(keys);
}

void GraphicsBus::window_opened(std::uint32_t width, std::uint32_t height) {
    window_width = width, window_height = height;
    window_made = true;
    if (program.input && width && height) program.input->set_screen_size(width, height);
    if (!program.loader || !channel_blocking([&] { return program.loader->exists("default.vbp"); })) return;
    if (const auto read = read_palette_file("default.vbp"); !read)
        warn("[GraphicsBus] Warning: Failed to load default.vbp: {}", read.error());
}

Result<> GraphicsBus::create_window(const Window& window) {
    const auto ready = TRY(ask<E::Ready>(C::CreateWindow{window.width, window.height, window.scale_x, window.scale_y,
                                                         window_title(), window.native, false, window.letterbox},
                                         "CreateWindow", false));
    note_client(ready);
    const bool sized = ready.width && ready.height;
    window_opened(sized ? *ready.width : window.width, sized ? *ready.height : window.height);
    return {};
}

Result<> GraphicsBus::create_text_window(const Window& window, bool modern) {
    const auto ready = TRY(ask<E::Ready>(
        C::CreateTextWindow{window.width, window.height, window.scale_x, window.scale_y, modern, window.letterbox},
        "CreateTextWindow"));
    note_client(ready);
    (void)send(C::SetWindowTitle{window_title()});  // a window without a title is still a window
    window_opened(window.width * character_size, window.height * character_size);
    return {};
}

Result<> GraphicsBus::ensure_window() {
    if (window_made) return {};
    C::CreateWindow window{default_width, default_height, 1, 1, window_title(), false, false, true};
    TRY(request(std::move(window)));
    window_opened(default_width, default_height);
    return {};
}

std::string GraphicsBus::window_title() const {
    std::lock_guard hold(lock);
    return title.value_or("VorexBASIC");
}

void GraphicsBus::set_window_title(std::string given) {
    std::lock_guard hold(lock);
    title = std::move(given);
}

// ---- files ----

template <class Request>
Result<> GraphicsBus::load(Request wanted, std::string_view bytes, std::string_view what) {
    wanted.hash = to_hex(sha256(bytes));
    if (program.has_slot) wanted.slot = program.slot;
    const bool held = held_by_client.lookup(*wanted.hash);
    if (!held) wanted.data = to_base64(bytes);

    const auto answer = TRY(request(wanted));
    if (answer.value.template get_if<E::CacheMiss>()) {  // the client has dropped it meanwhile
        wanted.data = to_base64(bytes);
        TRY(ask<E::ResourceLoaded>(std::move(wanted), std::string(what) + " retry", false));
        return {};
    }
    if (auto* error = answer.value.template get_if<E::Error>()) return Failure{error->message};
    if (answer.value.template get_if<E::WindowClosed>()) return Failure{"Window closed"};
    const auto* loaded = answer.value.template get_if<E::ResourceLoaded>();
    if (!loaded || loaded->name != wanted.name) return unexpected(what, answer);
    return {};
}

Result<> GraphicsBus::load_texture(const std::string& name, std::string_view bytes) {
    return load(C::LoadTexture{.name = name}, bytes, "LoadTexture");
}

Result<> GraphicsBus::load_font(const std::string& name, std::string_view bytes) {
    return load(C::LoadFont{.name = name}, bytes, "LoadFont");
}

Result<> GraphicsBus::load_sprite_sheet(const std::string& name, std::string_view bytes, std::uint32_t frame_width,
                                        std::uint32_t frame_height) {
    return load(C::LoadSpriteSheet{.name = name, .frame_width = frame_width, .frame_height = frame_height}, bytes,
                "LoadSpriteSheet");
}

Result<std::pair<std::uint32_t, std::uint32_t>> GraphicsBus::text_to_image(GfxCommand::TextToImage wanted) {
    const auto size = wanted.font_size;
    const auto name = wanted.name;
    const auto loaded = TRY(ask_for(std::move(wanted), "TextToImage", name));
    return std::pair(loaded.width.value_or(size), loaded.height.value_or(size));
}

Result<> GraphicsBus::to_sprite_sheet(const std::string& output, std::vector<std::string> images) {
    TRY(ask_for(C::ToSpriteSheet{output, std::move(images)}, "ToSpriteSheet", output));
    return {};
}

Result<> GraphicsBus::rasterize_memory_buffer(GfxCommand::RasterizeMemoryBuffer wanted) {
    const auto name = wanted.name;
    TRY(ask_for(std::move(wanted), "RasterizeMemoryBuffer", name));
    return {};
}

Result<Image> GraphicsBus::read_image_data(const std::string& name) {
    auto ready = TRY(ask<E::PixelsReady>(C::ReadImageData{name}, "ReadImageData"));
    return Image{ready.width, ready.height, std::move(ready.pixels)};
}

Result<Image> GraphicsBus::read_layer_pixels(std::uint8_t layer) {
    auto ready = TRY(ask<E::PixelsReady>(C::ReadLayerPixels{layer}, "ReadLayerPixels"));
    return Image{ready.width, ready.height, std::move(ready.pixels)};
}

// ---- shaders ----

Result<> GraphicsBus::create_shader(GfxCommand::CreateShader wanted) {
    auto info = std::make_shared<ShaderInfo>();
    std::set<std::string> groups;
    for (const auto& [key, slot] : wanted.param_slots)
        if (const auto dot = key.find('.'); dot == key.npos)
            info->parameters.push_back(key);
        else
            groups.insert(key.substr(0, dot));
    info->groups.assign(groups.begin(), groups.end());
    for (const auto& [key, binding] : wanted.image_bindings) info->images.push_back(key);

    auto name = wanted.name;
    TRY(ask<E::Ack>(std::move(wanted), "CreateShader", false));
    std::lock_guard hold(lock);
    shaders.insert_or_assign(std::move(name), std::move(info));
    return {};
}

Result<> GraphicsBus::set_sprite_shader(GfxCommand::SetSpriteShader wanted) {
    TRY(ask<E::Ack>(std::move(wanted), "SetSpriteShader", false));
    return {};
}

Result<> GraphicsBus::set_layer_shader(GfxCommand::SetLayerShader wanted) {
    TRY(ask<E::Ack>(wanted, "SetLayerShader", false));
    if (!wanted.shader) return drop_layer_shader(wanted.id), Result<>{};
    std::lock_guard hold(lock);
    layer_shaders[wanted.id] = std::move(wanted);
    return {};
}

std::shared_ptr<const ShaderInfo> GraphicsBus::shader(std::string_view name) const {
    std::lock_guard hold(lock);
    const auto found = shaders.find(name);
    return found == shaders.end() ? nullptr : found->second;
}

std::vector<std::string> GraphicsBus::shader_names() const {
    std::lock_guard hold(lock);
    std::vector<std::string> names;
    for (const auto& [name, info] : shaders)
        if (!name.starts_with("__")) names.push_back(name);
    return names;
}

GfxCommand::SetLayerShader GraphicsBus::layer_shader(std::uint8_t layer) const {
    std::lock_guard hold(lock);
    const auto found = layer_shaders.find(layer);
    return found == layer_shaders.end() ? GfxCommand::SetLayerShader{.id = layer} : found->second;
}

void GraphicsBus::drop_layer_shader(std::uint8_t layer) {
    std::lock_guard hold(lock);
    layer_shaders.erase(layer);
}

}  // namespace vorex
