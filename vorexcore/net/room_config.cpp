#include "vorexcore/net/room_config.h"

#include <fmt/format.h>

#include <cmath>

#include "vorexcore/value/value.h"

namespace vorex {

RoomConfig room_config(const ProjectSettings& settings) {
    RoomConfig config{
        .particles = settings.particles,
        .stream = {settings.stream_keyboard, settings.stream_mouse_position, settings.stream_mouse_buttons},
        .player_data = settings.player_data,
        .host_data = settings.host_data};
    if (settings.max_players) config.max_players = *settings.max_players;
    if (settings.tick_rate) config.tick_rate = *settings.tick_rate;
    return config;
}

/// Takes a number that was written, if it is a whole one in the range.
static bool take(std::optional<double> written, int most, std::uint8_t& to) {
    if (!written) return true;
    if (!(*written >= 1 && *written <= most) || *written != std::trunc(*written)) return false;
    to = static_cast<std::uint8_t>(*written);
    return true;
}

std::variant<RoomConfig, VorexnetFault> validate_vorexnet_block(const VorexnetBlock& block) {
    RoomConfig config{.particles = block.particles, .stream = block.stream};
    if (!take(block.max_players, 255, config.max_players))
        return VorexnetFault{"VOREXNET MAX PLAYERS",
                             display(*block.max_players) + " is not a player count (a whole number, 1-255)",
                             "The default is 4."};
    if (!take(block.tick_rate, 60, config.tick_rate))
        return VorexnetFault{"VOREXNET TICK RATE",
                             display(*block.tick_rate) + " is not a tick rate (a whole number, 1-60)",
                             "The default is 20. This is how often the server broadcasts state, not how fast behaviors "
                             "run — for that, see SET BEHAVIOR RATE."};
    const std::pair<const char*, const std::vector<DataField>*> sections[] = {{"PLAYER DATA", &block.player_data},
                                                                              {"HOST DATA", &block.host_data}};
    for (const auto& [section, fields] : sections)
        for (const DataField& field : *fields)
            if (!parse_field_type(field.type))
                return VorexnetFault{"VOREXNET", fmt::format("{} {} has type {}", section, field.name, field.type),
                                     "A VorexNet data field is INTEGER, FLOAT, STRING or BOOLEAN."};
    config.player_data = block.player_data;
    config.host_data = block.host_data;
    return config;
}

}  // namespace vorex
