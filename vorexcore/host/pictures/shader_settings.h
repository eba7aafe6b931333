// The values that a statement gives to a shader's settings, as graphics commands carry them.
#pragma once
#include <map>
#include <optional>
#include <string>
#include <string_view>

#include "vorexcore/host/statement.h"

namespace vorex {

/// By the names that the shader declares. A colour is four numbers: "Tint.R", "Tint.G", "Tint.B" and "Tint.A".
struct ShaderParams {
    std::map<std::string, float> numbers;
    std::map<std::string, std::string> images;
};

/// The `@name = value` pairs of an argument. Reports under `statement` a shader that isn't there, a setting that it
/// doesn't have and a value of the wrong kind, and gives nothing.
std::optional<ShaderParams> read_shader_params(Call& call, std::string_view shader, Name pairs,
                                               std::string_view statement);

}  // namespace vorex
