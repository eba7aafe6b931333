/*
 * Sorts the "!" lines of one function's doc comment: a line sets a flag on the function, passes a
 * check as a description, or declares an error. It is split at its first colon and tried as a flag
 * if no value follows, then as a description; what neither takes is read again whole as a message
 * line. A message goes into the `errors` that the caller hands in, and a tip joins the latest
 * message of the same call, so a tip must come after its message.
 */
#include "vorexbasic/front/doc_tags.h"

#include <algorithm>

#include "vorexerror/ascii.h"
#include "vorexerror/trim.h"

namespace vorex::basic2 {
namespace {

/// Answers false for a tag that isn't one of these.
bool apply_flag(std::string_view name, FunctionDeclaration& function) {
    if (name == "accepts-errors") return function.accepts_errors = true;
    if (name == "accepts-futures") return function.accepts_futures = true;
    if (name == "passes-on") return function.passes_on = true;
    if (name == "value") make_value_function(function);
    return name == "value" || name == "internal";
}

bool apply_description(std::string_view name, std::string_view value, std::uint32_t line,
                       FunctionDeclaration& function) {
    constexpr std::string_view need_text[] = {"category", "status", "since", "returns", "example"};
    if (std::ranges::count(need_text, name) > 0) {
        if (value.empty()) fail_at(line, "doc-tag-empty", {{"tag", name}});
        return true;
    }
    // The space is part of the prefix: a bare `param` isn't taken here and goes on to be read as a
    // message line.
    if (name.starts_with("param ")) {
        const std::string parameter = small_letters(trim(name.substr(6)));
        if (!value.empty() && std::ranges::count(function.parameters, parameter, &Parameter::name) == 0)
            fail_at(line, "doc-param-unknown", {{"name", function.spelled}, {"param", parameter}});
        return true;
    }
    if (name == "deprecated") function.deprecation = value;
    return name == "deprecated" || name == "see" || name == "label";
}

DeclaredError& declare_error(const MessageLine& read, std::uint32_t line, const FunctionDeclaration& function,
                             ByName<DeclaredError>& errors) {
    if (Messages::builtin().find(read.code)) fail_at(line, "error-code-taken", {{"code", read.code}});
    // An entry that is already there stays as it was, so the error below can name the file and
    // line of the first declaration.
    const auto [entry, is_new] = errors.try_emplace(
        std::string(read.code), DeclaredError{std::string(read.text), {}, function.name, function.file, line});
    DeclaredError& error = entry->second;
    if (!is_new)
        fail_at(line, "error-declared-twice", {{"code", read.code}, {"opened", error.line}, {"file", error.file}});
    return error;
}

}  // namespace

void apply_doc_tags(std::span<const DocTag> tags, FunctionDeclaration& function, ByName<DeclaredError>& errors) {
    DeclaredError* latest = nullptr;
    for (const auto& [text, line] : tags) {
        const std::size_t colon = text.find(':');
        const std::string_view name = trim(text.substr(0, colon));
        const std::string_view value = colon == text.npos ? "" : trim(text.substr(colon + 1));
        // A flag with a value, such as `passes-on: x`, is no flag: the descriptions don't know it
        // either, so it is read as a message line.
        if ((value.empty() && apply_flag(name, function)) || apply_description(name, value, line, function)) continue;

        const MessageLine read = read_message_line(text);
        if (read.kind == MessageLine::Kind::message) {
            latest = &declare_error(read, line, function, errors);
        } else if (read.kind == MessageLine::Kind::tip) {
            if (!latest) fail_at(line, "error-tip-without-message");
            latest->tip = read.text;
        } else {
            fail_at(line, "error-tag-shape");
        }
    }
}

}  // namespace vorex::basic2
