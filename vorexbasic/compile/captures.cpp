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
        for_each_child(
            statement, [&](const Basic2Expr& node) { scan_node(node, uses); },
            [&](const Block& inner) { scan_block(inner, uses); });
    }
}

struct Function {
    NameUses uses;
    const Function* outer;
    std::vector<Function*> users = {};  // the functions that declare or name it
    NameSet captured = {};

    /// Whether a name that it uses can only mean a local of a function around it.
    bool finds_outside(const std::string& name) const {
        if (uses.own.contains(name)) return false;
        const Function* around = outer;
        while (around && !around->uses.own.contains(name)) around = around->outer;
        return around != nullptr;
    }
};

/// Whoever makes a value of a local function must have what that captures, and so may have to capture it too.
void capture(Function& first, const std::string& name) {
    for (std::vector left{&first}; !left.empty();) {
        Function& function = *left.back();
        left.pop_back();
        if (function.finds_outside(name) && function.captured.insert(name).second)
            left.insert(left.end(), function.users.begin(), function.users.end());
    }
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
    std::vector<std::pair<const Basic2Statement*, Function*>> work;
    for (const auto& [name, statements] : files)
        for (const Basic2Statement* function : scan_body({}, statements).functions)
            work.emplace_back(function, nullptr);

    ByName<const Block*> bodies;
    ByName<Function> functions;
    for (std::size_t next = 0; next < work.size(); ++next) {
        const auto [statement, outer] = work[next];
        bodies[statement->name] = &statement->body;
        Function& function = functions[statement->name];
        function = {scan_body(table.functions.at(statement->name).parameters, statement->body), outer};
        if (outer) function.users.push_back(outer);
        for (const Basic2Statement* inner : function.uses.functions) work.emplace_back(inner, &function);
    }

    for (auto& [name, function] : functions) {
        if (!function.outer) continue;
        for (const std::string& used : function.uses.used) {
            const FunctionDeclaration* named = table.find_function(name, used);
            if (const auto other = named ? functions.find(named->name) : functions.end(); other != functions.end())
                other->second.users.push_back(&function);
        }
    }
    for (auto& [name, function] : functions)
        for (const std::string& used : function.uses.used) capture(function, used);

    for (const auto& [name, function] : functions) {
        captures.erase(name);
        if (!function.captured.empty()) captures[name].assign(function.captured.begin(), function.captured.end());
    }
    return bodies;
}

}  // namespace vorex::basic2
