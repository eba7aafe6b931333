// What a player sees, by the messages that their client gets.
#pragma once
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "vorexcore/media/layer_state.h"
#include "vorexcore/net/wire/outbox.h"
#include "vorexcore/world/basics.h"
#include "vorexgfx-protocol/commands.h"

namespace vorex {

/// Does with sprites and layers what a player's client does. Whatever a message leaves out stays as it was. A scene
/// begins on blank layers and ends with those from before it, and a layer that is freed takes its sprites along.
class Screen {
public:
    explicit Screen(std::shared_ptr<Outbox> outbox) : outbox(std::move(outbox)) {}

    /// Takes in what has been sent by now.
    void read();
    bool in_scene() const { return !scenes.empty(); }

    // One line for each thing that shows something, with places as if nothing were scrolled.
    std::string picture() const { return sprites() + layers(); }
    std::string sprites() const;
    std::string layers() const;

private:
    struct Sprite {
        float x = 0, y = 0;
        std::uint8_t layer = 0;
        std::string texture;
        Point2F scale{1, 1};
        std::optional<Point2F> size;  // in pixels, whatever the picture and until the next scale
        std::map<std::string_view, std::string> look = usual_look();  // all else that messages say, as JSON
    };
    struct Layer {
        std::optional<GfxCommand::CreateLayer> made;
        std::optional<GfxCommand::CreateTilemap> map;
        LayerState settings;
        std::string drawn;  // by the player's own program
        std::optional<GfxCommand::SetLayerShader> shader;
        Point2F scroll{0, 0};
    };
    using Layers = std::map<std::uint8_t, Layer>;
    struct Checkpoint {
        Layers layers;
        bool has_pixels;
    };

    static std::map<std::string_view, std::string> usual_look();
    template <class Message>
    static void take_look(Sprite& sprite, const Message& from);
    void show(const GfxCommand& command);
    bool show_sprite(const GfxCommand& command);
    void show_layer(const GfxCommand& command);
    void return_from_scene();
    Point2F size_of(const Sprite& sprite) const;

    const std::shared_ptr<Outbox> outbox;
    std::map<SpriteId, Sprite> all_sprites;
    std::map<std::string, Point2F> images;  // their sizes
    Layers all_layers;
    std::vector<Checkpoint> scenes;
};

}  // namespace vorex
