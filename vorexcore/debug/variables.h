// The variables of a program in classic BASIC, as the console and the client list them.
#pragma once
#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "vorexcore/debug/driver.h"
#include "vorexcore/value/value.h"

namespace vorex {
class Program;
}

namespace vorex::debug {

struct VariableRecord {
    std::string name;
    GameValue value;
    std::uint64_t thread_id = 0;  // 0 for a global
    std::size_t scope_index = 0;  // 0 is the thread's own; each running call is the next
};
using VariableRecords = std::vector<VariableRecord>;

struct ThreadSnapshot {
    std::uint64_t thread_id = 0;
    bool is_current = false;
    std::size_t depth = 1;  // the number of its scopes
    VariableRecords variables = {};
};

// The names of one scope come sorted, and the scopes from 0 upwards.
VariableRecords shared_globals(const Program& program);
ThreadSnapshot own_snapshot(ProgramDebugger& debugger, const ExecContext& context);
/// Threads of another language than classic BASIC have no scopes that could be seen from outside.
std::vector<ThreadSnapshot> thread_snapshots(const Standpoint& here);
/// The globals, then the thread's own.
VariableRecords visible_variables(const Standpoint& here);
/// Those of that name, in any case: the global, then those of every thread.
VariableRecords find_variables(const Standpoint& here, std::string_view name);

VariableInfo info_of(const VariableRecord& variable, std::string scope = {});
/// "scope 2" or "global".
std::string scope_text(const VariableRecord& variable);

}  // namespace vorex::debug
