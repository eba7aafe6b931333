// Games that chance has made up, and what their players see.
#pragma once
#include <map>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "party.h"
#include "screen.h"

namespace vorex {

/// What one of the programs does: the host's (0), or a player's (1 or 2).
struct Deed {
    int program;
    std::string text;
    /// A player can stay in a scene, which begins with this text, while others go on.
    enum Stay : std::uint8_t { none, begins, ends } stay = none;
};

/// Behaviours, patterns and a shader for all programs.
extern const std::string_view motions;
std::vector<Deed> make_up_game(unsigned seed);

/// A game that has been played. The second player has gone in the midst of it and come back.
class PlayedGame {
public:
    explicit PlayedGame(const std::vector<Deed>& deeds);

    /// What an old player sees, and what somebody sees who has come just now: only sprites while the player is in a
    /// scene.
    std::pair<std::string, std::string> pictures(int old);
    /// The player comes out of the scene in which they are, if any.
    void end_stay(int program);

private:
    void enter(int slot);
    void read();

    Party party;
    const std::size_t leaving;  // the step that ends a stay
    std::map<int, std::uint64_t> stays;
    std::map<int, Screen> screens;
    int players = 0;
};

}  // namespace vorex
