// The last step of the start: who takes the money for what the game sells.
#pragma once
#include <string_view>

namespace vorex {

struct ServerState;

/// With Stripe if the server has its keys, and else with the mock. A game without a catalogue has no shop.
void open_shop(ServerState& state, std::string_view stripe_url);

}  // namespace vorex
