// What the host has put on the screen layers of each room, for players who come later.
#pragma once
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "vorexcore/media/layer_state.h"
#include "vorexcore/media/tile_map.h"
#include "vorexgfx-protocol/commands.h"

namespace vorex {

/// The commands that give a layer these settings.
std::vector<GfxCommand> layer_settings_commands(const LayerState& settings, std::uint8_t layer);

class RoomScenes {
public:
    static constexpr std::string_view everywhere = "_global";

    /// Takes in what a command does to a layer; others change nothing. One for "_global" also changes every room that
    /// has the layer already.
    void record(const std::string& room, const GfxCommand& command);
    /// The map that the commands just recorded have put on the layer, for programs that ask.
    void record_map(const std::string& room, std::uint8_t layer, const std::shared_ptr<const TileMap>& map);

    /// What brings a player's screen to how the room looks. Layers that it has no record of come from "_global".
    std::vector<GfxCommand> items(const std::string& room) const;
    /// What takes a player's screen from one room to another. Layers that both have from "_global" are left alone.
    std::vector<GfxCommand> changes(const std::string& from, const std::string& to) const;
    LayerState settings(const std::string& room, std::uint8_t layer) const;
    std::shared_ptr<const TileMap> map(const std::string& room, std::uint8_t layer) const;

    void clear() { rooms.clear(); }
    // BEGIN SCENE and END SCENE. A FAST scene keeps nothing, and its end puts nothing back.
    void push(bool fast);
    void pop();

private:
    struct Layer {
        std::optional<GfxCommand::CreateLayer> made;
        std::optional<GfxCommand::CreateTilemap> map;
        std::shared_ptr<const TileMap> cells;  // the same map with its texts
        LayerState settings;
        std::optional<GfxCommand::SetLayerShader> shader;
        std::optional<GfxCommand::UpdateLayerShaderParams> shader_params;

        void record(const GfxCommand& command);
        void add_commands(std::uint8_t id, std::vector<GfxCommand>& commands) const;
    };
    using Scene = std::map<std::uint8_t, Layer>;
    Scene scene(const std::string& room) const;
    const Layer* find(std::string_view room, std::uint8_t layer) const;
    std::vector<Layer*> to_change(const std::string& room, std::uint8_t layer);

    std::map<std::string, Scene, std::less<>> rooms;
    std::vector<std::optional<std::map<std::string, Scene, std::less<>>>> stack;
};

}  // namespace vorex
