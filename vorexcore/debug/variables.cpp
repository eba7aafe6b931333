#include "vorexcore/debug/variables.h"

#include <fmt/format.h>

#include <algorithm>
#include <iterator>
#include <utility>

#include "vorexcore/debug/debugger.h"
#include "vorexcore/debug/pushed_code.h"
#include "vorexcore/value/letters.h"
#include "vorexcore/value/views.h"

namespace vorex::debug {
namespace {

void append(VariableRecords& to, VariableRecords more) { std::ranges::move(more, std::back_inserter(to)); }

VariableRecords variables_in(const Frame& frame, const Program& program, std::uint64_t thread_id, std::size_t scope) {
    VariableRecords found;
    const std::vector<Symbol*>& names = slot_names(frame, program);
    for (std::size_t slot = 0; slot < names.size(); ++slot)
        if (frame.slots[slot].is_set()) found.push_back({names[slot]->name, frame.slots[slot], thread_id, scope});
    if (frame.others)
        for (const auto& [name, value] : *frame.others) found.push_back({name->name, value, thread_id, scope});
    std::ranges::sort(found, {}, &VariableRecord::name);
    return found;
}

ThreadSnapshot snapshot_of(const ExecContext& context, std::uint64_t id) {
    std::vector<const Frame*> scopes;
    for (const Frame* frame = context.control.frame; frame; frame = frame->caller)
        if (!frame->label) scopes.push_back(frame);
    std::ranges::reverse(scopes);
    ThreadSnapshot snapshot{.thread_id = id, .depth = scopes.size()};
    for (std::size_t scope = 0; scope < scopes.size(); ++scope)
        append(snapshot.variables, variables_in(*scopes[scope], context.program, id, scope));
    return snapshot;
}

}  // namespace

VariableRecords shared_globals(const Program& program) {
    VariableRecords globals;
    for (const Symbol* symbol : program.symbols())
        if (GameValue value = symbol->global.load(); value.is_set())
            globals.push_back({symbol->name, std::move(value)});
    std::ranges::sort(globals, {}, &VariableRecord::name);
    return globals;
}

ThreadSnapshot own_snapshot(ProgramDebugger& debugger, const ExecContext& context) {
    ThreadSnapshot snapshot = snapshot_of(context, debugger.thread_id(context));
    snapshot.is_current = true;
    return snapshot;
}

std::vector<ThreadSnapshot> thread_snapshots(const Standpoint& here) {
    std::vector<ThreadSnapshot> snapshots;
    here.debugger.for_each_thread([&](std::uint64_t id, ExecContext& thread) {
        if (&thread == &here.context)
            snapshots.push_back(own_snapshot(here.debugger, thread));
        else if (thread.program.language == LanguageKind::VorexBasic)
            thread.visit([&](const ExecContext& still) { snapshots.push_back(snapshot_of(still, id)); });
        else
            snapshots.push_back({.thread_id = id});
    });
    return snapshots;
}

VariableRecords visible_variables(const Standpoint& here) {
    VariableRecords visible = shared_globals(here.context.program);
    append(visible, own_snapshot(here.debugger, here.context).variables);
    return visible;
}

VariableRecords find_variables(const Standpoint& here, std::string_view name) {
    VariableRecords found = shared_globals(here.context.program);
    for (ThreadSnapshot& thread : thread_snapshots(here)) append(found, std::move(thread.variables));
    std::erase_if(found, [wanted = upper_case(name)](const auto& variable) { return variable.name != wanted; });
    return found;
}

VariableInfo info_of(const VariableRecord& variable, std::string scope) {
    return {variable.name, value_display_text(variable.value), std::string(kind_name(variable.value)),
            std::move(scope)};
}

std::string scope_text(const VariableRecord& variable) {
    return variable.thread_id ? fmt::format("scope {}", variable.scope_index) : "global";
}

}  // namespace vorex::debug
