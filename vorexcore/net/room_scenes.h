// What the host has put on the screen layers of each room, for players who come later.
#pragma once
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <span>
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
    /// What takes a player's screen from one room to another. What both have alike is left alone.
    std::vector<GfxCommand> changes(const std::string& from, const std::string& to) const;
    /// The same within one room at the end of a scene, which had these records and has made these layers.
    std::vector<GfxCommand> changes_since(const RoomScenes& ended, std::span<const std::uint8_t> made,
                                          const std::string& room) const;
    LayerState settings(const std::string& room, std::uint8_t layer) const;
    std::shared_ptr<const TileMap> map(const std::string& room, std::uint8_t layer) const;

    void clear() { rooms.clear(); }
    // BEGIN SCENE and END SCENE. The end of a FAST scene puts nothing back: only the layers that it made go.
    void push(bool fast);
    RoomScenes pop(std::span<const std::uint8_t> made);  // gives the records as they were until then

private:
    struct Layer {
        std::optional<GfxCommand::CreateLayer> made;
        std::optional<GfxCommand::CreateTilemap> map;
        std::shared_ptr<const TileMap> cells;  // the same map with its texts
        LayerState settings;
        std::optional<GfxCommand::SetLayerShader> shader;
        std::optional<GfxCommand::UpdateLayerShaderParams> shader_params;
        std::uint64_t filled = 0, changed = 0;  // which command last made it or changed its map, and last touched it

        void record(const GfxCommand& command, std::uint64_t number);
        /// What makes it of the layer that a screen shows.
        void add_commands(std::uint8_t id, const Layer& shown, std::vector<GfxCommand>& commands) const;
    };
    using Scene = std::map<std::uint8_t, Layer>;
    Scene scene(const std::string& room) const;
    static std::vector<GfxCommand> transition(Scene shown, Scene next);
    const Layer* find(std::string_view room, std::uint8_t layer) const;
    std::vector<Layer*> to_change(const std::string& room, std::uint8_t layer);

    using Rooms = std::map<std::string, Scene, std::less<>>;
    struct Begun {
        std::optional<Rooms> rooms;  // none: FAST
        std::uint64_t changes_made;
    };
    Rooms rooms;
    std::vector<Begun> stack;
    std::uint64_t changes_made = 0;
};

}  // namespace vorex
