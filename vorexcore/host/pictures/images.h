// What statements about images and about layers have in common.
#pragma once
#include <cstdlib>
#include <optional>
#include <span>

#include "vorexcore/host/statement.h"
#include "vorexcore/media/image.h"

namespace vorex {

/// A width and a height in pixels; reports one that is negative or too large for a command.
std::optional<ImageSize> expect_size(Call& call, const GameValue& width, const GameValue& height);

inline std::uint32_t pixels_between(std::int32_t one, std::int32_t other) {
    return static_cast<std::uint32_t>(std::abs(std::int64_t(one) - other));
}

/// Disables those of the sprites that the program may change, and leaves the others alone.
void remove_own_sprites(const ExecContext& context, std::span<const SpriteId> sprites);

}  // namespace vorex
