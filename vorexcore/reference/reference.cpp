#include "vorexcore/reference/reference.h"

#include <map>
#include <stdexcept>

#include "vorexerror/ascii.h"
#include "vorexerror/trim.h"
#include "vorexrecord/json.h"

namespace vorex::reference {
namespace {

using record::Json;

/// Null unless the value is an object with a member of this name and kind.
template <class T>
const T* member(const Json& value, const std::string& name) {
    const auto* members = value.value.get_if<std::map<std::string, Json>>();
    if (!members) return nullptr;
    const auto found = members->find(name);
    return found == members->end() ? nullptr : found->second.value.get_if<T>();
}

std::optional<std::string> text_unless_blank(const Json& element, const std::string& name) {
    const auto* text = member<std::string>(element, name);
    if (!text || trim(*text).empty()) return {};
    return *text;
}

std::vector<std::string> texts(const Json& element, const std::string& name) {
    std::vector<std::string> all;
    if (const auto* items = member<std::vector<Json>>(element, name))
        for (const Json& item : *items)
            if (const auto* text = item.value.get_if<std::string>()) all.push_back(*text);
    return all;
}

std::string key_of(const LanguageReference& reference, std::string_view name) {
    return reference.fold_case ? capital_letters(name) : std::string(name);
}

void add(LanguageReference& reference, const Json& element) {
    const auto* name = member<std::string>(element, "name");
    if (!name) return;
    const std::string key = key_of(reference, *name);
    for (const std::string& alternate : texts(element, "alternates"))
        reference.alternates[capital_letters(alternate)] = key;

    const auto* description = member<std::string>(element, "description");
    reference.keywords[key] = {.name = *name,
                               .category = text_unless_blank(element, "category"),
                               .status = text_unless_blank(element, "status"),
                               .notes = text_unless_blank(element, "notes"),
                               .syntax = text_unless_blank(element, "syntax"),
                               .description = description ? *description : "",
                               .parameters = texts(element, "parameters"),
                               .examples = texts(element, "examples"),
                               .see_also = texts(element, "seeAlso")};
}

}  // namespace

LanguageReference language_reference(std::string_view text, bool fold_case) {
    Json document;
    if (const auto fault = record::read_json(text, document))
        throw std::invalid_argument("a language reference parses: " + *fault);
    LanguageReference reference{.fold_case = fold_case};
    if (const auto* elements = member<std::vector<Json>>(document, "keywords"))
        for (const Json& element : *elements) add(reference, element);
    return reference;
}

const KeywordEntry* language_reference_lookup(const LanguageReference& reference, std::string_view name) {
    auto found = reference.keywords.find(key_of(reference, name));
    if (found == reference.keywords.end())
        if (const auto meant = reference.alternates.find(capital_letters(name)); meant != reference.alternates.end())
            found = reference.keywords.find(meant->second);
    return found == reference.keywords.end() ? nullptr : &found->second;
}

}  // namespace vorex::reference
