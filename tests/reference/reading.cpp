// The reader of a reference, and of a syntax line.
#include <gmock/gmock.h>

#include "vorexcore/reference/call_forms.h"
#include "vorexcore/reference/reference.h"

namespace vorex::reference {
namespace {

using testing::ElementsAre;

// Two usable entries among broken ones. SUB stands twice, both entries claim the alternate "both",
// and SUB claims the name of Abs, so that the tests can tell who wins.
constexpr std::string_view document = R"({"keywords": [
    {"name": "Abs", "category": " Math ", "alternates": ["Absolute", 5, "both"], "parameters": ["n - x", null, "m - y"]},
    {"name": "SUB", "description": "first", "alternates": ["BOTH", "abs"]},
    "no entry", {"name": 7}, {"description": "no name"},
    {"name": "SUB", "description": "second", "category": " \t", "notes": ["a list"], "examples": "no list"}]})";

TEST(Reference, FindsAnEntryByItsNameOrAnAlternate) {
    // A name goes before an alternate, and of two claims to an alternate the later wins. Without
    // folding, names must match exactly but alternates still match in any case: "ABS" isn't the
    // name "Abs", and so finds SUB by its alternate "abs".
    const struct {
        bool fold_case;
        std::string_view asked, found;
    } cases[] = {{true, "abs", "Abs"},
                 {true, "aBSOLUTE", "Abs"},
                 {true, "Both", "SUB"},
                 {true, "ab", ""},
                 {true, "", ""},
                 {false, "Abs", "Abs"},
                 {false, "ABS", "SUB"},
                 {false, "sub", ""},
                 {false, "absolute", "Abs"}};
    for (const auto& [fold_case, asked, found] : cases) {
        const LanguageReference reference = language_reference(document, fold_case);
        const KeywordEntry* entry = language_reference_lookup(reference, asked);
        EXPECT_EQ(entry ? entry->name : "", found) << asked;
    }
}

TEST(Reference, PassesOverWhatHasTheWrongKind) {
    const LanguageReference reference = language_reference(document, true);
    ASSERT_EQ(reference.keywords.size(), 2u);
    // With folding the keys are in capitals, while the entry keeps its name as written.
    const KeywordEntry &abs = reference.keywords.at("ABS"), &sub = reference.keywords.at("SUB");
    EXPECT_EQ(abs.category, " Math ");
    EXPECT_THAT(abs.parameters, ElementsAre("n - x", "m - y"));
    // The later entry of the same name replaces the earlier one.
    EXPECT_EQ(sub.description, "second");
    // A category of mere blanks counts as none, though " Math " above keeps its spaces. Notes that
    // are a list and examples that are a text are dropped without losing the entry.
    EXPECT_FALSE(sub.category || sub.notes || sub.syntax || !sub.examples.empty());

    for (const std::string_view empty : {"[]", "{}", R"({"keywords": {"name": "ABS"}})"})
        EXPECT_TRUE(language_reference(empty, true).keywords.empty()) << empty;
    // Only text that isn't JSON throws; JSON of the wrong shape gives an empty reference.
    EXPECT_THROW(language_reference("{", true), std::invalid_argument);
}

TEST(Reference, ReadsParametersFromSyntaxLines) {
    // A form has the names and how many of them are required. Of several lines the longest gives
    // the names, the first one if they tie, and the shortest the required count: POINT has x and
    // y, with 1 required. An empty CallForm takes no arguments, whereas {} means that no form
    // could be read.
    const std::pair<std::string_view, std::optional<CallForm>> cases[] = {
        {"TAP()", CallForm{}},
        {"MID$(s$, start [, length])", CallForm{{"s", "start", "length"}, 2}},
        {"FILES([path$])", CallForm{{"path"}, 0}},
        {"F(spriteId, mp3Name$ [, a [, b]])", CallForm{{"sprite_id", "mp3_name", "a", "b"}, 2}},
        {"POINT(at)\nPOINT(x, y)\nPOINT(u, v)", CallForm{{"x", "y"}, 1}},
        {"a MOD b\nMOD(a, b)", CallForm{{"a", "b"}, 2}},
        {"BEEP", {}},
        {"F(a)\nF(a, more...)", {}},
        {"F(a, a$)", {}},
        {"F((x, y))", {}},
        {"F(2d)", {}},
        {"F(a", {}},
    };
    for (const auto& [syntax, form] : cases) EXPECT_TRUE(call_form(syntax) == form) << syntax;
}

}  // namespace
}  // namespace vorex::reference
