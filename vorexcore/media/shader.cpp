#include "vorexcore/media/shader.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <set>

#include "vorexcore/exec/reports.h"
#include "vorexcore/media/shader_words.h"
#include "vorexcore/value/letters.h"

namespace vorex {
namespace {

using Setting = ShaderSource::Setting;

// Clients rely on this layout of the uniforms, and on the numbers of the bindings.
constexpr std::uint32_t most_slots = 64, first_picture_binding = 4;
constexpr std::size_t most_pictures = 4;

constexpr std::string_view uniforms = R"(struct Uniforms {
    time: f32,
    tick: f32,
    screen_width: f32,
    screen_height: f32,
    balpha: f32,
    balpha_pad_a: f32,
    balpha_pad_b: f32,
    balpha_pad_c: f32,
    frame: vec4<f32>,
    params: array<vec4<f32>, 16>,
};

@group(0) @binding(0) var<uniform> uniforms: Uniforms;
@group(0) @binding(1) var sprite_texture: texture_2d<f32>;
@group(0) @binding(2) var sprite_sampler: sampler;
@group(0) @binding(3) var target_texture: texture_2d<f32>;
)";

constexpr std::string_view stages = R"(
struct VertexOutput {
    @builtin(position) position: vec4<f32>,
    @location(0) uv: vec2<f32>,
    @location(1) place: vec2<f32>,
};

@vertex
fn vs_main(@location(0) pos: vec2<f32>, @location(1) uv: vec2<f32>) -> VertexOutput {
    var out: VertexOutput;
    out.position = vec4<f32>(pos, 0.0, 1.0);
    out.uv = uv;
    out.place = pos;
    return out;
}

@fragment
fn fs_main(in: VertexOutput) -> @location(0) vec4<f32> {
)";

constexpr std::string_view ending = "    return vec4<f32>(balpha_out.rgb, balpha_out.a * uniforms.balpha);\n}\n";

/// With blanks for all that ends a comment in WGSL: the rest of the name would be code.
std::string on_one_line(std::string name) {
    for (const std::string_view line_end : {"\n", "\v", "\f", "\r", "\u0085", "\u2028", "\u2029"})
        for (std::size_t at = 0; (at = name.find(line_end, at)) != name.npos;) name.replace(at, line_end.size(), " ");
    std::ranges::replace(name, '\0', ' ');  // WGSL allows it nowhere
    return name;
}

/// With six decimals, or with all that were written.
std::string float_literal(std::string_view written) {
    const std::size_t dot = std::min(written.find('.'), written.size());
    const std::size_t first = std::min(written.find_first_not_of('0'), dot);
    return fmt::format("{:0>1}.{:0<6}", written.substr(first, dot - first),
                       written.substr(std::min(dot + 1, written.size())));
}

std::string let_line(std::string_view name, std::string_view value) {
    return fmt::format("    let {} = {};\n", name, value);
}

Result<> check_name(const std::string& name, std::string_view what) {
    if (!name.starts_with("__") && !name.ends_with('$') && !std::ranges::count(reserved_shader_names, name)) return {};
    std::string_view core = name;
    while (core.starts_with('_')) core.remove_prefix(1);
    while (core.ends_with('$')) core.remove_suffix(1);
    return failure(Report::shader_name_reserved, {what, name, core});
}

class Compiler {
public:
    Result<GfxCommand::CreateShader> compile(std::string name, const ShaderSource& source) {
        for (const Setting& setting : source.settings) TRY(add_setting(setting));
        if (slots > most_slots) return failure(Report::shader_too_many_settings, {slots, most_slots});
        const std::string body = TRY(translate(source.lines));
        made.wgsl = fmt::format("// Shader: {}\n\n{}{}{}{}{}{}{}", on_one_line(name), uniforms, picture_bindings(),
                                stages, builtin_lines(), setting_lines, body, ending);
        made.name = std::move(name);
        return std::move(made);
    }

private:
    // ---- settings ----

    Result<> add_setting(const Setting& setting) {
        const std::string name = lower_case(setting.name);
        TRY(check_name(name, "a setting"));
        if (!settings.insert(name).second) return failure(Report::shader_setting_twice, {name});
        if (setting.kind == Setting::color) return add_color(setting, name);
        if (setting.kind == Setting::image)
            TRY(add_picture(setting, name));
        else
            add_number(setting, name);
        if (setting.preset.size() > 1) return failure(Report::shader_default_color, {name});
        return {};
    }

    void add_number(const Setting& setting, const std::string& name) {
        setting_lines += let_line(name, fmt::format("uniforms.params[{}].{}", slots / 4, "xyzw"[slots % 4]));
        made.param_slots[setting.name] = slots++;
        if (!setting.preset.empty()) made.defaults[setting.name] = static_cast<float>(setting.preset[0]);
    }

    Result<> add_color(const Setting& setting, const std::string& name) {
        if (setting.preset.size() == 1) return failure(Report::shader_color_default_number, {name, setting.preset[0]});
        const std::vector<double> preset = setting.preset.empty() ? std::vector<double>{0, 0, 0, 1} : setting.preset;
        slots = (slots + 3) / 4 * 4;  // a colour is a whole vector
        setting_lines += let_line(name, fmt::format("uniforms.params[{}]", slots / 4));
        for (std::size_t part = 0; part < 4; ++part) {
            const std::string key = setting.name + '.' + "RGBA"[part];
            made.param_slots[key] = slots++;
            made.defaults[key] = static_cast<float>(preset[part]);
        }
        return {};
    }

