// SHADER blocks: read here, turned into WGSL by media/shader.h.
#include "vorexcore/eval/shaders.h"

#include <fmt/format.h>

#include "vorexcore/eval/statement_rules.h"
#include "vorexcore/exec/context.h"
#include "vorexcore/exec/reports.h"
#include "vorexcore/media/graphics_bus.h"
#include "vorexcore/media/shader.h"
#include "vorexcore/value/letters.h"
#include "vorexerror/report.h"

namespace vorex {
namespace {

// ---- reading ----

std::string word(Pair pair) { return upper_case(pair.trimmed()); }

ShaderExpr read_expression(Pair pair);

/// A sum of products, as flat as it was written: a long one mustn't become a deep tree.
ShaderExpr read_sum(Pair pair) {
    ShaderExpr sum{ShaderExpr::chain};
    sum.parts.push_back({ShaderExpr::chain});
    for (const Pair item : pair.children()) {
        if (item.rule() != classic::shader_binop) {
            sum.parts.back().parts.push_back(read_expression(item));
        } else if (item.trimmed() == "*" || item.trimmed() == "/") {
            sum.parts.back().text += item.trimmed();
        } else {
            sum.text += item.trimmed();
            sum.parts.push_back({ShaderExpr::chain});
        }
    }
    return sum;
}

ShaderExpr around(ShaderExpr::Kind kind, std::string text, Pair::Range parts) {
    ShaderExpr made{kind, std::move(text)};
    for (const Pair part : parts)
        if (part.rule() != classic::shader_swizzle) made.parts.push_back(read_expression(part));
    return made;
}

ShaderExpr read_expression(Pair pair) {
    switch (pair.rule()) {
        case classic::number: return {ShaderExpr::number, word(pair)};
        case classic::shader_builtin: return {ShaderExpr::builtin, word(pair)};
        case classic::ident: return {ShaderExpr::name, word(pair)};
        case classic::shader_swizzle_expr:
            return around(ShaderExpr::swizzle, word(pair.find(classic::shader_swizzle)), pair.children());
        case classic::shader_call: {
            const Pair values = pair.find(classic::shader_args);
            return around(ShaderExpr::call, word(pair.child()), values ? values.children() : Pair::Range());
        }
        case classic::shader_expr: {
            const bool is_alone = !pair.find(classic::shader_binop);
            return is_alone ? read_expression(pair.child()) : read_sum(pair);
        }
        case classic::shader_unary:
            if (pair.child().rule() == classic::shader_unary) return around(ShaderExpr::negation, "", pair.children());
    }
    return read_expression(pair.child());
}

ShaderSource::Setting read_setting(Pair use) {
    using Setting = ShaderSource::Setting;
    const std::string kind = word(use.find(classic::shader_param_type));
    Setting setting{word(use.find(classic::ident))};
    if (kind == "COLOR") setting.kind = Setting::color;
    if (kind == "IMAGE") setting.kind = Setting::image;
    const Pair preset = use.find(classic::shader_default_value);
    if (!preset) return setting;
    const Pair color = preset.find(classic::shader_color_literal);
    for (const Pair number : (color ? color : preset).children())
        setting.preset.push_back(parse_float(number.text()).value_or(0));
    if (color) setting.preset.resize(4, 1);
    return setting;
}

ShaderSource read_shader(Pair block) {
    ShaderSource source;
    const Pair body = block.find(classic::shader_body);
    for (const Pair use : body.children())
        if (use.rule() == classic::shader_use) source.settings.push_back(read_setting(use));
    const Pair when = body.find(classic::shader_when);
    if (!when) return source;
    for (const Pair line : when.find(classic::shader_stmts).children()) {
        if (line.rule() != classic::shader_stmt_line) continue;
        source.lines.push_back({.value = read_expression(line.child().find(classic::shader_expr))});
        if (const Pair variable = line.child().find(classic::ident)) source.lines.back().variable = word(variable);
    }
    return source;
}

// ---- defining ----

/// Which tip fits what the client's compiler said.
std::size_t tip_for(std::string_view refusal) {
    const auto says = [&](std::string_view words) { return refusal.find(words) != refusal.npos; };
    if (says("inconsistent type passed as argument")) return 0;
    if (says("can't work with")) return 1;
    if (says("invalid field accessor")) return says("balpha_out.a") ? 2 : 3;
    return 4;
}

void install(ExecContext& context, const std::string& name, const ShaderSource& source) {
    auto compiled = compile_shader(name, source);
    if (!compiled) return context.report(Report::shader_compile_failed, {name, compiled.error()});
    if (const auto made = context.program.graphics->create_shader(*std::move(compiled)); !made)
        context.report(Report::shader_refused, {name, made.error()}, tip_for(made.error()));
}

struct ShaderBlock : StmtDetail {
    explicit ShaderBlock(ShaderSource source) : source(std::move(source)) {}
    const ShaderSource source;
};

// args are the name.
void run_shader(const Stmt& s, ExecContext& c) {
    const std::string name = display(s.args[0].eval(c));
    if (!c.stopped()) install(c, name, static_cast<const ShaderBlock&>(*s.detail).source);
}

void build_shader(Pair pair, Stmt& made, Builder& b) {
    made.args.push_back(title_node(b.expression(pair.child())));
    made.detail = std::make_shared<ShaderBlock>(read_shader(pair));
    made.run = run_shader;
}

constexpr StatementRule rules[] = {{classic::shader_def, build_shader}};

}  // namespace

const std::span<const StatementRule> shader_statements = rules;

Result<> define_shader(ExecContext& context, std::string name, std::string_view source, std::string_view function) {
    const std::string text = fmt::format("SHADER \"\"\n{}\nEND SHADER\n", source);
    const ParsedText parsed = classic_grammar().parse(classic::program, text);
    if (!parsed) {
        std::vector<LineOrigin> origins;  // the author counts lines without the one that was put in front
        for (std::uint64_t line = 0; line < parsed.error().line; ++line) origins.push_back({function, line});
        context.report(Report::shader_source_unreadable, {format_parse_error(parsed.error().text, origins), function});
        return {};
    }
    Pair block = parsed.pair();
    while (block && block.rule() != classic::shader_def) block = block.child();
    if (!block) return failure(Report::shader_source_not_one, {function});
    install(context, name, read_shader(block));
    return {};
}

}  // namespace vorex
