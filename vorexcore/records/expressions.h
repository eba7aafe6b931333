// Expressions of Vorex BASIC as files hold them.
#pragma once
#include "vorexrecord/record.h"

namespace vorex {

enum class UnaryOp : uint8_t { Neg, Not };
NAMES(UnaryOp, "Neg", "Not");

enum class BinOp : uint8_t { Add, Sub, Mul, Div, IntDiv, Mod, Pow, Eq, Ne, Lt, Le, Gt, Ge, And, Or };
NAMES(BinOp, "Add", "Sub", "Mul", "Div", "IntDiv", "Mod", "Pow", "Eq", "Ne", "Lt", "Le", "Gt", "Ge", "And", "Or");

/// Expressions as files hold them; a running program has its own.
namespace saved {

struct NamedExpr;

struct Expr {
    struct Number {
        RECORD(Number)
        double value{};
    };
    struct String {
        RECORD(String)
        std::string value;
    };
    struct Var {
        RECORD(Var)
        std::string value;
    };
    struct Deref {
        RECORD(Deref)
        record::Box<Expr> value;
    };
    struct Range {
        RECORD(Range)
        std::vector<Expr> start, end;
    };
    struct Coordinate {
        RECORD(Coordinate)
        std::vector<Expr> components;
    };
    struct Mutation {
        RECORD(Mutation)
        std::vector<Expr> points;
    };
    struct FuncCall {
        RECORD(FuncCall)
        std::string name;
        std::vector<Expr> args;
    };
    struct AsyncCall {
        RECORD(AsyncCall)
        std::string name;
        std::vector<Expr> args;
    };
    struct MemberAccess {
        RECORD(MemberAccess)
        record::Box<Expr> object;
        std::string member;
    };
    struct Index {
        RECORD(Index)
        record::Box<Expr> object;
        std::vector<Expr> args;
    };
    struct ObjectLiteral {
        RECORD(ObjectLiteral)
        std::vector<NamedExpr> pairs;
    };
    struct ArrayLiteral {
        RECORD(ArrayLiteral)
        std::vector<Expr> elements;
    };
    struct Unary {
        RECORD(Unary)
        UnaryOp op = {};
        record::Box<Expr> expr;
    };
    struct Binary {
        RECORD(Binary)
        BinOp op = {};
        record::Box<Expr> left, right;
    };

    UNION(Expr, Number, String, Var, Deref, Range, Coordinate, Mutation, FuncCall, AsyncCall, MemberAccess, Index,
          ObjectLiteral, ArrayLiteral, Unary, Binary)
};

struct NamedExpr {
    RECORD(NamedExpr)
    std::string name;
    Expr value;
};

struct CaseExpr {
    struct Value {
        RECORD(Value)
        Expr value;
    };
    struct Range {
        RECORD(Range)
        Expr start, end;
    };
    struct Is {
        RECORD(Is)
        BinOp op = {};
        Expr expr;
    };

    UNION(CaseExpr, Value, Range, Is)
};

}  // namespace saved

}  // namespace vorex
