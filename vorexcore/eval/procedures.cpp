// SUB, FUNCTION, NAMESPACE, CALL and RETURN.
#include "vorexcore/eval/procedures.h"

#include "vorexcore/eval/calls.h"
#include "vorexcore/eval/places.h"
#include "vorexcore/eval/statement_rules.h"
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

void run_namespace(const Stmt& s, ExecContext& c) { run(s.blocks[0], c); }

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
    definition->function = b.procedure(b.program.intern(name), parameters, pair.find(classic::block), made.at);
    made.detail = std::move(definition);
    made.run = define_procedure;
}

void build_namespace(Pair pair, Stmt& made, Builder& b) {
    const std::string outside = std::exchange(b.space, Builder::name(pair.child()));
    made.blocks.push_back(b.block(pair.find(classic::block)));
    b.space = outside;
    made.run = run_namespace;
}

void build_nothing(Pair, Stmt& made, Builder&) {
    made.run = [](const Stmt&, ExecContext&) {};
}

// ---- calls ----

struct GuardedCall : StmtDetail {
    Guard guard;
    std::string name;
};

void call_plainly(const Stmt& s, ExecContext& c) { s.args[0].eval(c); }

void call_guarded(const Stmt& s, ExecContext& c) {
    const auto& guarded = static_cast<const GuardedCall&>(*s.detail);
    const Admission admission = check_call_guard(c, guarded.name, &guarded.guard);
    if (!admission) return;
    const OnceRun once(admission.once, c, "CALL", guarded.name);
    if (once) s.args[0].eval(c);
}

/// CALL with a receiver: items[0] is the object, the rest are the arguments.
GameValue call_method(const Expr& e, ExecContext& c) {
    const GameValue receiver = e.items[0].eval(c);
    const Object* object = receiver.get_if<Object>();
    if (!object || object->class_name.empty())
        c.report(Report::method_receiver_untyped);
    else if (const Function* method = find_method(receiver, e.symbol->name, c))
        return call(*method, std::span(e.items).subspan(1), receiver, c);
    else
        c.report(Report::method_missing, {object->class_name, e.symbol->name});
    return 0;
}

/// "GEO.AREA" is a SUB in a NAMESPACE, or the method of what the variable GEO holds.
GameValue call_dotted(const Expr& e, ExecContext& c) {
    return is_callable(*e.symbol) ? call_symbol(*e.symbol, e.items, c) : call_by_text(e.symbol->name, e.items, c);
}
GameValue call_behind(const Expr& e, ExecContext& c) {
    return call_by_text(upper_case(display(e.items[0].eval(c))), std::span(e.items).subspan(1), c);
}

}  // namespace

CallTarget call_target(Pair pair, Builder& b) {
    CallTarget target;
    std::vector<Pair> parts;
    bool indexed = false;
    std::size_t names = 0;
    for (Pair child : pair.children()) {
        target.by_text |= child.rule() == classic::call_deref;
        if (child.rule() == classic::call_deref) continue;
        indexed |= child.rule() == classic::receiver_index;
        names += child.rule() == classic::ident;
        parts.push_back(child);
    }
    target.name = Builder::name(parts.back());
    if (parts.size() == 1) return target;
    if (!indexed && names == 2) {
        target.name = Builder::name(parts.front()) + "." + target.name;
        return target;
    }
    parts.pop_back();
    Expr receiver = b.variable(parts.front());
    bool by_name = true;
    for (std::size_t i = 1; i < parts.size(); ++i, by_name = false)
        receiver = parts[i].rule() == classic::ident ? b.member_of(std::move(receiver), parts[i])
                                                     : b.indexed(std::move(receiver), parts[i].child(), by_name);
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
    CallTarget target = call_target(pair.child(), b);
    std::vector<Expr> arguments = b.expressions(pair.find(classic::arg_list));
    Expr call = b.variable(target.name);
    call.kind = ExprKind::FuncCall;
    settle(call);
    if (target.receiver) {
        call.run = call_method;
        arguments.insert(arguments.begin(), std::move(*target.receiver));
        made.unbuffered = "that statement";
    } else if (target.by_text) {
        call.run = call_behind;
        arguments.insert(arguments.begin(), b.variable(target.name));
    } else if (target.name.find('.') != std::string::npos) {
        call.run = call_dotted;
    }
    call.items = std::move(arguments);
    made.args.push_back(std::move(call));
    made.run = call_plainly;
    if (auto guard = guard_of(pair)) {
        auto guarded = std::make_shared<GuardedCall>();
        guarded->guard = std::move(*guard);
        guarded->name = target.name;
        made.detail = std::move(guarded);
        made.run = call_guarded;
    }
}

void build_return(Pair pair, Stmt& made, Builder& b) {
    made.args = b.expressions(pair);
    made.run = [](const Stmt& s, ExecContext& c) {
        c.returned = s.args.empty() ? GameValue::unset() : s.args[0].eval(c);
        c.flow |= ExecContext::RETURNING;
    };
}

constexpr StatementRule rules[] = {
    {classic::sub_def, build_procedure},
    {classic::function_def, build_procedure},
    {classic::define_sub_stmt, build_nothing},
    {classic::declare_sub_stmt, build_nothing},
    {classic::define_function_stmt, build_nothing},
    {classic::declare_function_stmt, build_nothing},
    {classic::namespace_stmt, build_namespace},
    {classic::call_basic_stmt, build_call, nullptr},
    {classic::return_stmt, build_return, nullptr},
};

}  // namespace

const std::span<const StatementRule> procedure_statements = rules;

}  // namespace vorex
