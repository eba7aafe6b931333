// How sprites have moved, for many players who have scrolled their layers by different amounts.
#pragma once
#include <map>
#include <string>
#include <vector>

#include "vorexcore/net/wire/frame.h"

namespace vorex {

/// By how much a player has scrolled each layer; none where they haven't.
using ScrollOffsets = std::map<std::uint8_t, Point2F>;

/// Encoded once. For each player only the places are written anew.
class MovedSprites {
public:
    explicit MovedSprites(GfxCommand::SpriteStateUpdate update);
    SharedMessage seen_from(const ScrollOffsets& offsets) const;

private:
    struct Place {
        std::size_t x_at, y_at;  // in the payload
        std::uint8_t layer;
        float x, y;
    };
    std::vector<Place> places;
    std::string payload;
};

}  // namespace vorex
