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
#include "vorexcore/net/wire/frame.h"
#include "vorexcore/world/basics.h"
#include "vorexgfx-protocol/commands.h"

namespace vorex {

/// The commands that give a layer these settings.
std::vector<GfxCommand> layer_settings_commands(const LayerState& settings, std::uint8_t layer);

/// A map may have a million cells, so each is written once for all who will ever get it, and nothing here copies one.
class RoomScenes {
    struct Layer;

public:
    static constexpr std::string_view everywhere = "_global";
    using Messages = std::vector<SharedMessage>;
    /// The layers that somebody sees.
    using Scene = std::map<std::uint8_t, Layer>;

    /// Takes in what a command does to a layer, which clients get as that message; others change nothing. One for
    /// "_global" also changes every room that has the layer already.
    void record(const std::string& room, const GfxCommand& command, const SharedMessage& message);
    /// The map that the commands just recorded have put on the layer, for programs that ask.
    void record_map(const std::string& room, std::uint8_t layer, const std::shared_ptr<const TileMap>& map);

    /// How the room looks. Layers that it has no record of come from "_global".
    Scene scene(const std::string& room) const;
    /// What takes a player's screen from one to the other. What both have alike is left alone, with all that the
    /// player's own program has drawn there.
    static Messages transition(Scene shown, Scene next);
    LayerState settings(const std::string& room, std::uint8_t layer) const;
    std::shared_ptr<const TileMap> map(const std::string& room, std::uint8_t layer) const;

    // A player's program can put a shader on a layer, too, which those in the player's room see in place of the host's.
    void wear(ProgramSlot player, const std::string& room, const GfxCommand::SetLayerShader& shader);
    void wear(ProgramSlot player, const GfxCommand::UpdateLayerShaderParams& numbers);
    /// Whose shader is seen on a layer: that player's, or the host's.
    ProgramSlot wearer(std::string_view room, std::uint8_t layer) const;
    /// What players in that room are told after a command that frees a layer: a player who is in no room has put a
    /// shader on the layer in every room, and it outlives the layer of one.
    Messages still_worn(const GfxCommand& command, std::string_view room) const;
    bool has_shaders(ProgramSlot player) const;
    void take_shaders(ProgramSlot player, const std::string& to_room);
    void forget_shaders(ProgramSlot player);

    void clear() { rooms.clear(); }
    // BEGIN SCENE and END SCENE. The end of a FAST scene puts nothing back.
    void push(bool fast);
    void pop();
    /// The maps that this will bring back.
    Messages maps_before_scene() const;

private:
    struct Map {
        SharedMessage message;
        bool wrap_x, wrap_y;
    };
    struct Layer {
        std::optional<GfxCommand::CreateLayer> made;
        std::optional<Map> map;
        std::shared_ptr<const TileMap> cells;  // the same map with its texts
        LayerState settings;
        std::optional<GfxCommand::SetLayerShader> shader;
        std::uint64_t filled = 0, changed = 0;  // which command last made it or changed its map, and last touched it
        std::uint64_t worn = 0;                 // which one put on the shader, if that is a player's

        void record(const GfxCommand& command, const SharedMessage& message, std::uint64_t number);
        /// What makes it of the layer that a screen shows.
        void add_messages(std::uint8_t id, const Layer& shown, Messages& messages) const;
    };
    const Layer* find(std::string_view room, std::uint8_t layer) const;
    std::vector<Layer*> to_change(const std::string& room, std::uint8_t layer);

    struct Worn {
        ProgramSlot player;
        std::string room;
        GfxCommand::SetLayerShader shader;
        std::uint64_t number;
    };

    using Rooms = std::map<std::string, Scene, std::less<>>;
    const Worn* worn(std::string_view room, std::uint8_t layer) const;

    Rooms rooms;
    std::vector<std::optional<Rooms>> stack;  // none: FAST
    std::vector<Worn> shaders;                // of players; the last one of a layer is seen
    std::uint64_t changes_made = 0;
};

}  // namespace vorex
