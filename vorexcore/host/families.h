// The rows of each family, which stand at the end of its file. statement.cpp lists them once more.
#pragma once
#include "vorexcore/host/statement.h"

namespace vorex {

extern const std::span<const Statement> image_statements;
extern const std::span<const Statement> put_image_statements;
extern const std::span<const Statement> layer_statements;
extern const std::span<const Statement> tilemap_statements;
extern const std::span<const Statement> map_statements;
extern const std::span<const Statement> layer_boundary_statements;
extern const std::span<const Statement> multiplayer_statements;
extern const std::span<const Statement> pacing_statements;
extern const std::span<const Statement> callback_statements;
extern const std::span<const Statement> state_statements;
extern const std::span<const Statement> saving_statements;
extern const std::span<const Statement> rig_file_statements;
extern const std::span<const Statement> text_statements;
extern const std::span<const Statement> sprite_statements;
extern const std::span<const Statement> boundary_statements;
extern const std::span<const Statement> shape_statements;
extern const std::span<const Statement> polygon_statements;
extern const std::span<const Statement> particle_statements;
extern const std::span<const Statement> screen_statements;
extern const std::span<const Statement> drawing_statements;
extern const std::span<const Statement> gamepad_statements;
extern const std::span<const Statement> playing_statements;
extern const std::span<const Statement> song_statements;
extern const std::span<const Statement> instrument_statements;
extern const std::span<const Statement> video_statements;
extern const std::span<const Statement> purchase_statements;

}  // namespace vorex
