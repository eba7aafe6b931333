#include "vorexcore/host/pictures/shader_settings.h"

#include <algorithm>
#include <array>

#include "vorexcore/media/graphics_bus.h"
#include "vorexcore/value/array.h"
#include "vorexcore/value/letters.h"
#include "vorexcore/value/shapes.h"

namespace vorex {
namespace {

const std::string* declared(const std::vector<std::string>& names, const std::string& in_lower_case) {
    const auto found = std::ranges::find(names, in_lower_case, lower_case);
    return found == names.end() ? nullptr : &*found;
}

/// Red, green, blue and alpha.
std::optional<std::array<float, 4>> color_of(const GameValue& value) {
    std::vector<GameValue> parts;
    if (const auto* place = value.get_if<Coordinate>()) parts.assign(place->parts.begin(), place->parts.end());
    if (const auto* array = value.get_if<Array>()) parts = array->elements();
    if (parts.size() < 3 || parts.size() > 4 || !std::ranges::all_of(parts, &GameValue::is_number)) return {};
    std::array<float, 4> color{0, 0, 0, 1};
    std::ranges::transform(parts, color.begin(), to_float32);
    return color;
}

std::vector<std::string> all_settings(const ShaderInfo& shader) {
    std::vector<std::string> names = shader.parameters;
    names.insert(names.end(), shader.groups.begin(), shader.groups.end());
    names.insert(names.end(), shader.images.begin(), shader.images.end());
    std::ranges::sort(names);
    return names;
}

}  // namespace

std::optional<ShaderParams> read_shader_params(Call& call, std::string_view shader, Name pairs,
                                               std::string_view statement) {
    const auto info = require_shader(shader, statement, call.context);
    if (!info) return {};
    ShaderParams params;
    for (const auto& [written, value] : call.pairs(pairs)) {
        const std::string name = lower_case(written);
        const auto takes = [&](std::string_view what) {
            call.context.report(statement, Report::shader_setting_kind, {shader, name, what, kind_name(value)});
            return std::nullopt;
        };
        if (const std::string* number = declared(info->parameters, name)) {
            if (!value.is_number()) return takes("a number");
            params.numbers[*number] = to_float32(value);
        } else if (const std::string* group = declared(info->groups, name)) {
            const auto color = color_of(value);
            if (!color)
                return takes(
                    "a color: three or four numbers from 0 to 1, red, green, blue and alpha, like (1, 0.5, 0)");
            for (std::size_t i = 0; i < color->size(); ++i) params.numbers[*group + '.' + "RGBA"[i]] = (*color)[i];
        } else if (const std::string* image = declared(info->images, name)) {
            if (!value.is_text()) return takes("a picture's name");
            params.images[*image] = value.text();
        } else {
            const auto names = all_settings(*info);
            call.context.report(statement, Report::shader_setting_unknown, {shader, name, names}, names.empty());
            return {};
        }
    }
    return params;
}

}  // namespace vorex
