// The tables hold together, and docs/operations.md says what they say.
#include <fmt/format.h>
#include <gmock/gmock.h>

#include <fstream>
#include <map>
#include <set>
#include <sstream>

#include "tests/support/folders.h"
#include "vorexcore/ops/behavior.h"
#include "vorexcore/ops/operation.h"
#include "vorexcore/ops/rows.h"
#include "vorexcore/ops/table/families.h"

namespace vorex::ops {
namespace {

using testing::UnorderedElementsAre;

// Both the checks in the first test and the page for authors walk this array, so a family that
// isn't listed here is neither checked there nor shown to authors. The order is that of the page,
// and it also settles under which operation a shared record has its fields listed.
const std::pair<std::string_view, std::span<const OpSpec>> chapters[] = {
    {"The screen and drawing", table::drawing},
    {"Images and fonts", table::images},
    {"Layers and maps", table::layers},
    {"Sprites", table::sprites},
    {"Polygons, particles and boundaries", table::shapes},
    {"Events, timers, players and purchases", table::events},
    {"Sounds, videos and gamepads", table::media},
    {"Songs", table::music},
    {"Instruments", table::instruments},
};

// Checks one list of parameters and then, by calling itself, the fields of each record in it. Each
// level has a fresh set of slots, so a field may use the slot of a parameter outside its record,
// but not that of its neighbour. The limit of 64 holds for each level alone. A record that held
// itself would keep this from ending.
void expect_sound(std::span<const OpParam> parameters) {
    std::set<Name> slots;
    EXPECT_LE(parameters.size(), 64u);
    for (const OpParam& parameter : parameters) {
        // The test for none comes first, so that slot fails even where it comes up once. For the
        // others, insert says whether the slot was new in this list.
        EXPECT_TRUE(parameter.slot != Name::none && slots.insert(parameter.slot).second) << parameter.name;
        expect_sound(fields_of(parameter));
    }
}

TEST(Tables, NameOnlyWhatStatementsKnow) {
    // The count is fixed, so a command that is added or dropped needs a change here too.
    EXPECT_EQ(behavior_command_table().size(), 24u);
    for (const auto& [title, family] : chapters)
        for (const OpSpec& row : family) {
            // A failure in expect_sound names just the parameter; the trace adds the operation
            // that it belongs to.
            SCOPED_TRACE(row.name);
            expect_sound(row.parameters);
        }
    for (const BehaviorCommandSpec& command : behavior_command_table()) expect_sound(command.parameters);
}

// Strikes out the names that these parameters and the fields below them use. A name that was
// struck out before does no harm, as erase then finds nothing.
void take_names(std::span<const OpParam> parameters, std::set<std::string_view>& from) {
    for (const OpParam& parameter : parameters) {
        from.erase(text_of(parameter.slot));
        take_names(fields_of(parameter), from);
    }
}

TEST(Tables, HaveAllStatementsAndArgumentsOfBasic) {
    // Starts with the text of every name and loses those that an operation or a behaviour command
    // takes, so what is left can't be said in a call. The set of statements starts empty and is
    // filled below.
    std::set<std::string_view> arguments(std::begin(name_texts), std::end(name_texts)), statements;
    for (const OpSpec& operation : op_table()) take_names(operation.parameters, arguments);
    for (const BehaviorCommandSpec& command : behavior_command_table()) take_names(command.parameters, arguments);
    for (const StatementRows& rows : all_rows())
        if (!find_op(rows.name())) statements.insert(rows.name());

    // Scripts say these otherwise, or do without.
    EXPECT_THAT(arguments,
                UnorderedElementsAre(text_of(Name::none), "@param", "@variance", "@varianceint", "base", "bbox_corners",
                                     "default", "frame_option", "lines", "nonzero", "own_tag"));
    // Both lists must match exactly. A new statement without an operation fails here, and so does
    // one of these five once it gets an operation, until the list is changed.
    EXPECT_THAT(statements,
                UnorderedElementsAre("purchase_login", "purchase_logout", "savejson", "savetext", "set_state"));
}

// ---- the list for authors ----

constexpr std::string_view introduction = R"(# The operations

What games in Python, Luau, JavaScript and Vorex BASIC 2 call to draw, move, play and wait. Each operation runs the
statement of Vorex BASIC that is named with it, and may run where that may. [scripting.md](scripting.md) and
[basic2-games.md](basic2-games.md) say how each language writes a call.

- The parameters between the brackets are given by position or by name; those with a `?` may be left out. All others
  in an operation's table are options, given by name.
- Arguments of a wrong kind, and options that don't go together, are an error of the game's language, which it may
  catch; nothing has happened then. What the statement itself finds, such as a sprite that isn't there, is reported
  under the statement's name and ends the program.
- Words such as "fade", the keys of records and the names of `@parameters` may be written in any letter case.
- A grid of tiles or frames has the column first, as a `Grid` has. Given as lists in a list, the inner ones are its
  columns; in Vorex BASIC 2 they are its rows.
- Inside a memory buffer only `pset`, `preset`, `line`, `circle`, `polygon`, `cls` and `randomize` may run.

This page is made from the tables in `vorexcore/ops/table/`, by the test that holds it true.
)";

// Building a Page writes the whole text, chapter by chapter and then the behaviour commands.
// Nothing is left to call afterwards but to read the text.
class Page {
public:
    Page() {
        text = introduction;
        for (const auto& [title, family] : chapters) {
            text += fmt::format("\n## {}\n", title);
            for (const OpSpec& operation : family) add(operation, operation.statement(), operation.gives);
        }
        text +=
            "\n## The commands of a behaviour\n\nWhere a number is meant, `param`, `variance` or `varianceint` may "
            "stand.\n";
        for (const BehaviorCommandSpec& command : behavior_command_table()) add(command, command.keyword, "");
    }

