// Expressions, and the places that statements store into.
#include <algorithm>
#include <charconv>

#include "vorexcore/builtins/pseudo_variables.h"
#include "vorexcore/eval/builder.h"
#include "vorexcore/eval/variables.h"

namespace vorex {
namespace {

constexpr std::ptrdiff_t longest_nested_chain = 32;  // operators of one level, as in a + b - c; more stand side by side

Op op_of(Pair pair) {
    const std::string_view text = pair.trimmed();
    switch (pair.rule()) {
        case classic::kw_or: return Op::Or;
        case classic::kw_and: return Op::And;
        case classic::pow_op: return Op::Pow;
        case classic::add_op: return text == "+" ? Op::Add : Op::Sub;
        case classic::mul_op:
            return text == "*" ? Op::Mul : text == "/" ? Op::Div : text == "\\" ? Op::IntDiv : Op::Mod;
        default:
            if (text == "=") return Op::Eq;
            if (text == "<>") return Op::Ne;
            if (text == "<=") return Op::Le;
            if (text == ">=") return Op::Ge;
            return text == "<" ? Op::Lt : Op::Gt;
    }
}

Expr whole_number(std::string_view written, int base) {
    std::int64_t value = 0;
    const std::string_view digits = written.substr(2);
    if (std::from_chars(digits.data(), digits.data() + digits.size(), value, base).ec != std::errc())
        return fault_node("`" + std::string(written) + "` is too large a number");
    Expr made;
    made.literal = static_cast<double>(value);
    choose_evaluator(made);
    return made;
}

/// ME, HOST and their kin: what is stored into their fields reaches the other players, and none of it a variable.
bool is_shared(const Symbol& name) {
    return std::ranges::count(multiplayer_variables, name.name, &PseudoVariable::name);
}

}  // namespace

Op Builder::comparison(Pair compare_op) { return op_of(compare_op); }

Expr Builder::node(ExprKind kind, std::vector<Expr> items) const {
    Expr made;
    made.kind = kind;
    made.items = std::move(items);
    choose_evaluator(made);
    return made;
}

Expr Builder::number(double value) const {
    Expr made;
    made.literal = value;
    choose_evaluator(made);
    return made;
}

Expr Builder::text(std::string value) const {
    Expr made;
    made.kind = ExprKind::String;
    made.literal = std::move(value);
    choose_evaluator(made);
    return made;
}

Expr Builder::variable(const std::string& name) {
    Expr made;
    made.symbol = program.intern(name);
    const bool is_own =
        !made.symbol->pseudo || (std::ranges::count(body->own, made.symbol) && !is_shared(*made.symbol));
    made.kind = is_own ? ExprKind::Var : ExprKind::Pseudo;
    made.slot = slot(made.symbol);
    made.qualified = in_space(name);
    choose_evaluator(made);
    return made;
}

Expr Builder::target(const std::string& name) {
    Expr made = variable(name);
    made.kind = ExprKind::Var;
    made.symbol->stored = true;
    if (made.qualified) made.qualified->stored = true;
    if (body->function && made.slot == body->function->own_slot) body->stores_own = true, inside |= VALUE;
    made.run = [](const Expr& e, ExecContext& c) -> PassedValue {
        return read_variable(e, c);
    };  // a shape as it was stored
    return made;
}

Expr Builder::loop_variable(Pair ident) {
    Expr made = target(ident);
    body->own.push_back(made.symbol);
    return made;
}

Expr Builder::expression(Pair pair) {
    for (;;) switch (pair.rule()) {
            case classic::expression:
            case classic::or_expr:
            case classic::and_expr:
            case classic::comparison_expr:
            case classic::additive_expr:
            case classic::multiplicative_expr:
            case classic::power_expr: {  // most levels hold nothing but the next
                const auto children = pair.children();
                if (std::next(children.begin()) != children.end()) return chain(pair);
                pair = pair.child();
                break;
            }
            case classic::not_expr:
            case classic::unary_expr: {
                const Pair first = pair.child();
                if (first.rule() == classic::kw_not || first.rule() == classic::unary_expr) {
                    const bool negates = first.rule() == classic::unary_expr;
                    Expr made;
                    made.kind = ExprKind::Unary;
                    made.op = negates ? Op::Neg : Op::Not;
                    made.items.push_back(expression(negates ? first : pair.find(classic::not_expr)));
                    choose_evaluator(made);
                    return made;
                }
                pair = first;
                break;
            }
            case classic::string:
            case classic::number: return literal(pair);
            default: return postfix(pair);
        }
}

std::vector<Expr> Builder::expressions(Pair pair) {
    std::vector<Expr> all;
    if (pair)
        for (Pair child : pair.children())
            if (child.rule() == classic::expression) all.push_back(expression(child));
    return all;
}

/// Operands with operators between them, from left to right; ^ has just one operator in a level.
Expr Builder::chain(Pair pair) {
    const bool side_by_side = std::ranges::distance(pair.children()) / 2 > longest_nested_chain;
    auto at = pair.children().begin();
    std::vector<Expr> operands;
    operands.push_back(expression(*at));
    while (++at != std::default_sentinel) {
        Expr made;
        made.kind = side_by_side ? ExprKind::Unary : ExprKind::Binary;
        made.op = op_of(*at);
        if (!side_by_side) made.items = std::exchange(operands, {});
        made.items.push_back(expression(*++at));
        choose_evaluator(made);
        operands.push_back(std::move(made));
    }
    return side_by_side ? node(ExprKind::Chain, std::move(operands)) : std::move(operands[0]);
}

Expr Builder::indexed(Expr object, Pair arg_list, bool by_name) {
    std::vector<Expr> arguments = expressions(arg_list);
    if (by_name) {
        object.kind = ExprKind::FuncCall;
        object.items = std::move(arguments);
        choose_evaluator(object);
        return object;
    }
    arguments.insert(arguments.begin(), std::move(object));
    return node(ExprKind::Index, std::move(arguments));
}

Expr Builder::member_of(Expr object, Pair ident) { return member_node(std::move(object), *symbol(ident), program); }

Expr Builder::postfix(Pair pair) {
    const Pair first = pair.child().child();
    Expr made = first.rule() == classic::ident        ? variable(first)
                : first.rule() == classic::expression ? expression(first)
                                                      : literal(first);
    return after_steps(std::move(made), pair);
}

Expr Builder::after_steps(Expr made, Pair pair) {
    bool by_name = made.kind == ExprKind::Var || made.kind == ExprKind::Pseudo;
    for (const Pair child : pair.children()) {
        if (child.rule() != classic::postfix_op) continue;
        const Pair step = child.child();
        if (step.rule() == classic::member_access)
            made = member_of(std::move(made), step.child());
        else
            made = indexed(std::move(made), step.child(), by_name);
        by_name = false;
    }
    return made;
}

Expr Builder::literal(Pair pair) {
    switch (pair.rule()) {
        case classic::number: return number(parse_float(pair.text()).value_or(0));
        case classic::true_lit: return number(1);
        case classic::false_lit: return number(0);
        case classic::hex_literal: return whole_number(pair.text(), 16);
        case classic::octal_literal: return whole_number(pair.text(), 8);
        case classic::string: return text(unquoted(pair));
        case classic::async_expr: {
            Expr made = variable(pair.find(classic::ident));
            made.kind = ExprKind::AsyncCall;
            made.items = expressions(pair.find(classic::arg_list));
            choose_evaluator(made);
            return made;
        }
        case classic::deref_expr: {
            std::vector<Expr> name;
            name.push_back(variable(pair.child()));
            return node(ExprKind::Deref, std::move(name));
        }
        case classic::coord_literal: return node(ExprKind::Coordinate, expressions(pair));
        case classic::array_literal: return node(ExprKind::ArrayLiteral, expressions(pair));
        case classic::range_literal: {
            std::vector<Expr> ends;
            std::size_t at_start = 0;
            for (Pair point : pair.children()) {
                at_start = ends.size();
                std::ranges::move(expressions(point), std::back_inserter(ends));
            }
            Expr made = node(ExprKind::Range, std::move(ends));
            made.count = static_cast<std::uint16_t>(at_start);
            return made;
        }
        case classic::mutation_literal: {
            std::vector<Expr> points;
            for (Pair point : pair.child().children()) {
                std::vector<Expr> parts = expressions(point);
                points.push_back(parts.size() == 1 ? std::move(parts[0])
                                                   : node(ExprKind::Coordinate, std::move(parts)));
            }
            return node(ExprKind::Mutation, std::move(points));
        }
        default: {  // an object
            Expr made;
            made.kind = ExprKind::ObjectLiteral;
            for (Pair entry : pair.children()) {
                const Pair key = entry.child().child();
                made.keys.push_back(key.rule() == classic::string ? unquoted(key) : name(key));
                made.items.push_back(expression(entry.find(classic::expression)));
            }
            choose_evaluator(made);
            return made;
        }
    }
}

Expr Builder::place(Pair lvalue) {
    auto at = lvalue.children().begin();
    const bool by_text = (*at).rule() == classic::lvalue_deref;
    if (by_text) ++at;
    Expr made = target(name(*at));
    if (by_text) {
        std::vector<Expr> name;
        name.push_back(variable(made.symbol->name));
        made = node(ExprKind::Deref, std::move(name));
    }
    bool by_name = !by_text;
    for (; ++at != std::default_sentinel; by_name = false) {
        const Pair step = (*at).child();
        if (step.rule() == classic::lvalue_member)
            made = member_of(std::move(made), step.child());
        else
            made = indexed(std::move(made), step.child(), by_name);
    }
    return made;
}

}  // namespace vorex
