// The language reference: an entry for each keyword, statement and builtin of Vorex BASIC.
#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace vorex::reference {

struct KeywordEntry {
    std::string name;
    std::optional<std::string> category, status, notes;
    std::optional<std::string> syntax;  // one form a line
    std::string description;
    std::vector<std::string> parameters;  // each is "name - what it is"
    std::vector<std::string> examples, see_also;
};

struct LanguageReference {
    std::unordered_map<std::string, KeywordEntry> keywords;
    std::unordered_map<std::string, std::string> alternates;  // in capitals, with the key of the entry that each means
    bool fold_case = false;                                   // the keys are in capitals
};

/// Reads a document such as keywords.json, and passes over whatever in it has the wrong kind. Of two entries with one
/// name the later counts. Throws if the text is no JSON.
LanguageReference language_reference(std::string_view text, bool fold_case);

/// The reference that the program carries, with the texts that rows of builtins, variables and operations have filled
/// in. It is read at the first call.
const LanguageReference& language_reference_build();

/// By a keyword's name, or by an alternate in any letter case; null if it is neither.
const KeywordEntry* language_reference_lookup(const LanguageReference& reference, std::string_view name);

}  // namespace vorex::reference
