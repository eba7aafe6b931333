// The built-in reference, for tests that go through all of it.
#pragma once
#include <algorithm>
#include <tuple>
#include <vector>

#include "vorexcore/reference/reference.h"

namespace vorex::reference {

/// By category, and then by name.
inline std::vector<KeywordEntry> all_entries() {
    std::vector<KeywordEntry> entries;
    for (const auto& [key, entry] : language_reference_build().keywords) entries.push_back(entry);
    std::ranges::sort(entries, {}, [](const KeywordEntry& entry) { return std::tie(entry.category, entry.name); });
    return entries;
}

inline const KeywordEntry* entry_of(std::string_view name) {
    return language_reference_lookup(language_reference_build(), name);
}

}  // namespace vorex::reference
