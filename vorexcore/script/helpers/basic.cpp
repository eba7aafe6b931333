// Texts in Vorex BASIC: statements, and the body of a shader.
#include "vorexcore/eval/shaders.h"
#include "vorexcore/eval/snippets.h"
#include "vorexcore/script/helper.h"
#include "vorexerror/report.h"

namespace vorex::script {
namespace {

using enum ops::ParamKind;

Answer basic(HelperCall& call) {
    const GameValue source = call["source"];
    if (!source.is_text()) return Failure{"vorex.basic(source) takes Vorex BASIC, as text"};
    if (const auto parsed = call.session.snippets->run(source.text(), call.context); !parsed)
        call.context.report("vorex.basic", format_parse_error(parsed.error()),
                            "The text passed to vorex.basic is Vorex BASIC, and it did not parse.");
    return {};
}

Answer shader(HelperCall& call) {
    const auto defined = define_shader(call.context, call.text("name"), call.text("source"), "vorex.shader");
    if (!defined) return Refusal{Refusal::value, defined.error()};
    return {};
}

constexpr ops::OpParam basic_takes[] = {{"source", Value, "Statements, SUBs and FUNCTIONs.", required}};
constexpr ops::OpParam shader_takes[] = {
    {"name", Text, "What sprites and layers know it by.", required},
    {"source", Text, "The body of a SHADER block: USE lines, then WHEN DRAWING ... END WHEN.", required},
};

constexpr Helper rows[] = {
    {takes("basic", basic_takes, "Run Vorex BASIC. Its variables, SUBs and handles stay for the next call."), basic},
    {takes("shader", shader_takes, "Define a shader."), shader, Gives::value, "SHADER"},
};

}  // namespace

std::span<const Helper> basic_helpers() { return rows; }

}  // namespace vorex::script
