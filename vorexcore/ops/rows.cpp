/*
 * Groups the statements that share an operation's name and, for a given set of arguments, picks
 * the one they mean, checks the arguments and runs it. The constructor sorts a group into one
 * general row and the special rows that list their own arguments. run() then goes through choose()
 * and accepts() before it hands over to run_statement(). all_rows() builds the groups once, in
 * order of name, and find_rows() searches them.
 */
#include "vorexcore/ops/rows.h"

#include <algorithm>
#include <map>

#include "vorexcore/ops/table/families.h"

namespace vorex::ops {

static std::size_t bit(Name name) { return static_cast<std::size_t>(name); }

// `rows` must hold at least one row, as front() is read at once.
StatementRows::StatementRows(std::vector<const Statement*> rows) {
    if (const OpSpec* operation = table::find(rows.front()->operation))
        for (const OpParam& parameter : operation->parameters)
            if (parameter.required) required_names.push_back(parameter.slot);
    for (const Statement* row : rows) {
        if (row->only.empty()) {
            if (!general) general = row;  // later ones are other spellings of classic BASIC
            continue;
        }
        NameSet takes;
        for (const Name name : row->only) takes.set(bit(name));
        specials.push_back({row, takes});
        if (row->alone) not_general |= takes;
    }
    // name() and choose() dereference `general`, so it can't stay null.
    if (!general) general = rows.front();
    // A required name can't tell two rows apart, so accepts() must not refuse it to the general
    // row.
    for (const Name name : required_names) not_general.reset(bit(name));
}

const Statement& StatementRows::choose(std::span<const Operand> arguments) const {
    // With `id` alone required, {id} stops here, while {id, meta} goes on to the search.
    if (arguments.size() <= required_names.size()) return *general;
    for (const Special& special : specials) {
        const auto is_taken = [&](const Operand& argument) { return special.takes[bit(argument.name)]; };
        // The first match wins. Every argument must be taken, so a special row's `only` has to
        // list the required names too.
        if (std::ranges::all_of(arguments, is_taken)) return *special.row;
    }
    return *general;
}

bool StatementRows::accepts(const Statement& row, std::span<const Operand> arguments, ExecContext& context) const {
    if (context.drawing.memory_buffer && row.unbuffered) {
        context.report(Report::memorybuffer_statement, {row.name});
        return false;
    }
    for (const Name wanted : required_names) {
        if (std::ranges::find(arguments, wanted, &Operand::name) != arguments.end()) continue;
        context.report(row.name, Report::operation_argument_missing, {name(), text_of(wanted)});
        return false;
    }
    if (&row != general) return true;
    for (const Operand& argument : arguments) {
        if (!not_general[bit(argument.name)]) continue;
        // This finds a row, since each name in not_general came from a special one.
        const auto own =
            std::ranges::find_if(specials, [&](auto& special) { return special.takes[bit(argument.name)]; });
        context.report(row.name, Report::operation_arguments_mixed, {name(), text_of(argument.name), own->row->name});
        return false;
    }
    return true;
}

GameValue StatementRows::run(std::span<const Operand> arguments, ExecContext& context) const {
    const Statement& row = choose(arguments);
    // A context that has already stopped gets no further report from accepts().
    if (context.stopped() || !accepts(row, arguments, context)) return GameValue::unset();
    return run_statement(row, arguments, context);
}

std::span<const StatementRows> all_rows() {
    static const auto rows = [] {
        // The map's order by name is what lower_bound in find_rows() relies on.
        std::map<std::string_view, std::vector<const Statement*>> by_name;
        for (const Statement* row : all_statements()) by_name[row->operation].push_back(row);
        std::vector<StatementRows> all;
        for (auto& [name, group] : by_name) all.emplace_back(std::move(group));
        return all;
    }();
    return rows;
}

const StatementRows* find_rows(std::string_view name) {
    const auto all = all_rows();
    const auto found = std::ranges::lower_bound(all, name, {}, &StatementRows::name);
    return found != all.end() && found->name() == name ? &*found : nullptr;
}

}  // namespace vorex::ops
