// What a game declares for its players, in a VOREXNET block or in vorexnet.json.
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "vorexcore/records/outbound.h"
#include "vorexcore/records/settings.h"

namespace vorex {

struct RoomConfig {
    std::string name = "default";
    std::uint8_t max_players = 4;  // the host included
    std::uint8_t tick_rate = 20;   // how often a second changes of shared data are sent
    bool particles = false;        // particles are everybody's
    InputSnapshot stream;          // the input that clients are asked for
    std::vector<DataField> player_data, host_data;
};
RoomConfig room_config(const ProjectSettings& settings);

/// The block as it stands in the program, unchecked.
struct VorexnetBlock {
    std::optional<double> max_players, tick_rate;
    bool particles = false;
    InputSnapshot stream;
    std::vector<DataField> player_data, host_data;
};
struct VorexnetFault {
    std::string statement, message, hint;
};
/// The first fault counts.
std::variant<RoomConfig, VorexnetFault> validate_vorexnet_block(const VorexnetBlock& block);

}  // namespace vorex
