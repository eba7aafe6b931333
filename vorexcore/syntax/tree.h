// A Vorex BASIC program as it runs: every node carries the function that evaluates or executes it.
#pragma once
#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "vorexcore/syntax/symbol.h"
#include "vorexcore/value/value.h"

namespace vorex {

class ExecContext;

enum class Op : std::uint8_t { Add, Sub, Mul, Div, IntDiv, Mod, Pow, Eq, Ne, Lt, Le, Gt, Ge, And, Or, Neg, Not };

enum class ExprKind : std::uint8_t {
    Number,        // literal
    String,        // literal
    Var,           // symbol, slot
    Named,         // symbol: a variable that the body around doesn't mention
    Pseudo,        // symbol: a name whose value is worked out at each read
    Deref,         // items[0]: its text names the place
    Range,         // items: the components of both ends, `count` of them for the start
    Coordinate,    // items: the components
    Mutation,      // items: the points
    FuncCall,      // symbol, slot, items: the arguments; may turn out to be an element, whose `count` indices are found
                   // without evaluating them unless that is 0
    AsyncCall,     // the same
    MemberAccess,  // items[0]: the object, symbol: the member in capitals
    Index,         // items[0]: the object, then the indices
    ObjectLiteral,  // items: the values, keys
    ArrayLiteral,   // items
    Unary,          // op, items[0]
    Binary,         // op, items[0], items[1]; symbol, slot: the array whose elements they are, if there is only one
    Chain,          // very many operands: items[0], then each further one inside a Unary that has the op before it
    Fault,          // literal: what is wrong with the text here, reported when a program gets to it
};

/// An expression, and also a place that can be assigned: a Var, an element (FuncCall, Index), a MemberAccess or a
/// Deref.
struct Expr {
    ExprKind kind = ExprKind::Number;
    Op op = Op::Add;
    std::uint16_t count = 0;
    std::uint16_t height = 0;  // of the tree below; limited, so that it can be walked by recursion
    int slot = -1;
    Symbol* symbol = nullptr;
    Symbol* qualified = nullptr;  // inside a NAMESPACE: the same name with that of the namespace in front
    GameValue literal;
    std::vector<Expr> items;
    std::vector<std::string> keys;
    PassedValue (*run)(const Expr&, ExecContext&) = nullptr;

    GameValue eval(ExecContext& context) const { return run(*this, context); }
};

struct Stmt;

/// Statements in order, with the labels that a GOTO finds among them.
struct Block {
    std::vector<Stmt> statements;
    std::vector<std::pair<Symbol*, std::size_t>> labels;
};

/// What only statements of one kind need; each kind has its own.
struct StmtDetail {
    virtual ~StmtDetail() = default;
};

struct Stmt {
    void (*run)(const Stmt&, ExecContext&) = nullptr;
    SourcePosition at;
    const char* unbuffered = nullptr;  // what a MEMORYBUFFER block calls it when refusing it; null: may run there
    Symbol* symbol = nullptr;
    int slot = -1;
    std::uint8_t variant = 0;
    std::vector<Expr> args;
    std::vector<Block> blocks;
    std::shared_ptr<const StmtDetail> detail;
};

/// A SUB or FUNCTION. It lives as long as the program, since running calls keep the definition they began with.
struct Function {
    Symbol* name = nullptr;      // with the TYPE or NAMESPACE that it belongs to: "VEC::LENGTH", "GEO.AREA"
    std::size_t parameters = 0;  // they have the first slots
    std::vector<bool> by_reference;
    bool any_by_reference = false;
    bool gives_value = false;  // a FUNCTION
    bool is_filled = false;    // one that has no value of its own: a SUB that it calls may store one into its name
    int own_slot = -1;         // of its name without what stands in front: it may give its value by assigning to that
    int self_slot = -1;        // of SELF, if the body mentions it
    Names names;
    Block body;
    SourcePosition defined_at;
};

/// A program's text as it runs, kept until the last thread of the program has ended.
struct Code {
    Block main;
};

}  // namespace vorex
