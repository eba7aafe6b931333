#include "vorexcore/host/operation.h"

#include <algorithm>
#include <map>

#include "vorexcore/host/required_arguments.h"

namespace vorex {

static std::size_t bit(Name name) { return static_cast<std::size_t>(name); }

Operation::Operation(std::vector<const Statement*> rows) : required_names(required_arguments(rows.front()->operation)) {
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
    if (!general) general = rows.front();
    for (const Name name : required_names) not_general.reset(bit(name));
}

const Statement& Operation::choose(std::span<const Operand> arguments) const {
    if (arguments.size() <= required_names.size()) return *general;
    for (const Special& special : specials) {
        const auto is_taken = [&](const Operand& argument) { return special.takes[bit(argument.name)]; };
        if (std::ranges::all_of(arguments, is_taken)) return *special.row;
    }
    return *general;
}

bool Operation::accepts(const Statement& row, std::span<const Operand> arguments, ExecContext& context) const {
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
        const auto own =
            std::ranges::find_if(specials, [&](auto& special) { return special.takes[bit(argument.name)]; });
        context.report(row.name, Report::operation_arguments_mixed, {name(), text_of(argument.name), own->row->name});
        return false;
    }
    return true;
}

GameValue Operation::run(std::span<const Operand> arguments, ExecContext& context) const {
    const Statement& row = choose(arguments);
    if (context.stopped() || !accepts(row, arguments, context)) return GameValue::unset();
    return run_statement(row, arguments, context);
}

std::span<const Operation> all_operations() {
    static const auto operations = [] {
        std::map<std::string_view, std::vector<const Statement*>> by_name;
        for (const Statement* row : all_statements()) by_name[row->operation].push_back(row);
        std::vector<Operation> all;
        for (auto& [name, rows] : by_name) all.emplace_back(std::move(rows));
        return all;
    }();
    return operations;
}

const Operation* find_operation(std::string_view name) {
    const auto all = all_operations();
    const auto found = std::ranges::lower_bound(all, name, {}, &Operation::name);
    return found != all.end() && found->name() == name ? &*found : nullptr;
}

}  // namespace vorex