    Result<> add_picture(const Setting& setting, const std::string& name) {
        if (name == "sprite") return failure(Report::shader_picture_name_taken, {name});
        if (pictures.size() == most_pictures) return failure(Report::shader_too_many_pictures);
        made.image_bindings[setting.name] = first_picture_binding + static_cast<std::uint32_t>(pictures.size());
        pictures.push_back(name);
        return {};
    }

    bool is_picture(const std::string& name) const { return std::ranges::count(pictures, name) > 0; }

    /// Clients bind all four, whether or not the shader has a use for them.
    std::string picture_bindings() const {
        std::string lines;
        for (std::size_t i = 0; i < most_pictures; ++i)
            lines += fmt::format("@group(0) @binding({}) var {}_texture: texture_2d<f32>;\n", first_picture_binding + i,
                                 i < pictures.size() ? pictures[i] : fmt::format("user_image_{}", i));
        return lines;
    }

    // ---- lines ----

    Result<std::string> translate(const std::vector<ShaderSource::Line>& lines) {
        const auto sets_color = [](const ShaderSource::Line& line) { return !line.variable; };
        const auto last_color = std::find_if(lines.rbegin(), lines.rend(), sets_color);
        std::string body;
        for (const ShaderSource::Line& line : lines) {
            const std::set<std::string> used_before = used;
            const std::string value = TRY(translate(line.value));
            if (line.variable)
                body += TRY(assignment(lower_case(*line.variable), value));
            else if (&line == &*last_color)
                body += let_line("balpha_out", value);
            else
                used = used_before;  // an earlier colour leaves no trace
        }
        if (last_color != lines.rend()) return body;
        used.insert("IMAGE");
        return body + let_line("balpha_out", "IMAGE");
    }

    Result<std::string> assignment(const std::string& name, const std::string& value) {
        if (settings.contains(name)) return failure(Report::shader_setting_assigned, {name});
        TRY(check_name(name, "a variable"));
        const bool is_new = variables.insert(name).second;
        return fmt::format("    {}{} = {};\n", is_new ? "var " : "", name, value);
    }

    /// Only what the shader uses is worked out for every pixel.
    std::string builtin_lines() const {
        std::string lines = used.contains("IMAGE") || used.contains("UV") ? let_line("uv", "in.uv") : "";
        for (const ShaderValue& value : shader_values)
            if (used.contains(std::string(value.name))) lines += let_line(value.name, value.wgsl);
        return lines;
    }

    // ---- expressions ----

    Result<std::string> translate(const ShaderExpr& expression) {
        switch (expression.kind) {
            case ShaderExpr::number: return float_literal(expression.text);
            case ShaderExpr::builtin: return *used.insert(expression.text).first;
            case ShaderExpr::name: return translate_name(lower_case(expression.text));
            case ShaderExpr::swizzle: return TRY(translate(expression.parts[0])) + '.' + lower_case(expression.text);
            case ShaderExpr::negation: return "(-" + TRY(translate(expression.parts[0])) + ')';
            case ShaderExpr::chain: return translate_chain(expression);
            case ShaderExpr::call: break;
        }
        return translate_call(expression);
    }

    Result<std::string> translate_name(const std::string& name) const {
        if (is_picture(name)) return failure(Report::shader_picture_as_value, {name});
        if (!settings.contains(name) && !variables.contains(name)) return failure(Report::shader_name_unknown, {name});
        return name;
    }

    Result<std::string> translate_chain(const ShaderExpr& chain) {
        std::string text(chain.text.size(), '(');
        text += TRY(translate(chain.parts[0]));
        for (std::size_t gap = 0; gap < chain.text.size(); ++gap) {
            const std::string right = TRY(translate(chain.parts[gap + 1]));
            text += fmt::format(" {} {})", chain.text[gap], right);
        }
        return text;
    }

    Result<std::string> translate_call(const ShaderExpr& call) {
        const ShaderFunction& function = *std::ranges::find(shader_functions, call.text, &ShaderFunction::name);
        const std::size_t least = function.values, most = least + !function.wgsl_with_more.empty();
        const std::size_t given = call.parts.size();
        if (given < least || given > most) {
            const std::string wanted = least == most ? std::to_string(least) : fmt::format("{} or {}", least, most);
            return failure(Report::shader_argument_count,
                           {function.name, wanted, most == 1 ? "" : "s", function.signature, given});
        }
        std::array<std::string, 4> values;
        for (std::size_t i = 0; i < given; ++i)
            values[i] = TRY(i == 0 && function.name == "SAMPLE" ? picture(call.parts[i]) : translate(call.parts[i]));
        return fmt::format(fmt::runtime(given == least ? function.wgsl : function.wgsl_with_more), values[0], values[1],
                           values[2], values[3]);
    }

    Result<std::string> picture(const ShaderExpr& expression) const {
        std::string name = lower_case(expression.text);
        if (expression.kind == ShaderExpr::name && is_picture(name)) return name;
        return failure(Report::shader_sample_needs_picture);
    }

    GfxCommand::CreateShader made;
    std::uint32_t slots = 0;
    std::string setting_lines;
    std::set<std::string> used;  // built-in values
    // In small letters, as the code has them.
    std::set<std::string> settings, variables;
    std::vector<std::string> pictures;
};

}  // namespace

Result<GfxCommand::CreateShader> compile_shader(std::string name, const ShaderSource& source) {
    return Compiler().compile(std::move(name), source);
}

const GfxCommand::CreateShader& passthrough_shader() {
    static const auto shader = *compile_shader("__vorexbasic_passthrough", {});
    return shader;
}

}  // namespace vorex
