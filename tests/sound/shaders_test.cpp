// SHADER blocks, and the WGSL that players get for them.
#include "vorexcore/eval/shaders.h"

#include "sounding_game.h"
#include "tests/support/folders.h"
#include "vorexcore/media/graphics_bus.h"

namespace vorex {
namespace {

using namespace testing;
using Shader = GfxCommand::CreateShader;

std::string block(const std::string& settings, const std::string& lines, const std::string& name = "\"s\"") {
    return "SHADER " + name + '\n' + settings + (settings.empty() ? "" : "\n") + "WHEN DRAWING\n" + lines +
           (lines.empty() ? "" : "\n") + "END WHEN\nEND SHADER";
}

Shader compiled(const std::string& text) {
    TestBasic game;
    EXPECT_EQ(game.run(text), "");
    const auto sent = game.screen->take();
    return sent.empty() ? Shader() : *sent[0].value.get_if<Shader>();
}

/// The lines of the fragment stage before its `return`, each behind a bar.
std::string pixel_code(const Shader& shader) {
    std::istringstream lines(shader.wgsl.substr(shader.wgsl.find("    ", shader.wgsl.find("fs_main"))));
    std::string code;
    for (std::string line; std::getline(lines, line) && !line.starts_with("    return");) code += '|' + line.substr(4);
    return code;
}

/// What a real compiler says of it.
std::string verdict(const Shader& shader) {
    const ScratchFolder folder;
    put_file(folder / "shader", shader.wgsl);
    const std::string command = "NODE_PATH=" + npm_folder() + " node " + source_folder() +
                                "/tests/sound/judge_wgsl.mjs " + (folder / "shader").string() + " > " +
                                (folder / "verdict").string();
    const int status = std::system(command.c_str());
    return (status == 0 ? "" : "refused: ") + file_content(folder / "verdict");
}

TEST(Shaders, SayWhereTheirSettingsStand) {
    const Shader shader =
        compiled(block("USE NUMBER a\nUSE COLOR c\n' note\nUSE NUMBER b DEFAULT 2\nUSE IMAGE Noise DEFAULT 1\n"
                       "USE NUMBER d\nUSE color Tint DEFAULT RGB(1, 0.5, 0)",
                       "SET COLOR = TINT"));
    EXPECT_EQ(record::to_json(shader.param_slots), R"({"A":0,"B":8,"C.A":7,"C.B":6,"C.G":5,"C.R":4,"D":9,)"
                                                   R"("TINT.A":15,"TINT.B":14,"TINT.G":13,"TINT.R":12})");
    EXPECT_EQ(record::to_json(shader.defaults), R"({"B":2.0,"C.A":1.0,"C.B":0.0,"C.G":0.0,"C.R":0.0,)"
                                                R"("TINT.A":1.0,"TINT.B":0.0,"TINT.G":0.5,"TINT.R":1.0})");
    EXPECT_THAT(shader.image_bindings, ElementsAre(FieldsAre("NOISE", 4)));
    EXPECT_THAT(shader.wgsl, HasSubstr("@group(0) @binding(4) var noise_texture: texture_2d<f32>;\n"
                                       "@group(0) @binding(5) var user_image_1_texture: texture_2d<f32>;\n"));
    EXPECT_EQ(pixel_code(shader),
              "|let a = uniforms.params[0].x;|let c = uniforms.params[1];|let b = uniforms.params[2].x;"
              "|let d = uniforms.params[2].y;|let tint = uniforms.params[3];|let balpha_out = tint;");
}

TEST(Shaders, AreTranslatedLineByLine) {
    const std::string image = "|let uv = in.uv;|let IMAGE = textureSample(sprite_texture, sprite_sampler, uv);";
    const Example examples[] = {
        {"", image + "|let balpha_out = IMAGE;"},
        {"SET COLOR = 1 + 2 * 3 / 4 - -(5 - 6)",
         "|let balpha_out = ((1.000000 + ((2.000000 * 3.000000) / 4.000000)) - (-(5.000000 - 6.000000)));"},
        {"SET COLOR = RGB(007, .5, 0.0000001)", "|let balpha_out = vec4<f32>(7.000000, 0.500000, 0.0000001, 1.0);"},
        {"SET COLOR = TIME\nC = Image\nSET COLOR = (c).BGRA\nc = c.r",
         image + "|var c = IMAGE;|let balpha_out = c.bgra;|c = c.r;"},
        {"SET COLOR = screen_size.x",
         "|let SCREEN_SIZE = vec2<f32>(uniforms.screen_width, uniforms.screen_height);"
         "|let balpha_out = SCREEN_SIZE.x;"},
    };
    for (const auto& [lines, expected] : examples) EXPECT_EQ(pixel_code(compiled(block("", lines))), expected);

    std::string long_sum = "SET COLOR = 1";
    for (int i = 0; i < 50'000; ++i) long_sum += "+1";
    EXPECT_THAT(compiled(block("", long_sum)).wgsl.size(), Gt(50'000));
}

TEST(Shaders, ThatAreWrongAreNotSent) {
    const auto many = [](const std::string& kind, int count) {
        std::string lines;
        for (int i = 0; i < count; ++i) lines += "USE " + kind + " s" + std::to_string(i) + '\n';
        return lines;
    };
    const Example examples[] = {
        {block("USE NUMBER loop", ""), "a setting can't be called loop: the graphics chip keeps that name for itself"},
        {block("", "name$ = 1"),
         "a variable can't be called name$: the graphics chip keeps that name for itself. "
         "Call it something else, like my_name |"},
        {block("USE NUMBER a\nUSE IMAGE A", ""), "there are two settings called a"},
        {block("USE IMAGE sprite", ""), "a picture setting can't be called sprite: that name is taken"},
        {block(many("IMAGE", 4) + "USE IMAGE a", ""), "a shader takes up to 4 USE IMAGE settings"},
        {block(many("COLOR", 16) + "USE NUMBER a", ""), "its settings need 65 numbers, and a shader has room for 64"},
        {block("USE COLOR c DEFAULT 0.50", ""),
         "c's DEFAULT is a color, like RGB(1.0, 0.5, 0.0), not the number 0.5 |"},
        {block("USE NUMBER n DEFAULT RGB(1, 1, 1)", ""), "n's DEFAULT is a color, but n is not a USE COLOR"},
        {block("USE NUMBER n", "n = 1"), "n is one of the shader's settings"},
        {block("USE IMAGE p", "x = p"), "p is a picture: read it with SAMPLE(p, uv)"},
        {block("", "x = x"), "there's no x here"},
        {block("", "x = RND(1, 2, y)"), "RND takes 1 or 2 values, RND(x) or RND(x, y), and got 3"},
        {block("", "x = SIN()"), "SIN takes 1 value, SIN(x), and got 0"},
        {block("USE NUMBER n", "x = SAMPLE(n, UV)"), "SAMPLE's first value is the name of a USE IMAGE setting"},
    };
    for (const auto& [text, expected] : examples) {
        TestBasic game;
        EXPECT_THAT(game.run(text), StartsWith("SHADER: Shader compilation failed for 's': " + expected));
        EXPECT_EQ(game.sent(), "");
    }
    TestBasic game;
    game.screen->answers = {GfxEvent::Error{"invalid field accessor in balpha_out.a"}};
    EXPECT_THAT(game.run(block("", "")), AllOf(StartsWith("SHADER: Failed to create shader 's': invalid"),
                                               HasSubstr("| SET COLOR wants a color")));
}

TEST(Shaders, ComeFromTheTextsOfOtherLanguages) {
    TestBasic game;
    EXPECT_TRUE(
        define_shader(*game.context, "a\"b", "\n  USE NUMBER n\nEND SHADER\nx = 1 / 0\nSHADER 2", "vorex.shader"));
    EXPECT_THAT(game.program.graphics->shader_names(), ElementsAre("a\"b"));
    EXPECT_TRUE(define_shader(*game.context, "c", "USE NUMBER", "vorex.shader"));
    EXPECT_THAT(game.last_error().message, HasSubstr("`vorex.shader` line 1, column 11"));
    EXPECT_THAT(game.last_error().hint, Optional(StartsWith("vorex.shader's source is the body of a SHADER block")));
}

TEST(Shaders, PassARealCompiler) {
    const std::string name = R"("a" + CHR$(10) + "b" + CHR$(11) + CHR$(12) + CHR$(13) + "c" + CHR$(133) + "d" + )"
                             R"(CHR$(8232) + "e" + CHR$(0) + CHR$(8233) + "f")";
    const Shader everything =
        compiled(block("USE NUMBER n DEFAULT 1\nUSE COLOR c DEFAULT RGBA(1, 1, 1, 0.5)\nUSE IMAGE p", R"(
a = SIN(TIME) + COS(TICK) + ABS(-n) + MIN(n, 1) + MAX(n, 0.0000001) + CLAMP(n, 0, 1) + FLOOR(n) + FRACT(n)
a = a + LENGTH(SCREEN / SCREEN_SIZE) + DOT(NORMALIZE(VEC3(n, 1, 2)), c.rgb) + POW(n, 2) + SQRT(n)
a = a + STEP(0.5, n) + SMOOTHSTEP(0, 1, n) + RND(n) + RND(UV.x, UV.y)
b = SAMPLE(p, UV + PX(1, 0)) + OWNTEXTURE(VEC2(a, a)) + VEC4(a, a, a, a) + RGB(a, 0, 0)
SET COLOR = MIX(IMAGE, b * RGBA(1, 1, 1, a), n))",
                       name));
    EXPECT_THAT(everything.wgsl, StartsWith("// Shader: a b   c d e  f\n\n"));
    EXPECT_EQ(verdict(everything), "accepted\n");
    EXPECT_EQ(verdict(compiled("SHADER \"plain\"\nEND SHADER")), "accepted\n");
    EXPECT_THAT(verdict(compiled(block("", "SET COLOR = IMAGE + UV"))),
                AllOf(StartsWith("refused: "), HasSubstr("no matching overload for 'operator +")));
}

}  // namespace
}  // namespace vorex
