// A program as the compiler gets it: blocks are paired, keywords and modifiers found, names in small letters.
#pragma once
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "vorexbasic/code/operators.h"

namespace vorex::basic2 {

struct FunctionLiteral;

struct Basic2Expr {
    enum class Kind : std::uint8_t {
        integer,
        real,
        text,
        null,
        self,
        chain_value,  // `_`
        name,
        coordinate,
        array,
        map,     // keys and values in turn
        call,    // the callee, then the arguments; also an index
        member,  // of its operand, named by `text`
        unary,
        async,  // holds a call
        binary,
        function,
        sized,  // the size, and in `text` the type as it was written
    };

    Kind kind = Kind::null;
    std::string text = {};
    std::vector<Basic2Expr> operands = {};
    std::int64_t integer = 0;
    double real = 0;
    std::shared_ptr<const FunctionLiteral> literal = {};
    Basic2UnaryOp unary = {};
    Basic2BinaryOp binary = {};
    bool spread = false;      // an argument behind `**`
    bool capital = false;     // a name that was written like `Item`
    std::uint16_t depth = 1;  // of the tree from here down
};
using Arguments = std::vector<Basic2Expr>;

/// What follows `!!`.
struct Modifier {
    std::string name;  // of its function, or the word that goes into the rest target's map
    Arguments arguments;
    std::string rest_target;  // the parameter of `ALLOW(name...)`, if that takes it
};

/// One part of a value or of a command line; `##` joins them to a chain.
struct Basic2Stage {
    enum class Kind : std::uint8_t { keyword, async_call, expression };

    Kind kind;
    std::string name;                            // of the keyword, or of the function that a line begins with
    Arguments arguments;                         // the others hold their one expression here
    std::vector<Modifier> modifiers = {};        // of an expression, only if that calls a function
    std::optional<std::string> text_block = {};  // of a TEXTBIND keyword
    /// `STOP timer` has a keyword of its own, but means this one, STOP, if it finds a future in a variable `timer`.
    std::vector<Basic2Stage> for_future = {};
};
using Chain = std::vector<Basic2Stage>;

struct Basic2Statement;
using Block = std::vector<Basic2Statement>;

struct Branch {
    Basic2Expr condition;
    std::uint32_t line;
    Block body;
};

struct Basic2Statement {
    enum class Kind : std::uint8_t {
        import,       // `name` is the path as written
        namespace_,   // also an ENUM
        type,         // `name` is qualified
        function,     // the same
        if_,          // `branches`; `body` is the ELSE. Also a SELECT CASE, behind a hidden LOCAL
        while_,       // `expression` is tested before each round
        do_loop,      // tests the condition of its branch after each round, if it has one
        keyword,      // a block of a bound keyword, whose line is `value`
        assign,       // `expression` is the target
        local,        //
        atomic,       // `expression` is the name, as in an assignment
        constant,     // the same
        enum_member,  // the same
        return_,
        break_,
        continue_,
        chain,
    };

    Kind kind;
    std::uint32_t line;
    std::string name = {};
    std::optional<Basic2Expr> expression = {};
    Chain value = {};
    std::vector<std::string> bound_names = {};  // before the `=` of a keyword's line
    std::vector<Branch> branches = {};
    Block body = {};
};

struct Parameter {
    std::string name;
    std::string type = {};  // as written
    std::optional<Basic2Expr> default_value = {};
    bool rest = false;

    bool required() const { return !default_value && !rest; }
};

/// A function written in place, with lines or with an arrow.
struct FunctionLiteral {
    std::vector<Parameter> parameters;
    Block body;
    std::uint32_t line;
};

Basic2Expr make_name(std::string name);
Basic2Expr make_integer(std::int64_t number);
/// These refuse a tree that would be too deep.
Basic2Expr make_node(Basic2Expr::Kind kind, std::vector<Basic2Expr> operands, std::uint32_t line);
Basic2Expr make_around(Basic2Expr::Kind kind, Basic2Expr operand, std::uint32_t line, std::string text = {});
Basic2Expr make_call(Basic2Expr callee, Arguments arguments, std::uint32_t line);
Basic2Expr make_unary(Basic2UnaryOp op, Basic2Expr operand, std::uint32_t line);
Basic2Expr make_binary(Basic2BinaryOp op, Basic2Expr left, Basic2Expr right, std::uint32_t line);

Basic2Stage expression_stage(Basic2Expr expression);
Chain chain_of(Basic2Expr expression);

/// "a.b.c" for members of a name; empty for everything else.
std::string dotted_name(const Basic2Expr& expression);

using ExpressionVisitor = std::function<void(const Basic2Expr&)>;
/// Visits a node and then all below it, from the left. Functions written in place are not entered.
void for_each_node(const Basic2Expr& expression, const ExpressionVisitor& visit);
void for_each_node(const Chain& chain, const ExpressionVisitor& visit);
/// Visits the nodes of a statement's own expressions, then hands over each block that it holds.
void for_each_child(const Basic2Statement& statement, const ExpressionVisitor& visit,
                    const std::function<void(const Block&)>& enter);
bool contains(const Basic2Expr& expression, Basic2Expr::Kind kind);

}  // namespace vorex::basic2
