// keywords.json leaves out what a row of the code says already; here the two are put together.
#include <fmt/format.h>

#include "vorexcore/builtins/pseudo_variables.h"
#include "vorexcore/ops/operation.h"
#include "vorexcore/reference/reference.h"

extern const std::string_view keywords_file;

namespace vorex::reference {
namespace {

/// Null if there is no entry of just that name.
KeywordEntry* entry_of(LanguageReference& reference, std::string_view name) {
    const auto found = reference.keywords.find(std::string(name));
    return found == reference.keywords.end() ? nullptr : &found->second;
}

void describe(KeywordEntry* entry, std::string_view text) {
    if (entry && entry->description.empty()) entry->description = text;
}

void describe_parameters(KeywordEntry& entry, const ops::OpSpec& operation) {
    for (std::string& parameter : entry.parameters) {
        if (parameter.find(" - ") != parameter.npos) continue;
        if (const auto place = operation.find(parameter.substr(0, parameter.find('$'))))
            parameter += fmt::format(" - {}", operation.parameters[*place].doc);
    }
}

LanguageReference put_together() {
    LanguageReference reference = language_reference(keywords_file, true);
    for (const ops::OpSpec& operation : ops::op_table())
        if (KeywordEntry* entry = entry_of(reference, operation.statement())) {
            describe(entry, operation.doc);
            describe_parameters(*entry, operation);
        }
    for (const Builtin* builtin : all_builtins()) describe(entry_of(reference, builtin->name), builtin->gives);
    for (const PseudoVariable* variable : all_pseudo_variables()) {
        // Where a statement has the variable's name, that has the plain entry.
        KeywordEntry* apart = entry_of(reference, fmt::format("{} (OBJECT)", variable->name));
        describe(apart ? apart : entry_of(reference, variable->name), variable->gives);
    }
    return reference;
}

}  // namespace

const LanguageReference& language_reference_build() {
    static const LanguageReference reference = put_together();
    return reference;
}

}  // namespace vorex::reference
