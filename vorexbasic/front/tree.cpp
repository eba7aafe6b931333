#include "vorexbasic/front/tree.h"

#include <algorithm>

#include "vorexbasic/read/source_file.h"

namespace vorex::basic2 {

using Kind = Basic2Expr::Kind;

Basic2Expr make_name(std::string name) { return {Kind::name, std::move(name)}; }
Basic2Expr make_integer(std::int64_t number) { return {.kind = Kind::integer, .integer = number}; }

Basic2Expr make_node(Kind kind, std::vector<Basic2Expr> operands, std::uint32_t line) {
    Basic2Expr node{.kind = kind, .operands = std::move(operands)};
    for (const Basic2Expr& operand : node.operands) node.depth = std::max<std::uint16_t>(node.depth, operand.depth + 1);
    check_nesting(node.depth, line);
    return node;
}

Basic2Expr make_around(Kind kind, Basic2Expr operand, std::uint32_t line, std::string text) {
    std::vector<Basic2Expr> operands;
    operands.push_back(std::move(operand));
    Basic2Expr node = make_node(kind, std::move(operands), line);
    node.text = std::move(text);
    return node;
}

Basic2Expr make_call(Basic2Expr callee, Arguments arguments, std::uint32_t line) {
    arguments.insert(arguments.begin(), std::move(callee));
    return make_node(Kind::call, std::move(arguments), line);
}

Basic2Expr make_unary(Basic2UnaryOp op, Basic2Expr operand, std::uint32_t line) {
    Basic2Expr node = make_around(Kind::unary, std::move(operand), line);
    node.unary = op;
    return node;
}

Basic2Expr make_binary(Basic2BinaryOp op, Basic2Expr left, Basic2Expr right, std::uint32_t line) {
    std::vector<Basic2Expr> operands(2);
    operands[0] = std::move(left);
    operands[1] = std::move(right);
    Basic2Expr node = make_node(Kind::binary, std::move(operands), line);
    node.binary = op;
    return node;
}

Basic2Stage expression_stage(Basic2Expr expression) {
    Basic2Stage stage{Basic2Stage::Kind::expression};
    stage.arguments.push_back(std::move(expression));
    return stage;
}

Chain chain_of(Basic2Expr expression) {
    Chain chain;
    chain.push_back(expression_stage(std::move(expression)));
    return chain;
}

std::string dotted_name(const Basic2Expr& expression) {
    if (expression.kind == Kind::name) return expression.text;
    if (expression.kind != Kind::member) return {};
    std::string name = dotted_name(expression.operands[0]);
    if (!name.empty()) name.append(".").append(expression.text);
    return name;
}

void for_each_node(const Basic2Expr& expression, const ExpressionVisitor& visit) {
    visit(expression);
    for (const Basic2Expr& operand : expression.operands) for_each_node(operand, visit);
}

void for_each_node(const Chain& chain, const ExpressionVisitor& visit) {
    for (const Basic2Stage& stage : chain) {
        for (const Basic2Expr& argument : stage.arguments) for_each_node(argument, visit);
        for (const Modifier& modifier : stage.modifiers)
            for (const Basic2Expr& argument : modifier.arguments) for_each_node(argument, visit);
        for_each_node(stage.for_future, visit);
    }
}

void for_each_child(const Basic2Statement& statement, const ExpressionVisitor& visit,
                    const std::function<void(const Block&)>& enter) {
    if (statement.expression) for_each_node(*statement.expression, visit);
    for_each_node(statement.value, visit);
    for (const Branch& branch : statement.branches) {
        for_each_node(branch.condition, visit);
        enter(branch.body);
    }
    if (!statement.body.empty()) enter(statement.body);
}

bool contains(const Basic2Expr& expression, Kind kind) {
    return expression.kind == kind ||
           std::ranges::any_of(expression.operands, [kind](const auto& operand) { return contains(operand, kind); });
}

}  // namespace vorex::basic2
