#include "vorexcore/exec/callable.h"

#include <fmt/format.h>

#include "vorexcore/exec/context.h"
#include "vorexcore/exec/reports.h"
#include "vorexcore/syntax/tree.h"

namespace vorex {

std::optional<std::size_t> Callable::arity() const { return function ? function->parameters : hosted->arity(); }

ArgumentCounts Callable::counts() const {
    return function ? ArgumentCounts{function->parameters, function->parameters} : hosted->counts();
}

std::vector<std::string> Callable::parameters() const {
    std::vector<std::string> names(arity().value_or(0));
    for (std::size_t i = 0; i < names.size(); ++i)
        names[i] = function ? function->names.list[i]->name : fmt::format("argument{}", i + 1);
    return names;
}

GameValue Callable::operator()(ExecContext& context, std::vector<GameValue> arguments, const CallWith& with) const {
    if (with.fresh_budget) context.reset_budget();
    GameValue result;
    if (function) {
        result = context.program.call_function(context, *function, std::move(arguments), with);
    } else if (hosted->keeps_own_frame()) {
        result = hosted->call(context, std::move(arguments), with);
    } else {
        const ExecContext::Labelled call(context, name);
        result = hosted->call(context, std::move(arguments), with);
    }
    if (with.fresh_budget) context.reset_budget();
    return result;
}

Callable find_callable(const Program& program, std::string_view name) {
    Callable found{std::string(name)};
    const Symbol* symbol = program.find(name);
    if (!symbol) return found;
    found.function = symbol->function.load(std::memory_order_acquire);
    if (!found.function) found.hosted = program.host_function(*symbol);
    found.is_builtin = !found && symbol->builtin.load();
    return found;
}

void report_argument_count(ExecContext& context, std::string_view function, const std::vector<std::string>& parameters,
                           std::size_t given) {
    const bool one = parameters.size() == 1;
    context.report(Report::argument_count, {function, parameters.size(), given,
                                            std::string(function) + "(" + ReportValue(parameters).text + ")",
                                            one ? "" : "s", one ? "is" : "are"});
}

OnceRun::OnceRun(const Once& once, ExecContext& context, std::string_view statement, std::string_view name) {
    if (!once.running) return;
    if (!once.running->exchange(true)) {
        running = once.running;
        return;
    }
    free = false;
    if (once.fails) context.report(statement, Report::guard_overlap, {name});
}

}  // namespace vorex
