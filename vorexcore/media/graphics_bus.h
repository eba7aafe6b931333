// The one door through which a running program draws.
#pragma once
#include <atomic>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "vorexcache/cache.h"
#include "vorexcore/exec/program.h"
#include "vorexcore/media/fonts.h"
#include "vorexcore/media/image.h"
#include "vorexcore/media/layer_state.h"
#include "vorexcore/media/map_tables.h"
#include "vorexcore/media/palette.h"
#include "vorexgfx-protocol/channel.h"

namespace vorex {

/// What statements may set on a shader, by name in ascending order.
struct ShaderInfo {
    std::vector<std::string> parameters, groups, images;
};

/// What sets an entry of the palette on the screen.
GfxCommand::SetPalette palette_command(std::size_t index, Color color);

/// Hands each command to the backend, which the bus doesn't know, and remembers what later statements and queries ask
/// for. Made once for a program; any of its threads may call it. Failures are texts that statements report.
class GraphicsBus {
public:
    GraphicsBus(Program& program, std::shared_ptr<GraphicsBackend> backend);

    /// Sends without waiting. A program that is alone with its screen doesn't repeat what the screen shows already; in
    /// a player's slot everything goes out, since others draw there, too.
    Result<> send(GfxCommand command);
    /// Whether `send` would drop it.
    bool is_redundant(const GfxCommand& command) { return !program.has_slot && repeats(command); }
    /// For commands that reach the screen another way, as those of the world's steps do.
    void note_shown(const GfxCommand& command);
    /// Sends and waits for the answer.
    Result<GfxEvent> request(GfxCommand command);
    /// For an answer that only a player gives: the wait also ends with the thread that asks.
    Result<GfxEvent> request(GfxCommand command, const std::stop_token& stop);

    // ---- frames: what is drawn between begin and end is shown at once; they nest ----

    Result<> begin_frame();
    /// For the program's turn after a step of the world: nothing is sent unless something is drawn.
    Result<> begin_frame_deferred();
    Result<> end_frame();
    Result<> end_frame_deferred();
    bool in_frame() const { return frame_depth > 0; }

    // ---- windows ----

    struct Window {
        std::uint32_t width = 0, height = 0;
        float scale_x = 1, scale_y = 1;
        bool native = false, letterbox = true;
    };
    Result<> create_window(const Window& window);
    /// Of characters, 8 by 8 pixels each.
    Result<> create_text_window(const Window& window, bool modern);
    /// The window that every program has from its start on.
    Result<> ensure_window();
    bool has_window() const { return window_made; }
    std::string window_title() const;
    void set_window_title(std::string title);
    std::uint32_t width() const { return window_width; }
    std::uint32_t height() const { return window_height; }

    // ---- images, fonts and shaders, by name ----

    /// Each sends a file's bytes only if the client doesn't hold them.
    Result<> load_texture(const std::string& name, std::string_view bytes);
    Result<> load_font(const std::string& name, std::string_view bytes);
    Result<> load_sprite_sheet(const std::string& name, std::string_view bytes, std::uint32_t frame_width,
                               std::uint32_t frame_height);
    /// Gives the size that the picture of the text has.
    Result<std::pair<std::uint32_t, std::uint32_t>> text_to_image(GfxCommand::TextToImage request);
    Result<> to_sprite_sheet(const std::string& output, std::vector<std::string> images);
    Result<> rasterize_memory_buffer(GfxCommand::RasterizeMemoryBuffer request);
    Result<Image> read_image_data(const std::string& name);
    Result<Image> read_layer_pixels(std::uint8_t layer);

    Result<> create_shader(GfxCommand::CreateShader request);
    Result<> set_sprite_shader(GfxCommand::SetSpriteShader request);
    Result<> set_layer_shader(GfxCommand::SetLayerShader request);
    std::shared_ptr<const ShaderInfo> shader(std::string_view name) const;
    std::vector<std::string> shader_names() const;
    /// Without a name if it has none.
    GfxCommand::SetLayerShader layer_shader(std::uint8_t layer) const;
    void drop_layer_shader(std::uint8_t layer);

    // What the program knows of its images, by exactly that name, else by that name in any letter case.

