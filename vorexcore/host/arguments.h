// What statements make of the values that they are given, and how they refuse them: alike in every language.
#pragma once
#include <cstdint>
#include <initializer_list>
#include <memory>
#include <optional>
#include <string_view>

#include "vorexcore/exec/context.h"
#include "vorexcore/value/value.h"
#include "vorexcore/world/basics.h"

namespace vorex {

struct ShaderInfo;

// Sizes, numbers of things and scales. A FLOAT is cut to what fits, an INTEGER gives its low 32 bits, and everything
// else, texts too, is 0.
std::uint32_t to_unsigned32(const GameValue& value);
std::int32_t to_signed32(const GameValue& value);
float to_float32(const GameValue& value);
/// A part of a coordinate as a pixel.
std::int32_t to_pixel(double part);

// Each reports under the statement's name what is no such thing, and gives nothing.
std::optional<Point> expect_coordinate(const GameValue& value, std::string_view statement, ExecContext& context);
/// The number of a sprite, a layer or the like (`what`), from 0 to `most`: any other would name the wrong one.
std::optional<std::uint32_t> expect_number(const GameValue& value, std::string_view what, std::uint32_t most,
                                           std::string_view statement, ExecContext& context);
std::optional<SpriteId> expect_sprite_number(const GameValue& value, std::string_view statement, ExecContext& context);
std::optional<std::uint8_t> expect_layer_number(const GameValue& value, std::string_view statement,
                                                ExecContext& context);

// Each reports under the statement's name what stands against it, and answers false.
/// Places, speeds, scales and corners reach the players as 32-bit floats, and none may become infinite on the way.
bool fit_floats(std::initializer_list<double> numbers, std::string_view statement, ExecContext& context);
bool require_sprite(SpriteId sprite, std::string_view statement, ExecContext& context);
/// A program on the server side of a multiplayer game knows no images and may name any.
bool require_image(std::string_view image, std::string_view statement, ExecContext& context);
/// The shader of exactly that name; null after a report.
std::shared_ptr<const ShaderInfo> require_shader(std::string_view shader, std::string_view statement,
                                                 ExecContext& context);

/// The program runs on the server side of a multiplayer game.
inline bool on_game_server(const Program& program) { return program.net && program.server_side; }

}  // namespace vorex
