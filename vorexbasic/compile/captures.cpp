#include "vorexbasic/compile/captures.h"

namespace vorex::basic2 {
namespace {

void scan_node(const Basic2Expr& node, NameUses& uses) {
    using Kind = Basic2Expr::Kind;
    if (node.kind == Kind::name) uses.used.insert(node.text);
    if (node.kind == Kind::chain_value) uses.used.insert("_");
    if (node.kind == Kind::self) uses.self = true;
    if (!node.literal) return;
    const NameUses inner = scan_body(node.literal->parameters, node.literal->body);
    for (const std::string& name : inner.used)
        if (!inner.own.contains(name)) uses.used.insert(name);
    uses.self |= inner.self;
}

void scan_block(const Block& block, NameUses& uses) {
    for (const Basic2Statement& statement : block) {
        if (statement.kind == Basic2Statement::Kind::function) {
            uses.functions.push_back(&statement);
            continue;
        }
        if (statement.kind == Basic2Statement::Kind::local) uses.own.insert(statement.name);
        if (statement.value.size() > 1) uses.own.insert("_");
        uses.own.insert(statement.bound_names.begin(), statement.bound_names.end());
        for (const Basic2Stage& stage : statement.value)
            if (stage.kind == Basic2Stage::Kind::call) uses.used.insert(stage.name);
        for_each_child(
            statement, [&](const Basic2Expr& node) { scan_node(node, uses); },
            [&](const Block& inner) { scan_block(inner, uses); });
    }
}

struct Function {
    NameUses uses;
    const Function* outer;
    NameSet wanted = {};  // from outside: by itself, or by the local functions that it declares or names
    NameSet captured = {};
};

/// Lets each function want what its local functions want. Answers whether that was anything new.
bool spread_wants(ByName<Function>& functions, const Basic2Declarations& table) {
    bool grew = false;
    for (auto& [name, function] : functions) {
        if (!function.outer) continue;
        const auto take_from = [&, &function = function](const std::string& other_name) {
            const auto other = functions.find(other_name);
            if (other == functions.end() || !other->second.outer) return;
            for (const std::string& wanted : other->second.wanted)
                if (!function.uses.own.contains(wanted)) grew |= function.wanted.insert(wanted).second;
        };
        for (const Basic2Statement* inner : function.uses.functions) take_from(inner->name);
        for (const std::string& used : function.uses.used) {
            if (function.uses.own.contains(used)) continue;
            grew |= function.wanted.insert(used).second;
            if (const auto* named = table.find_function(name, used)) take_from(named->name);
        }
    }
    return grew;
}

}  // namespace

NameUses scan_body(std::span<const Parameter> parameters, const Block& body) {
    NameUses uses;
    for (const Parameter& parameter : parameters) {
        uses.own.insert(parameter.name);
        if (parameter.default_value)
            for_each_node(*parameter.default_value, [&](const Basic2Expr& node) { scan_node(node, uses); });
    }
    scan_block(body, uses);
    return uses;
}

ByName<const Block*> analyse_captures(const ByName<Block>& files, const Basic2Declarations& table, Captures& captures) {
    std::vector<std::pair<const Basic2Statement*, const Function*>> work;
    for (const auto& [name, statements] : files)
        for (const Basic2Statement* function : scan_body({}, statements).functions)
            work.emplace_back(function, nullptr);

    ByName<const Block*> bodies;
    ByName<Function> functions;
    for (std::size_t next = 0; next < work.size(); ++next) {
        const auto [statement, outer] = work[next];
        bodies[statement->name] = &statement->body;
        const Function& function = functions[statement->name] = {
            scan_body(table.functions.at(statement->name).parameters, statement->body), outer};
        for (const Basic2Statement* inner : function.uses.functions) work.emplace_back(inner, &function);
    }
    while (spread_wants(functions, table)) {}

    // An outer function's name is the beginning of the inner one's, so it comes first.
    for (auto& [name, function] : functions) {
        for (const std::string& wanted : function.wanted)
            if (function.outer->uses.own.contains(wanted) || function.outer->captured.contains(wanted))
                function.captured.insert(wanted);
        captures.erase(name);
        if (!function.captured.empty()) captures[name].assign(function.captured.begin(), function.captured.end());
    }
    return bodies;
}

}  // namespace vorex::basic2
