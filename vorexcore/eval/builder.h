// Turns what the grammar has found in a Vorex BASIC text into the tree that runs.
#pragma once
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "vorexcore/eval/imports.h"
#include "vorexcore/exec/program.h"
#include "vorexcore/syntax/tree.h"
#include "vorexgrammar/classic_rules.h"
#include "vorexgrammar/grammar.h"

namespace vorex {

/// How assignments are carried out: also in the ways that are made for what games do most, or all in the plain one.
/// Tests compare the two.
enum class Ways : std::uint8_t { fast, plain };

/// Builds one text. Statements are built by the functions that stand in the tables of statement_rules.h; they read
/// their pair with what is here and trust the grammar for its shape.
class Builder {
public:
    struct Parameter {
        Symbol* name;
        bool by_reference;
    };

    /// Without origins, the lines of the text itself count, and there is no file.
    Builder(Program& program, std::string_view text, std::span<const SourceLine> origins = {})
        : Builder(program, program.main_names, text, origins) {}
    /// For a text whose top level has names of its own.
    Builder(Program& program, Names& top_level, std::string_view text, std::span<const SourceLine> origins);
    /// For a text that runs inside a call of that function, and adds to its names.
    Builder(Program& program, Function& inside, std::string_view text, std::span<const SourceLine> origins)
        : Builder(program, inside.names, text, origins) {
        main_body.function = &inside;
    }

    // ---- names and literals ----

    static std::string name(Pair ident);           // in capitals
    static std::string unquoted(Pair string);      // without its quotes, a doubled quote inside it as one
    static std::uint8_t handle(Pair file_handle);  // "#7"; 0 if it is none
    static Op comparison(Pair compare_op);
    Symbol* symbol(Pair ident) { return program.intern(name(ident)); }

    // ---- expressions ----

    Expr expression(Pair pair);                // of the rule `expression`, or of any rule below it
    std::vector<Expr> expressions(Pair pair);  // every `expression` directly inside; none for an empty pair
    Expr number(double value) const;
    Expr text(std::string value) const;
    Expr variable(Pair ident) { return variable(name(ident)); }
    Expr variable(const std::string& name);

    Expr member_of(Expr object, Pair ident);
    /// What the fields and indices among the pair's children lead to, from that value on.
    Expr after_steps(Expr value, Pair pair);
    /// (...) behind something; `by_name`: behind a name of its own, which may be a function's.
    Expr indexed(Expr object, Pair arg_list, bool by_name);

    /// A variable that the statement stores into. That of a loop is the program's own inside the loop, like a
    /// parameter, also where the engine has something under that name.
    Expr target(Pair ident) { return target(name(ident)); }
    Expr target(const std::string& name);
    Expr loop_variable(Pair ident);
    Expr place(Pair lvalue);
    bool is_by_reference(const Expr& variable) const;  // a BYREF parameter of the SUB that is being built

    // ---- statements ----

    Block main(Pair program);
    Block block(Pair pair);                               // every `statement` directly inside; none for an empty pair
    Block block(Pair pair, std::vector<int>& mentioned);  // and the slots of all variables in it
    Block single(Pair inline_statement);
    void build(Pair pair, Stmt& made);  // from the pair of the statement's own rule
    SourcePosition position(Pair pair);
    /// A body with names of its own. It must be kept for as long as the program runs.
    std::shared_ptr<Function> procedure(Symbol* name, std::span<const Parameter> parameters, Pair block,
                                        SourcePosition at);

    Program& program;
    std::string space;               // the NAMESPACE around what is being built
    std::vector<Stmt> front;         // statements that run before the program's first
    std::uint32_t moved_blocks = 0;  // WITH PLAYER and WITH CLIENT blocks so far
    /// What stands in the body that is being built: a value of its own, by RETURN or its name, and a CALL.
    enum Inside : std::uint8_t { VALUE = 1, CALL = 2 };
    std::uint8_t inside = 0;
    Ways ways = Ways::fast;
    bool in_while = false;  // WHILE ... WEND is around what is being built

private:
    struct Body {
        Names& names;
        std::unordered_map<const Symbol*, int> slots;
        const Function* function;               // none for the main program
        std::vector<const Symbol*> own = {};    // parameters, and the variables of the loops around
        std::vector<int>* mentioned = nullptr;  // slots, while someone wants to know
        bool stores_own = false;                // the statement that is being built stores into its function's name
    };

    int slot(Symbol* name);
    Symbol* in_space(const std::string& name);
    Expr node(ExprKind kind, std::vector<Expr> items = {}) const;
    Expr chain(Pair pair);
    Expr postfix(Pair pair);
    Expr literal(Pair pair);

    std::span<const SourceLine> origins;
    LineCounter lines;
    Body main_body;
    Body* body = &main_body;
};

/// Gives a node the function that evaluates it, once all else is there. One that stands too high becomes a Fault.
void choose_evaluator(Expr& expression);
/// `object.member`
Expr member_node(Expr object, Symbol& member, Program& program);
/// The same expression where it names something: the log warns of `BEHAVIOR go` while nothing is stored in GO.
Expr title_node(Expr expression);
/// Reports the message when a program gets to it.
Expr fault_node(std::string message);

}  // namespace vorex