    std::string text;

private:
    void add(const Signature& signature, std::string_view statement, std::string_view gives) {
        std::vector<std::string> names;
        // The heading has the positional parameters alone, as in name(x, y?) when y may be left
        // out. The table below it has all parameters, these among them.
        for (const OpParam& parameter : signature.positional_parameters())
            names.push_back(std::string(parameter.name) + (parameter.required ? "" : "?"));
        text += fmt::format("\n### `{}({})`\n\n{} ({})\n", signature.name, fmt::join(names, ", "), signature.doc,
                            statement);
        if (!gives.empty()) text += fmt::format("\nResult: {}\n", gives);
        if (!signature.parameters.empty()) text += "\n| name | takes | |\n|---|---|---|\n";
        for (const OpParam& parameter : signature.parameters) add(parameter, "", signature.name);
    }

    /// The fields of a record are listed where it first comes up.
    void add(const OpParam& parameter, const std::string& before, std::string_view operation) {
        // A field has the path of its record before it: field b of parameter a is listed as a.b,
        // and a field c of that as a.b.c.
        const std::string path = before + std::string(parameter.name);
        const std::string_view kind = !parameter.record                   ? op_kind_text(parameter.kind)
                                      : parameter.kind == ParamKind::List ? "a list of records"
                                                                          : "a record";
        text += fmt::format("| `{}` | {} | {}", path, kind, parameter.doc);
        const auto fields = fields_of(parameter);
        // Parameters without a record share the null key, so just the first of them is new. The
        // look at the empty fields keeps the later ones from pointing to it. The entry is made
        // before the fields are walked, so a record that holds itself gets a reference instead of
        // an endless table.
        const auto [first, is_new] = listed.emplace(parameter.record, fmt::format("`{}` in `{}`", path, operation));
        text += is_new || fields.empty() ? " |\n" : fmt::format(" Its fields are those of {}. |\n", first->second);
        if (is_new)
            for (const OpParam& field : fields) add(field, path + '.', operation);
    }

    // Kept for the whole page and keyed by address: two specs with equal fields at different
    // addresses are each listed in full.
    std::map<const RecordSpec*, std::string> listed;
};

TEST(Tables, AreListedForAuthors) {
    std::ostringstream kept;
    // If the file can't be read, nothing is put into the stream. The text is then empty, differs
    // from the fresh page and takes the way of a changed table.
    kept << std::ifstream(source_folder() + "/docs/operations.md").rdbuf();
    const std::string fresh = Page().text;
    if (kept.str() == fresh) return;
    const std::string path = program_folder() + "/operations.md";
    // The fresh page goes next to the test program, and docs/ is left alone. The stream is a
    // temporary, so the file is closed before the failure names its path.
    std::ofstream(path) << fresh;
    ADD_FAILURE() << "The tables have changed: copy " << path << " to docs/.";
}

}  // namespace
}  // namespace vorex::ops
