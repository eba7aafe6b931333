// The one entry through which a language runs statements with values. It checks no kinds: that is call_op's part.
//
//     static const StatementRows& move = *find_rows("move_sprite");
//     const Operand arguments[] = {{.name = Name::id, .given = 5}, {.name = Name::at, .given = place}};
//     move.run(arguments, context);
#pragma once
#include <bitset>
#include <span>
#include <string_view>
#include <vector>

#include "vorexcore/host/statement.h"

namespace vorex::ops {

/// The rows that share one operation's name. It never changes, and serves every program and thread.
class StatementRows {
public:
    explicit StatementRows(std::vector<const Statement*> rows);

    std::string_view name() const { return general->operation; }
    /// The arguments that it can't do without. Of a statement that is no operation, such as SAVETEXT, none is known.
    std::span<const Name> required() const { return required_names; }

    /// The row that these arguments mean: `set_sprite` with `meta` is SET SPRITE META.
    const Statement& choose(std::span<const Operand> arguments) const;
    /// Runs that row, and answers what it gives back: unset for nothing. A missing argument, arguments of two rows and
    /// an open MEMORYBUFFER block are reported, as is all that the row refuses; the context is stopped then.
    GameValue run(std::span<const Operand> arguments, ExecContext& context) const;

private:
    using NameSet = std::bitset<std::size(name_texts)>;
    struct Special {
        const Statement* row;
        NameSet takes;
    };
    bool accepts(const Statement& row, std::span<const Operand> arguments, ExecContext& context) const;

    const Statement* general = nullptr;
    std::vector<Special> specials;  // the rows with `only`
    std::vector<Name> required_names;
    NameSet not_general;  // what only a row that is `alone` knows
};

/// Null if there is none. It searches, so look them up once and keep them.
const StatementRows* find_rows(std::string_view name);
std::span<const StatementRows> all_rows();

}  // namespace vorex::ops
