/*
 * Walks the resolved statements of every file and enters the variables they assign in Globals.
 * Surroundings go down with the walk and tell which path, home and locals hold at each statement.
 * Constants, atomics and what is assigned outside functions are entered at once, while plain
 * assignments inside functions wait in a list. That list is judged against the full set once all
 * files are scanned, so finish must come last, and only once.
 */
#include "vorexbasic/compile/globals.h"

#include "vorexbasic/front/names.h"

namespace vorex::basic2 {
namespace {

using Kind = Basic2Statement::Kind;

class Collector {
public:
    Collector(const Basic2Declarations& table, Globals& globals) : table(table), globals(globals) {}

    void scan(const Block& block, Surroundings& around) {
        for (const Basic2Statement& statement : block) scan(statement, around);
    }

    /// A name that a function assigns is new only if no variable outside all functions can be seen under it.
    NameSet finish() {
        // New names are kept apart until all are judged, so the outcome does not depend on the
        // order in which functions were scanned.
        NameSet fresh;
        for (const auto& [path, name, own, takes_host_name] : in_functions) {
            const std::string* known = find_in_namespaces(globals.variables, path, name);
            if (!known) fresh.insert(own);
            if (takes_host_name) shadowing.insert(known ? *known : own);
        }
        globals.variables.merge(fresh);
        return std::move(shadowing);
    }

private:
    struct Assignment {
        std::string path, name, own;  // the last is its qualified name if it is new
        bool takes_host_name;
    };

    void scan(const Basic2Statement& statement, Surroundings& around) {
        if (statement.kind == Kind::function) {
            // A declared function can capture locals only if it stands inside another function. A
            // literal, further down, gets an outer even at the top of a file.
            Surroundings inside{statement.name, around.home, true, {}, around.in_function ? &around : nullptr};
            return scan_function(table.functions.at(statement.name).parameters, statement.body, std::move(inside));
        }
        if (statement.kind == Kind::namespace_) {
            const std::string path = around.path, home = around.home;
            // Path and home are changed in place and put back afterwards, so the locals stay in
            // one set throughout.
            around.home = around.path = qualify_name(path, statement.name);
            scan(statement.body, around);
            around.path = path;
            around.home = home;
            return;
        }
        around.locals.insert(statement.bound_names.begin(), statement.bound_names.end());
        if (statement.kind == Kind::keyword) {
            const auto& gives = table.keywords.at(statement.value[0].name).gives;
            around.locals.insert(gives.begin(), gives.end());
        }
        const auto scan_literal = [&](const Basic2Expr& node) {
            if (node.literal)
                scan_function(node.literal->parameters, node.literal->body,
                              {around.path, around.home, true, {}, &around});
        };
        // Children come before note_variable, so the name of a LOCAL does not count yet while its
        // own value is scanned. Nested blocks share one set of locals, so a name set there also
        // holds after the block.
        for_each_child(statement, scan_literal, [&](const Block& block) { scan(block, around); });
        note_variable(statement, around);
    }

    void scan_function(const std::vector<Parameter>& parameters, const Block& body, Surroundings inside) {
        for (const Parameter& parameter : parameters) inside.locals.insert(parameter.name);
        scan(body, inside);
    }

    void note_variable(const Basic2Statement& statement, Surroundings& around) {
        const Kind kind = statement.kind;
        if (kind == Kind::local) around.locals.insert(statement.name);
        const bool constant = kind == Kind::constant || kind == Kind::enum_member;
        if (kind != Kind::assign && kind != Kind::atomic && !constant) return;
        if (statement.expression->kind != Basic2Expr::Kind::name) return;

        const std::string& name = statement.expression->text;
        // Inside function A::go the path is A::go but the home is A, so x becomes A::x.
        const std::string own = qualify_name(around.home, name);
        const bool takes_host_name = !around.has_local(name) && is_free_host_name(around.path, name, kind);
        if (kind == Kind::assign && around.in_function)
            return in_functions.push_back({around.path, name, own, takes_host_name});
        globals.variables.insert(own);
        if (takes_host_name) shadowing.insert(own);
        if (kind == Kind::atomic) globals.atomic.insert(own);
        if (constant) globals.constants.insert(own);
        if (kind == Kind::enum_member) globals.enum_members.insert(own);
    }

    /// An assignment to a settable function calls its setter, and makes no variable.
    bool is_free_host_name(const std::string& path, const std::string& name, Kind kind) const {
        const Callee taken = table.find_callable(path, name);
        // A constant or an atomic still takes the name of a settable function.
        return taken.is_host() && !(taken.function && taken.function->setter_number && kind == Kind::assign);
    }

    const Basic2Declarations& table;
    Globals& globals;
    std::vector<Assignment> in_functions;
    NameSet shadowing;
};

}  // namespace

NameSet collect_globals(const ByName<Block>& files, const Surroundings& around, const Basic2Declarations& table,
                        Globals& globals) {
    Collector collector(table, globals);
    for (const auto& [name, statements] : files) {
        // A fresh copy for each file keeps the locals of one out of the next, while the shared
        // collector lets a function find variables that another file assigns.
        Surroundings at_top = around;
        collector.scan(statements, at_top);
    }
    return collector.finish();
}

}  // namespace vorex::basic2
