#include "vorexcore/records/expressions.h"

namespace vorex {

using namespace record;

namespace saved {
TABLE(Expr::Range, FIELD(start), FIELD(end));
TABLE(Expr::Coordinate, FIELD(components));
TABLE(Expr::Mutation, FIELD(points));
TABLE(Expr::FuncCall, FIELD(name), FIELD(args));
TABLE(Expr::AsyncCall, FIELD(name), FIELD(args));
TABLE(Expr::MemberAccess, FIELD(object), FIELD(member));
TABLE(Expr::Index, FIELD(object), FIELD(args));
TABLE(Expr::ObjectLiteral, FIELD(pairs));
TABLE(Expr::ArrayLiteral, FIELD(elements));
TABLE(Expr::Unary, FIELD(op), FIELD(expr));
TABLE(Expr::Binary, FIELD(op), FIELD(left), FIELD(right));
TABLE(Expr::Number, FIELD(value)).as(Form::content);
TABLE(Expr::String, FIELD(value)).as(Form::content);
TABLE(Expr::Var, FIELD(value)).as(Form::content);
TABLE(Expr::Deref, FIELD(value)).as(Form::content);
CASES(Expr, CASE(Number), CASE(String), CASE(Var), CASE(Deref), CASE(Range), CASE(Coordinate), CASE(Mutation),
      CASE(FuncCall), CASE(AsyncCall), CASE(MemberAccess), CASE(Index), CASE(ObjectLiteral), CASE(ArrayLiteral),
      CASE(Unary), CASE(Binary));
TABLE(NamedExpr, FIELD(name), FIELD(value)).as(Form::array);
TABLE(CaseExpr::Range, FIELD(start), FIELD(end));
TABLE(CaseExpr::Is, FIELD(op), FIELD(expr));
TABLE(CaseExpr::Value, FIELD(value)).as(Form::content);
CASES(CaseExpr, CASE(Value), CASE(Range), CASE(Is));
}  // namespace saved

}  // namespace vorex
