// The words of the shader language, and what WGSL has for them.
#pragma once
#include <cstddef>
#include <string_view>

namespace vorex {

// One row turns a call in the shader language into WGSL by pasting text: the values fill the
// numbered places of a template. A row knows no types, so the values have to suit the finished
// expression. The views point into string literals, which last as long as the program, so a row
// can be copied freely.
struct ShaderFunction {
    std::string_view name, signature;
    // How many values wgsl takes. Its places run from {0} to one less than this number, so both
    // have to change together: RGBA has 4 and uses {0} to {3}.
    std::size_t values;
    // SAMPLE pastes its first value into an identifier: SAMPLE(sky, uv) reads sky_texture, so no
    // expression can stand there. In PX, with a frame that spans 0.25 of a texture 256 texels
    // wide, 16 becomes 16 / (0.25 * 256) = 0.25 of the frame. In OWNTEXTURE, a frame from 0.25 to
    // 0.5 of that texture keeps the coordinate between 0.25 + 0.5 / 256 and 0.5 - 0.5 / 256. On an
    // axis where the frame spans the whole texture, the limits are a million either way, which
    // leaves the edges to the sampler.
    std::string_view wgsl;                 // with {0}, {1} and so on for the values
    // Takes the place of wgsl as a whole, so it has to repeat {0}. RND(x) uses the first template;
    // RND(x, y) uses this one, with y as {1}.
    std::string_view wgsl_with_more = {};  // of a function that may take one value more
};

// OWNTEXTURE stays half a texel inside the frame, so that its neighbours on a sprite sheet never bleed in.
inline constexpr ShaderFunction shader_functions[] = {
    {"RGBA", "RGBA(r, g, b, a)", 4, "vec4<f32>({0}, {1}, {2}, {3})"},
    {"RGB", "RGB(r, g, b)", 3, "vec4<f32>({0}, {1}, {2}, 1.0)"},
    {"SIN", "SIN(x)", 1, "sin({0})"},
    {"COS", "COS(x)", 1, "cos({0})"},
    {"ABS", "ABS(x)", 1, "abs({0})"},
    {"MIN", "MIN(a, b)", 2, "min({0}, {1})"},
    {"MAX", "MAX(a, b)", 2, "max({0}, {1})"},
    {"CLAMP", "CLAMP(x, low, high)", 3, "clamp({0}, {1}, {2})"},
    {"FLOOR", "FLOOR(x)", 1, "floor({0})"},
    {"FRACT", "FRACT(x)", 1, "fract({0})"},
    {"MIX", "MIX(a, b, t)", 3, "mix({0}, {1}, {2})"},
    {"SAMPLE", "SAMPLE(picture, uv)", 2, "textureSample({0}_texture, sprite_sampler, {1})"},
    {"PX", "PX(x, y)", 2, "(vec2<f32>({0}, {1}) / (uniforms.frame.zw * vec2<f32>(textureDimensions(sprite_texture))))"},
    {"VEC2", "VEC2(x, y)", 2, "vec2<f32>({0}, {1})"},
    {"VEC3", "VEC3(x, y, z)", 3, "vec3<f32>({0}, {1}, {2})"},
    {"VEC4", "VEC4(x, y, z, w)", 4, "vec4<f32>({0}, {1}, {2}, {3})"},
    {"LENGTH", "LENGTH(v)", 1, "length({0})"},
    {"NORMALIZE", "NORMALIZE(v)", 1, "normalize({0})"},
    {"DOT", "DOT(a, b)", 2, "dot({0}, {1})"},
    {"POW", "POW(x, y)", 2, "pow({0}, {1})"},
    {"SQRT", "SQRT(x)", 1, "sqrt({0})"},
    {"STEP", "STEP(edge, x)", 2, "step({0}, {1})"},
    {"SMOOTHSTEP", "SMOOTHSTEP(low, high, x)", 3, "smoothstep({0}, {1}, {2})"},
    {"OWNTEXTURE", "OWNTEXTURE(uv)", 1,
     "textureSample(sprite_texture, sprite_sampler, clamp(uniforms.frame.xy + ({0}) * uniforms.frame.zw, "
     "select(vec2<f32>(-1.0e6), uniforms.frame.xy + (0.5 / vec2<f32>(textureDimensions(sprite_texture))), "
     "(uniforms.frame.zw < vec2<f32>(1.0))), "
     "select(vec2<f32>(1.0e6), uniforms.frame.xy + uniforms.frame.zw - (0.5 / "
     "vec2<f32>(textureDimensions(sprite_texture))), "
     "(uniforms.frame.zw < vec2<f32>(1.0)))))"},
    {"RND", "RND(x) or RND(x, y)", 1, "fract(sin({0} * 78.233) * 43758.5453)",
     "fract(sin({0} * 12.9898 + {1} * 78.233) * 43758.5453)"},
};

struct ShaderValue {
    std::string_view name, wgsl;
};

// The expressions can only be pasted where the names in them, such as uv, in and uniforms, are in
// scope. UV undoes the sprite sheet: in a frame that starts at 0.25 and is 0.25 wide, a uv of
// 0.375 gives (0.375 - 0.25) / 0.25 = 0.5. SCREEN turns the range from -1 to 1 into pixels and
// flips y: on a screen of 800 by 600, a place of (0.5, 0.5) gives (600, 150).
inline constexpr ShaderValue shader_values[] = {
    {"IMAGE", "textureSample(sprite_texture, sprite_sampler, uv)"},
    {"UV", "(uv - uniforms.frame.xy) / uniforms.frame.zw"},
    {"TIME", "uniforms.time"},
    {"TICK", "uniforms.tick"},
    {"SCREEN_SIZE", "vec2<f32>(uniforms.screen_width, uniforms.screen_height)"},
    {"SCREEN",
     "vec2<f32>((in.place.x + 1.0) * 0.5 * uniforms.screen_width, "
     "(1.0 - in.place.y) * 0.5 * uniforms.screen_height)"},
};

/// What no setting or variable may be called.
// clang-format off
inline constexpr std::string_view reserved_shader_names[] = {
    // The code that we write uses these.
    "uv", "in", "uniforms", "balpha_out", "sprite_texture", "sprite_sampler", "f32", "vec2", "vec3", "vec4",
    // Keywords of WGSL.
    "alias", "break", "case", "const", "const_assert", "continue", "continuing", "default", "diagnostic", "discard",
    "else", "enable", "false", "fn", "for", "if", "let", "loop", "override", "requires", "return", "struct", "switch",
    "true", "var", "while",
    // Words that WGSL keeps for later.
    "null", "self", "abstract", "active", "alignas", "alignof", "as", "asm", "asm_fragment", "async", "attribute",
    "auto", "await", "become", "cast", "catch", "class", "co_await", "co_return", "co_yield", "coherent",
    "column_major", "common", "compile", "compile_fragment", "concept", "const_cast", "consteval", "constexpr",
    "constinit", "crate", "debugger", "decltype", "delete", "demote", "demote_to_helper", "do", "dynamic_cast",
    "enum", "explicit", "export", "extends", "extern", "external", "fallthrough", "filter", "final", "finally",
    "friend", "from", "fxgroup", "get", "goto", "groupshared", "highp", "impl", "implements", "import", "inline",
    "instanceof", "interface", "layout", "lowp", "macro", "macro_rules", "match", "mediump", "meta", "mod", "module",
    "move", "mut", "mutable", "namespace", "new", "nil", "noexcept", "noinline", "nointerpolation", "non_coherent",
    "noncoherent", "noperspective", "nullptr", "of", "operator", "package", "packoffset", "partition", "pass",
    "patch", "pixelfragment", "precise", "precision", "premerge", "priv", "protected", "pub", "public", "readonly",
    "ref", "regardless", "register", "reinterpret_cast", "require", "resource", "restrict", "set", "shared", "sizeof",
    "smooth", "snorm", "static", "static_assert", "static_cast", "std", "subroutine", "super", "target", "template",
    "this", "thread_local", "throw", "trait", "try", "type", "typedef", "typeid", "typename", "typeof", "union",
    "unless", "unorm", "unsafe", "unsized", "use", "using", "varying", "virtual", "volatile", "wgsl", "where", "with",
    "writeonly", "yield",
};
// clang-format on

}  // namespace vorex
