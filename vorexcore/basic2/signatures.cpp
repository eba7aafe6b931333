#include "vorexcore/basic2/signatures.h"

#include <fmt/format.h>

#include <algorithm>

#include "vorexcore/basic2/declarations.h"

namespace vorex::basic2 {
namespace {

/// Empty for the kinds that several types can stand for.
std::string_view basic2_type_name(ops::ParamKind kind) {
    using enum ops::ParamKind;
    switch (kind) {
        case Number: return "NUMBER";
        case Text: return "STRING";
        case Coordinate: return "COORDINATE";
        case PointsOrMutation:
        case Mutation:
        case List: return "ARRAY";
        case TrueFalse: return "BOOLEAN";
        case Vector: return "VECTOR";
        case Range: return "RANGE";
        case Function: return "FUNCTION";
        default: return {};
    }
}

std::string typed(std::string name, ops::ParamKind kind) {
    const std::string_view type = basic2_type_name(kind);
    return type.empty() ? name : fmt::format("{} AS {}", name, type);
}

std::span<const ops::OpParam> options_of(const SignedFunction& function) {
    return function.signature.parameters.subspan(function.positional);
}

std::string option_function(const SignedFunction& function, const ops::OpParam& option) {
    const std::string_view word = option.name.substr(0, option.name.find_last_not_of('_') + 1);
    return fmt::format("{}.{}", function.options_namespace, word == "local" ? "unsynced" : word);
}

std::string allow_clause(const SignedFunction& function) {
    return options_of(function).empty() ? "" : fmt::format(" ALLOW({})", function.options_namespace);
}

/// Some that are a yes or no can also say how: `solid` or `solid("box")`.
bool may_be_on(const ops::OpParam& option) {
    constexpr std::string_view or_how[] = {"solid", "seek_first", "auto_bbox"};
    return option.kind == ops::ParamKind::TrueFalse || std::ranges::count(or_how, option.name) > 0;
}

std::string function_lines(const SignedFunction& function) {
    std::vector<std::string> parameters;
    for (const ops::OpParam& parameter : function.signature.parameters) {
        const bool required = parameter.required && parameters.size() < function.positional;
        parameters.push_back(typed(basic2_safe_identifier(parameter.name), parameter.kind) +
                             (required ? "" : " = NULL"));
    }
    std::string lines =
        fmt::format("FUNCTION {}({}){}\n", function.name, fmt::join(parameters, ", "), allow_clause(function));
    for (const ops::OpParam& option : options_of(function))
        lines += fmt::format("FUNCTION {}({})\n", option_function(function, option),
                             may_be_on(option) ? "on = TRUE" : typed("value", option.kind));
    return lines;
}

std::string bind_line(const SignedFunction& function) {
    std::vector<std::string> places;
    for (const ops::OpParam& parameter : function.signature.parameters.first(function.positional))
        places.push_back(basic2_safe_identifier(parameter.name));
    const std::string list = places.empty() ? "" : fmt::format("({})", fmt::join(places, ", "));
    return fmt::format("BIND {} {}{}{}\n", function.keyword, function.name, list, allow_clause(function));
}

}  // namespace

void declare_signed_functions(Engine& engine, const std::vector<SignedFunction>& functions,
                              std::string_view keyword_namespace) {
    std::string text, keywords;
    for (const SignedFunction& function : functions) {
        text += function_lines(function);
        if (!function.keyword.empty()) keywords += bind_line(function);
    }
    text += keyword_namespace.empty() ? keywords
                                      : fmt::format("NAMESPACE {}\n{}END NAMESPACE\n", keyword_namespace, keywords);
    engine.declare_host_source(text);

    for (const SignedFunction& function : functions) {
        engine.attach(function.name, function.code);
        for (const ops::OpParam& option : options_of(function))
            engine.attach_option(option_function(function, option), basic2_safe_identifier(option.name));
    }
}

}  // namespace vorex::basic2
