// SUB, FUNCTION, NAMESPACE, CALL and RETURN.
#include "vorexcore/eval/procedures.h"

#include "vorexcore/eval/calls.h"
#include "vorexcore/eval/paths.h"
#include "vorexcore/eval/statement_rules.h"
#include "vorexcore/eval/variables.h"
#include "vorexcore/exec/reports.h"
#include "vorexcore/value/letters.h"
#include "vorexcore/value/object.h"

namespace vorex {
namespace {

// ---- definitions ----

struct Definition : StmtDetail {
    std::shared_ptr<Function> function;
    std::string refused_parameter;  // BYREF in a FUNCTION
};

void define_procedure(const Stmt& s, ExecContext& c) {
    const auto& definition = static_cast<const Definition&>(*s.detail);
    if (!definition.refused_parameter.empty())
        return c.report(Report::function_byref_parameter, {definition.refused_parameter});
    const Function* function = definition.function.get();
    function->name->function.store(function, std::memory_order_release);
}

void run_namespace(const Stmt& s, ExecContext& c) { run_block(s.blocks[0], c); }

void build_procedure(Pair pair, Stmt& made, Builder& b) {
    const bool is_function = pair.rule() == classic::function_def;
    auto definition = std::make_shared<Definition>();
    std::vector<Builder::Parameter> parameters;
    if (const Pair list = pair.find(classic::param_list))
        for (Pair param : list.children()) {
            const Pair mode = param.find(classic::param_mode);
            const bool by_reference = !mode || upper_case(mode.trimmed()) == "BYREF";
            const Pair name = param.find(classic::ident);
            if (is_function && mode && by_reference && definition->refused_parameter.empty())
                definition->refused_parameter = Builder::name(name);
            parameters.push_back({b.symbol(name), by_reference && !is_function});
        }
    std::string name = Builder::name(pair.find(classic::ident));
    if (const Pair type = pair.find(classic::type_qualifier))
        name = Builder::name(type.child()) + "::" + name;
    else if (!b.space.empty())
        name = b.space + "." + name;
    const std::uint8_t outside = std::exchange(b.inside, 0);
    const auto function = b.procedure(b.program.intern(name), parameters, pair.find(classic::block), made.at);
    function->gives_value = is_function;
    function->is_filled = is_function && b.inside == Builder::CALL;
    b.inside = outside;
    definition->function = function;
    made.detail = std::move(definition);
    made.run = define_procedure;
}

void build_namespace(Pair pair, Stmt& made, Builder& b) {
    const std::string outside = std::exchange(b.space, Builder::name(pair.child()));
    made.blocks.push_back(b.block(pair.find(classic::block)));
    b.space = outside;
    made.run = run_namespace;
}

// ---- calls ----

void call_plainly(const Stmt& s, ExecContext& c) { s.args[0].eval(c); }

/// A CALL that has more to it than a name. args are the arguments.
struct NamedCall : StmtDetail {
    CallTarget target;
    std::optional<Guard> guard;
};

/// The method that a receiver has; null after a report.
const Function* method_of(const GameValue& receiver, const std::string& name, ExecContext& c) {
    const Object* object = receiver.get_if<Object>();
    const Function* method = find_method(receiver, name, c);
    if (!object || object->class_name.empty())
        c.report(Report::method_receiver_untyped);
    else if (!method)
        c.report(Report::method_missing, {object->class_name, name});
    return method;
}

void call_named(const Stmt& s, ExecContext& c) {
    const auto& given = static_cast<const NamedCall&>(*s.detail);
    const CallTarget& target = given.target;
    const std::string name = target.name_now(c);
    Admission admission = check_call_guard(c, name, given.guard ? &*given.guard : nullptr);
    if (!admission) return;
    if (!target.receiver) {
        if (const OnceRun once(admission.once, c, "CALL", name); once) call_by_text(name, target.space, s.args, c);
        return;
    }
    const GameValue receiver = target.receiver->eval(c);
    const Function* method = method_of(receiver, name, c);
    if (!method) return;
    if (admission.once.running) admission.once.running = c.program.once_lock(method->name->name);
    if (const OnceRun once(admission.once, c, "CALL", method->name->name); once) call(*method, s.args, receiver, c);
}

}  // namespace

std::string CallTarget::name_now(ExecContext& c) const { return holder ? name_behind(*holder, c) : name; }

CallTarget call_target(Pair pair, Builder& b) {
    std::vector<Pair> parts;
    for (Pair child : pair.children())
        if (child.rule() != classic::call_deref) parts.push_back(child);
    CallTarget target{Builder::name(parts.back()), b.space.empty() ? "" : b.space + "."};
    parts.pop_back();
    if (parts.size() <= 1) {
        // "GEO.AREA" is a SUB in a NAMESPACE, or the method of what the variable GEO holds.
        if (!parts.empty()) target.name = b.variable(parts[0]).symbol->name + "." + target.name;
        if (pair.find(classic::call_deref)) target.holder = b.variable(target.name);
        return target;
    }
    Expr receiver = b.variable(parts.front());
    for (std::size_t i = 1; i < parts.size(); ++i)
        receiver = parts[i].rule() == classic::ident ? b.member_of(std::move(receiver), parts[i])
                                                     : b.indexed(std::move(receiver), parts[i].child(), i == 1);
    target.receiver = std::move(receiver);
    return target;
}

std::optional<Guard> guard_of(Pair statement) {
    const Pair modifier = statement.find(classic::guard_modifier);
    if (!modifier) return {};
    std::vector<std::string_view> words;
    for (Pair child : modifier.children())
        if (child.rule() == classic::guard_flag) words.push_back(child.trimmed());
    return Guard::parse(words, bool(modifier.find(classic::guard_fails)));
}

void define_procedures(const Block& block, ExecContext& c) {
    for (const Stmt& statement : block.statements) {
        if (c.stopped()) return;
        c.position = &statement.at;
        if (statement.run == define_procedure) define_procedure(statement, c);
        if (statement.run == run_namespace) define_procedures(statement.blocks[0], c);
    }
}

namespace {

void build_call(Pair pair, Stmt& made, Builder& b) {
    b.inside |= Builder::CALL;
    auto named = std::make_shared<NamedCall>();
    const CallTarget& target = named->target = call_target(pair.child(), b);
    named->guard = guard_of(pair);
    const Pair arguments = pair.find(classic::arg_list);
    if (!named->guard && !target.receiver && !target.holder && target.name.find('.') == std::string::npos) {
        made.args.push_back(b.indexed(b.variable(target.name), arguments, true));
        made.run = call_plainly;
        return;
    }
    if (target.receiver) made.unbuffered = "that statement";
    made.args = b.expressions(arguments);
    made.detail = std::move(named);
    made.run = call_named;
}

void build_return(Pair pair, Stmt& made, Builder& b) {
    made.args = b.expressions(pair);
    if (!made.args.empty()) b.inside |= Builder::VALUE;
    made.run = [](const Stmt& s, ExecContext& c) {
        const GameValue* value = at_hand(s.args[0], c);
        c.control.returned = value ? GameValue(*value) : s.args[0].eval(c);
        c.control.flow |= ExecContext::RETURNING;
    };
    if (made.args.empty()) made.run = [](const Stmt&, ExecContext& c) { c.control.flow |= ExecContext::RETURNING; };
}

constexpr StatementRule rules[] = {
    {classic::sub_def, build_procedure},           {classic::function_def, build_procedure},
    {classic::namespace_stmt, build_namespace},    {classic::call_basic_stmt, build_call, nullptr},
    {classic::return_stmt, build_return, nullptr},
};

}  // namespace

const std::span<const StatementRule> procedure_statements = rules;

}  // namespace vorex
