#include "vorexcore/eval/statement_rules.h"

#include <array>

#include "vorexcore/eval/operands.h"

namespace vorex {
namespace {

constexpr classic::Rule groups[] = {
    classic::io_stmt,     classic::control_stmt,  classic::exit_stmt,     classic::runtime_stmt, classic::function_stmt,
    classic::sql_stmt,    classic::graphics_stmt, classic::behavior_stmt, classic::pattern_stmt, classic::rig_stmt,
    classic::shader_stmt, classic::audio_stmt,    classic::net_stmt,      classic::gamepad_stmt, classic::purchase_stmt,
    classic::video_stmt,  classic::data_stmt,     classic::open_stmt,     classic::call_stmt,
};

using Table = std::array<StatementRule, classic::own_name + 1>;

Table all_rules() {
    Table table;
    for (std::size_t i = 0; i < table.size(); ++i) table[i] = {static_cast<classic::Rule>(i), build_host_statement};
    for (const classic::Rule group : groups) table[group].build = nullptr;
    for (const auto& family :
         {control_statements, map_loop_statements, sprite_loop_statements, purchase_loop_statements, block_statements,
          assignment_statements, declaration_statements, procedure_statements, event_statements, multiplayer_rules,
          behavior_statements, pattern_statements, file_statements, database_statements, console_statements,
          drawing_block_statements, shader_statements})
        for (const StatementRule& row : family) table[row.rule] = row;
    return table;
}

}  // namespace

const StatementRule& statement_rule(RuleNumber rule) {
    static const Table table = all_rules();
    return table[static_cast<std::size_t>(rule)];
}

}  // namespace vorex
