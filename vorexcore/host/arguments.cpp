#include "vorexcore/host/arguments.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <limits>
#include <string>

#include "vorexcore/exec/reports.h"
#include "vorexcore/media/graphics_bus.h"
#include "vorexcore/value/letters.h"
#include "vorexcore/value/shapes.h"
#include "vorexcore/world/sprite_world.h"

namespace vorex {
namespace {

template <class Number>
Number cut(double value) {
    if (std::isnan(value)) return 0;
    return static_cast<Number>(
        std::clamp(value, double(std::numeric_limits<Number>::min()), double(std::numeric_limits<Number>::max())));
}

template <class Number>
Number to_number(const GameValue& value) {
    if (value.is_integer()) return static_cast<Number>(value.as_integer());
    return value.is_float() ? cut<Number>(value.as_float()) : Number(0);
}

}  // namespace

std::uint32_t to_unsigned32(const GameValue& value) { return to_number<std::uint32_t>(value); }
std::int32_t to_signed32(const GameValue& value) { return to_number<std::int32_t>(value); }
float to_float32(const GameValue& value) { return value.is_number() ? static_cast<float>(value.number()) : 0; }
std::int32_t to_pixel(double part) { return cut<std::int32_t>(part); }

std::optional<Point> expect_coordinate(const GameValue& value, std::string_view statement, ExecContext& context) {
    if (const auto* given = value.get_if<Coordinate>()) {
        const Point place{given->parts.at(0), given->parts.at(1)};
        return fit_floats({place.x, place.y}, statement, context) ? std::optional(place) : std::nullopt;
    }
    context.report(statement, Report::coordinate_expected, {kind_name(value)}, 1);
    return {};
}

std::optional<std::uint32_t> expect_number(const GameValue& value, std::string_view what, std::uint32_t most,
                                           std::string_view statement, ExecContext& context) {
    if (!value.is_number() || (value.number() > -1 && value.number() < most + 1.0)) return to_unsigned32(value);
    context.report(statement, Report::number_out_of_range, {what, value, most});
    return {};
}

std::optional<SpriteId> expect_sprite_number(const GameValue& value, std::string_view statement, ExecContext& context) {
    return expect_number(value, "sprite", std::numeric_limits<SpriteId>::max(), statement, context);
}

std::optional<std::uint8_t> expect_layer_number(const GameValue& value, std::string_view statement,
                                                ExecContext& context) {
    if (value.is_number() && value.number() < 0) return 0;
    return expect_number(value, "layer", 255, statement, context);
}

bool fit_floats(std::initializer_list<double> numbers, std::string_view statement, ExecContext& context) {
    for (const double number : numbers) {
        if (std::abs(number) <= std::numeric_limits<float>::max()) continue;
        context.report(statement,
                       worded(Report::number_out_of_range, {"the number", fmt::to_string(number), ""}).message,
                       "Places, speeds, scales and corners lie between -3.4e38 and 3.4e38.");
        return false;
    }
    return true;
}

bool require_sprite(SpriteId sprite, std::string_view statement, ExecContext& context) {
    if (context.program.world->is_enabled(sprite)) return true;
    context.report(statement, Report::sprite_not_enabled, {sprite});
    return false;
}

bool require_image(std::string_view image, std::string_view statement, ExecContext& context) {
    if (image.empty() || on_game_server(context.program) || context.program.world->image_size(image)) return true;
    context.report(statement, Report::image_missing, {image});
    return false;
}

std::shared_ptr<const ShaderInfo> require_shader(std::string_view shader, std::string_view statement,
                                                 ExecContext& context) {
    const GraphicsBus& bus = *context.program.graphics;
    if (auto found = bus.shader(shader)) return found;
    const std::vector<std::string> names = bus.shader_names();
    const auto alike = std::ranges::find(names, upper_case(shader), upper_case);
    if (alike != names.end())
        context.report(statement, Report::shader_missing, {shader, names, *alike}, 1);
    else
        context.report(statement, Report::shader_missing, {shader, names}, names.empty() ? 2 : 0);
    return nullptr;
}

}  // namespace vorex
