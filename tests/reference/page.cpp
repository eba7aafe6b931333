// docs/reference.md is the reference for people to read.
#include <fmt/format.h>
#include <gmock/gmock.h>

#include "tests/reference/entries.h"
#include "tests/support/folders.h"
#include "tests/support/scratch.h"

namespace vorex::reference {
namespace {

// Part of the page that is compared, so a change of a word here also needs a new copy in docs/.
constexpr std::string_view introduction = R"(# The keywords of Vorex BASIC

Every statement, function and built-in name, by category. [basic.md](basic.md) teaches the language, and
[operations.md](operations.md) has more on the options of statements.

In a syntax line, what stands in `[ ]` may be left out, `|` parts choices, and a name with `$` is a text. The examples
are whole programs for one player, and a test runs them. Their files, such as hero.png and the song "theme", are those of
[tests/reference/game](../tests/reference/game). On the server, what needs a player's screen or speakers is refused.

This page is made from `vorexcore/reference/keywords.json`, by the test that holds it true.
)";

// Builds the part of the page for one entry. Blank lines belong to the strings, and since the page
// is compared byte by byte, each of them counts.
std::string section_of(const KeywordEntry& entry) {
    std::string text =
        fmt::format("\n### {}\n\n```text\n{}\n```\n\n{}\n", entry.name, entry.syntax.value_or(""), entry.description);
    if (entry.notes) text += *entry.notes + "\n";
    if (!entry.parameters.empty()) text += "\n";
    for (const std::string& parameter : entry.parameters) {
        // Without a dash the whole parameter is taken as the name and nothing follows it. With
        // one, "n - x" is split into "n" and " - x", so the dash stays in the text.
        const std::size_t dash = std::min(parameter.find(" - "), parameter.size());
        text += fmt::format("- `{}`{}\n", parameter.substr(0, dash), parameter.substr(dash));
    }
    for (const std::string& example : entry.examples) text += fmt::format("\n```basic\n{}\n```\n", example);
    return text + fmt::format("\nSee also `{}`.\n", fmt::join(entry.see_also, "`, `"));
}

TEST(Keywords, AreListedForAuthors) {
    std::string page(introduction), category;
    for (const KeywordEntry& entry : all_entries()) {
        // A heading is due when the category differs from that of the entry before, which the
        // assignment inside the call remembers. It relies on entries sorted by category; otherwise
        // headings would repeat.
        if (entry.category != category) page += fmt::format("\n## {}\n", category = entry.category.value_or(""));
        page += section_of(entry);
    }
    // If the page differs or can't be matched, the new one is left beside the program and the test
    // fails; docs/ itself is never written.
    if (file_content(source_folder() + "/docs/reference.md") == page) return;
    const std::string path = program_folder() + "/reference.md";
    put_file(path, page);
    ADD_FAILURE() << "The reference has changed: copy " << path << " to docs/.";
}

}  // namespace
}  // namespace vorex::reference