    /// The screen has it.
    void remember_image(std::string_view name, std::uint32_t frames = 1);
    /// Whether or not the screen has it; `file`, unless empty, is where its pixels can be read.
    void note_image(std::string_view name, std::uint32_t frames, std::string file);
    bool has_image(std::string_view name) const;
    bool knows_image(std::string_view name) const;
    std::uint32_t image_frames(std::string_view name) const;  // 1 for an unknown one
    std::optional<std::string> image_file(std::string_view name) const;
    /// The number under which it is drawn on: from 100 up, and no layer's. None when all are taken.
    std::optional<std::uint8_t> image_target(std::string_view name);
    /// Answers that number, if it had one, which is free again.
    std::optional<std::uint8_t> forget_image(std::string_view name);

    FontStore fonts;

    // ---- layers ----

    /// The program has made it or set something on it.
    bool has_layer(std::uint8_t layer) const;
    LayerState layer_state(std::uint8_t layer) const;
    std::pair<float, float> layer_scroll(std::uint8_t layer) const;
    /// In place of the one on that layer in that room. It goes with the layer.
    void put_map(std::uint8_t layer, std::string room, std::shared_ptr<const TileMap> map);
    /// The last one that was put there for the room or for every room; failing that, for any. Null if there is none.
    std::shared_ptr<const TileMap> map_on(std::uint8_t layer, std::string_view room) const;
    /// The program has put that TILEMAP there, and not in a scene that is over. Its layer may be free since.
    bool was_mounted(std::uint8_t layer, const std::string& room, const std::string& tilemap) const;
    MapTables maps;

    // ---- colours ----

    Palette palette;
    std::atomic<bool> palette_mode{true};  // colours are indices, not 0xAARRGGBB
    /// Sets the colours that a file of the game holds, here and on the screen.
    Result<> read_palette_file(std::string_view file);

private:
    bool repeats(const GfxCommand& command);
    void note_layers(const GfxCommand& command);
    Result<> post(GfxCommand command);
    Result<> open_pending_frame();

    template <class Answer>
    Result<Answer> ask(GfxCommand command, std::string_view what, bool window_may_close = true);
    Result<GfxEvent::ResourceLoaded> ask_for(GfxCommand command, std::string_view what, const std::string& name);
    template <class Request>
    Result<> load(Request request, std::string_view bytes, std::string_view what);
    void note_client(const GfxEvent::Ready& ready);
    void window_opened(std::uint32_t width, std::uint32_t height);

    Program& program;
    const std::shared_ptr<GraphicsBackend> backend;
    AssetCache held_by_client;

    std::atomic<std::uint32_t> frame_depth{0}, deferred_frames{0};
    std::atomic<bool> frame_pending{false};
    std::atomic<bool> window_made{false};
    std::atomic<std::uint32_t> window_width{800}, window_height{600};

    struct KnownImage {
        std::uint32_t frames = 1;
        std::string file;
        bool on_screen = false;
    };
    using Images = std::map<std::pair<std::string, std::string>, KnownImage>;  // by the name in capitals, and as it is
    Images::const_iterator find_image(std::string_view name) const;
    std::string own_spelling(std::string_view name) const;
    KnownImage known_image(std::string_view name) const;

    mutable std::mutex lock;  // guards what follows
    std::optional<std::string> title;
    /// A sprite, a layer or something with a name.
    using Thing = std::tuple<std::optional<std::uint32_t>, std::optional<std::uint8_t>, std::string>;
    std::map<Thing, std::map<std::size_t, std::string>> shown;  // what was last set on each, by the kind of command
    std::map<std::uint8_t, LayerState> layers;
    std::map<std::uint8_t, std::pair<float, float>> scrolls;
    std::set<std::tuple<std::uint8_t, std::string, std::string>> mounted;  // the TILEMAPs, by layer, room and name
    struct ShownMap {
        std::string room;
        std::shared_ptr<const TileMap> map;
    };
    std::map<std::uint8_t, std::vector<ShownMap>> shown_maps;  // the newest first
    std::vector<std::tuple<decltype(layers), decltype(scrolls), decltype(shown_maps), decltype(mounted)>> scenes;
    std::map<std::uint8_t, GfxCommand::SetLayerShader> layer_shaders;
    std::map<std::string, std::shared_ptr<const ShaderInfo>, std::less<>> shaders;
    Images images;
    std::map<std::uint8_t, std::string> image_targets;
};

}  // namespace vorex
