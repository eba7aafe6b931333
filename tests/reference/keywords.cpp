// Holds keywords.json to itself and to the rows of the code.
#include <gmock/gmock.h>

#include <map>
#include <set>

#include "tests/reference/entries.h"
#include "vorexcore/builtins/pseudo_variables.h"
#include "vorexcore/ops/operation.h"
#include "vorexcore/reference/call_forms.h"

extern const std::string_view keywords_file;

namespace vorex::reference {
namespace {

TEST(Keywords, AreCompleteAndStandOnce) {
    const std::vector<KeywordEntry> entries = all_entries();
    std::size_t written = 0;
    // Counts entries in the raw text, because a name that stands twice leaves only one entry in
    // the map and would go unseen there. It depends on the layout of the file: each entry begins
    // on its own line, with four spaces and its name first.
    for (std::size_t at = 0; (at = keywords_file.find("\n    {\"name\":", at + 1)) != keywords_file.npos;) ++written;
    EXPECT_EQ(written, entries.size());

    std::set<std::string> descriptions;
    std::map<std::string, int> categories;
    for (const KeywordEntry& entry : entries) {
        SCOPED_TRACE(entry.name);
        ++categories[entry.category.value_or("")];
        EXPECT_TRUE(entry.syntax && entry.status);
        // The set refuses a text it already has, so two entries with the same description fail
        // here.
        EXPECT_TRUE(!entry.description.empty() && descriptions.insert(entry.description).second);
        EXPECT_EQ(entry.examples.size(), 1u);
        EXPECT_FALSE(entry.see_also.empty());
        // The lookup also finds alternates, so the name is compared as well: a reference to
        // another entry has to use its main name.
        for (const std::string& other : entry.see_also)
            EXPECT_TRUE(other != entry.name && entry_of(other) && entry_of(other)->name == other) << other;
        // A parameter is its name, a dash between spaces and its meaning; the part before the dash
        // has to occur in the syntax.
        for (const std::string& parameter : entry.parameters) {
            EXPECT_THAT(parameter, testing::HasSubstr(" - "));
            EXPECT_THAT(entry.syntax.value_or(""), testing::HasSubstr(parameter.substr(0, parameter.find(" - "))));
        }
    }
    // Both counts are exact and have to be changed along with the file. Entries without a category
    // would count as one more category.
    EXPECT_EQ(entries.size(), 448u);
    EXPECT_EQ(categories.size(), 20u);
    // An alternate that is also the name of an entry would be ambiguous.
    for (const auto& [alternate, key] : language_reference_build().alternates)
        EXPECT_FALSE(language_reference_build().keywords.contains(alternate)) << alternate << " of " << key;
}

TEST(Keywords, HaveEveryRowInItsCategoryAndDoNotRepeatItsText) {
    const LanguageReference as_written = language_reference(keywords_file, true);
    const auto check = [&](std::string_view name, std::string_view text, std::string_view category = {}) {
        const KeywordEntry* entry = language_reference_lookup(as_written, name);
        if (!entry) entry = language_reference_lookup(as_written, name.substr(0, name.find(' ')));  // a GAMEPAD ...
        // Leaves only the lambda, so the remaining rows are still checked.
        ASSERT_TRUE(entry) << name;
        EXPECT_NE(entry->description, text) << name;
        if (!category.empty()) { EXPECT_EQ(entry->category, category) << name; }
    };
    for (const Builtin* builtin : all_builtins()) check(builtin->name, builtin->gives, builtin->category);
    for (const PseudoVariable* variable : all_pseudo_variables()) check(variable->name, variable->gives);
    for (const ops::OpSpec& operation : ops::op_table()) check(operation.statement(), operation.doc);
}

// Vorex BASIC 2 declares a builtin as its syntax has it, so a slip there would refuse calls that the builtin takes.
TEST(Keywords, GiveEachBuiltinTheParametersOfItsRow) {
    for (const Builtin* builtin : all_builtins()) {
        if (builtin->name == "RANDOMIZE") continue;  // its entry is the statement's
        // Builds the form that the syntax line should give. Names such as s, start and length?
        // make three parameters, two of them required.
        std::optional<CallForm> of_row = CallForm();
        for (const std::string& name : builtin->parameter_names()) {
            of_row->names.push_back(snake_case_name(name.substr(0, name.find('?'))));
            of_row->required += !name.ends_with('?');
        }
        // A row that takes any number of arguments has no fixed form, and call_form gives none for
        // such a syntax either.
        if (builtin->parameters.ends_with("...")) of_row.reset();
        const KeywordEntry* entry = entry_of(builtin->name);
        ASSERT_TRUE(entry && entry->syntax) << builtin->name;
        EXPECT_TRUE(call_form(*entry->syntax) == of_row) << *entry->syntax << " against " << builtin->parameters;
    }
}

}  // namespace
}  // namespace vorex::reference
