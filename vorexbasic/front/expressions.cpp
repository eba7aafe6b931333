/*
 * Builds an expression tree from a flat run of atoms by recursive descent. A reader walks one run
 * with a single position: it looks for an arrow function, then climbs through the infix levels,
 * then takes prefixes and `^`, and at the bottom a primary with what follows it. Bracketed atoms
 * go back to the builder, which starts a new reader for their contents. The builder keeps what
 * must outlast a reader: `nesting`, which limits the recursion, and `deepest`, from which a
 * FUNCTION gets its depth.
 */
#include "vorexbasic/front/expressions.h"

#include <algorithm>
#include <utility>

#include "vorexbasic/front/literals.h"
#include "vorexerror/ascii.h"

namespace vorex::basic2 {
namespace {

using Kind = Basic2Expr::Kind;
using enum Basic2BinaryOp;

/// How tightly operators bind, from the loosest. Signs and `^` bind tighter than all of these.
enum Level { or_level, and_level, not_level, comparison_level, range_level, sum_level, product_level };

struct Infix {
    std::string_view token;
    Basic2BinaryOp op;
    // A `Level`. Operators of one level group to the left, except that comparisons and ranges
    // refuse a second one.
    int level;
};

// clang-format off
constexpr Infix infixes[] = {
    {"+", Add, sum_level}, {"-", Subtract, sum_level}, {"|", BitOr, sum_level}, {"~", BitXor, sum_level},
    {"@+", MatrixAdd, sum_level}, {"@-", MatrixSubtract, sum_level},
    {"*", Multiply, product_level}, {"/", Divide, product_level}, {"\\", IntDivide, product_level},
    {"mod", Modulo, product_level}, {"&", BitAnd, product_level}, {"<<", ShiftLeft, product_level},
    {">>", ShiftRight, product_level}, {"@*", MatrixMultiply, product_level},
    {"=", Equal, comparison_level}, {"<>", NotEqual, comparison_level}, {"<", Less, comparison_level},
    {">", Greater, comparison_level}, {"<=", LessEqual, comparison_level}, {">=", GreaterEqual, comparison_level},
    {"...", Range, range_level}, {"to", Range, range_level}, {"->", Vector, range_level},
    {"and", And, and_level}, {"or", Or, or_level},
};
// clang-format on

bool is_operator(Pair atom) { return atom.rule() == rule::op || atom.rule() == rule::word_op; }

const Infix* infix_of(Pair atom) {
    if (!is_operator(atom)) return nullptr;
    for (const Infix& infix : infixes)
        if (is_word(atom.text(), infix.token)) return &infix;
    return nullptr;
}

// The body sits behind a pointer, so its depth has to be handed in; the literal counts as one
// level around it.
Basic2Expr make_function(FunctionLiteral literal, std::size_t depth_inside) {
    check_nesting(depth_inside + 1, literal.line);
    return {.kind = Kind::function,
            .literal = std::make_shared<const FunctionLiteral>(std::move(literal)),
            .depth = static_cast<std::uint16_t>(depth_inside + 1)};
}

}  // namespace

bool has_rule(Atoms atoms, std::size_t at, RuleNumber rule) { return at < atoms.size() && atoms[at].rule() == rule; }

bool has_operator(Atoms atoms, std::size_t at, std::string_view sign) {
    return at < atoms.size() && is_operator(atoms[at]) && is_word(atoms[at].text(), sign);
}

bool has_word(Atoms atoms, std::size_t at, std::string_view word) {
    return has_rule(atoms, at, rule::ident) && is_word(atoms[at].text(), word);
}

std::optional<Basic2BinaryOp> comparison_of(Pair atom) {
    const Infix* infix = infix_of(atom);
    if (!infix || infix->level != comparison_level) return {};
    return infix->op;
}

/// Goes through one run of atoms.
class ExpressionBuilder::Reader {
public:
    Reader(ExpressionBuilder& builder, Atoms atoms) : builder(builder), atoms(atoms) {}

    Basic2Expr whole() {
        Basic2Expr built = arrow_or_operators();
        if (at == atoms.size()) return built;
        if (has_operator(atoms, at, ":")) fail_at(line(), "colon-misplaced");
        if (has_operator(atoms, at, "**")) fail_at(line(), "spread-misplaced");
        fail_at(line(), "unexpected-token", {{"found", atoms[at].text()}});
    }

private:
    /// Counts one level of this reader's own recursion.
    struct Deeper {
        // The count lives in the builder, so it goes on through the readers of nested brackets.
        // `operators_from` needs none for a right side, as that asks for a higher level and so
        // soon runs out of levels.
        explicit Deeper(Reader& reader) : nesting(reader.builder.nesting) { check_nesting(++nesting, reader.line()); }
        ~Deeper() { --nesting; }
        std::size_t& nesting;
    };

    // At the end it answers the line of the last atom, so a missing operand is reported where the
    // text stops.
    std::uint32_t line() const { return builder.source.line_of(atoms[std::min(at, atoms.size() - 1)]); }
    const Infix* next_infix() const { return at < atoms.size() ? infix_of(atoms[at]) : nullptr; }

    bool take(std::string_view sign) {
        if (!has_operator(atoms, at, sign)) return false;
        ++at;
        return true;
    }

    // The body reaches as far as the run does and may be an arrow itself: `a => b => a + b` is a
    // function that returns a function. The result is wrapped in a single RETURN statement, so
    // that an arrow has a body of statements as a FUNCTION does.
    Basic2Expr arrow_or_operators() {
        if (!has_operator(atoms, at + 1, "=>")) return operators_from(or_level);
        const Deeper deeper(*this);
        FunctionLiteral literal{arrow_parameters(atoms[at]), {}, line()};
        at += 2;
        Basic2Expr result = arrow_or_operators();
        const std::size_t depth = result.depth;
        literal.body.push_back({Basic2Statement::Kind::return_, literal.line});
        literal.body[0].value = chain_of(std::move(result));
        return make_function(std::move(literal), depth);
    }

    std::vector<Parameter> arrow_parameters(Pair written) const {
        if (written.rule() == rule::ident) return {{small_letters(written.text())}};
        if (written.rule() != rule::paren) fail_at(line(), "arrow-parameters");
        std::vector<Parameter> parameters;
        for (const Pair item : written.children()) {
            const auto inside = children_of(item);
            if (inside.size() != 1 || inside[0].rule() != rule::ident) fail_at(line(), "arrow-parameters");
            parameters.push_back({small_letters(inside[0].text())});
        }
        return parameters;
    }

    // Precedence climbing: the right side asks for one level more, so it stops at an operator of
    // the same level, and the loop then applies that to the whole of `left`. `10 - 4 - 3` becomes
    // `(10 - 4) - 3`, which is 3; in `2 + 3 * 4` the right side is `3 * 4`.
    Basic2Expr operators_from(int loosest) {
        // `a and not b` works, as `and` asks for `not_level` on its right; in `a = not b` the
        // right side asks for more, and `not` ends in `primary` as an unexpected token.
        Basic2Expr left = loosest <= not_level && take("not") ? prefixed(Basic2UnaryOp::Not) : signed_power();
        for (const Infix* infix; (infix = next_infix()) && infix->level >= loosest;) {
            ++at;
            Basic2Expr right = operators_from(infix->level + 1);
            // The right side has stopped, so an operator of the same level would chain: `1 < 2 <
            // 3` is refused here instead of comparing the first result with 3.
            if (const Infix* next = next_infix(); next && next->level == infix->level) {
                if (infix->level == comparison_level) fail_at(line(), "comparison-chained");
                if (infix->level == range_level) fail_at(line(), "range-chained");
            }
            left = make_binary(infix->op, std::move(left), std::move(right), line());
        }
        return left;
    }

    Basic2Expr prefixed(Basic2UnaryOp op) {
        const Deeper deeper(*this);
        // `not a = b` takes the whole comparison, but `not a and b` is `(not a) and b`. A sign
        // takes a power and no more.
        Basic2Expr operand = op == Basic2UnaryOp::Not ? operators_from(not_level) : signed_power();
        return make_unary(op, std::move(operand), line());
    }

    // A sign is read before the power, so `-2 ^ 2` is -4. The exponent comes back here, so it may
    // have a sign, and powers group to the right: `2 ^ 3 ^ 2` is `2 ^ 9`, which is 512.
    Basic2Expr signed_power() {
        if (take("-")) return prefixed(Basic2UnaryOp::Negate);
        if (take("~")) return prefixed(Basic2UnaryOp::BitNot);
        Basic2Expr base = async_or_postfix();
        if (!take("^")) return base;
        const Deeper deeper(*this);
        Basic2Expr exponent = signed_power();
        return make_binary(Power, std::move(base), std::move(exponent), line());
    }

    Basic2Expr async_or_postfix() {
        if (!has_operator(atoms, at, "async")) return postfix(primary());
        const Deeper deeper(*this);
        const std::uint32_t word_line = line();
        ++at;
        Basic2Expr call = async_or_postfix();
        // The outermost node must be the call: `async f().x` ends in a member and `async async
        // f()` holds another async, so both are refused.
        if (call.kind != Kind::call) fail_at(word_line, "async-needs-call");
        return make_around(Kind::async, std::move(call), word_line);
    }

    Basic2Expr postfix(Basic2Expr built) {
        while (at < atoms.size()) {
            const Pair next = atoms[at];
            if (next.rule() == rule::paren) {
                built = make_call(std::move(built), builder.arguments(next), line());
                ++at;
            } else if (next.rule() == rule::dot_word) {
                built = make_around(Kind::member, std::move(built), line(), small_letters(next.text().substr(1)));
                ++at;
            } else if (take(".")) {
                if (!has_rule(atoms, at, rule::ident)) fail_at(line(), "field-name-expected");
                built = make_around(Kind::member, std::move(built), line(), small_letters(atoms[at].text()));
                ++at;
            } else if (has_operator(atoms, at, ":") && has_rule(atoms, at + 1, rule::ident)) {
                // Dots after the type belong to its name, so `x:a.b` has the type `a.b`, not a
                // member `b`. Without a name after it, the colon stays for `whole` to refuse.
                std::string type(atoms[at + 1].text());
                for (at += 2; has_operator(atoms, at, ".") && has_rule(atoms, at + 1, rule::ident); at += 2)
                    type.append(".").append(atoms[at + 1].text());
                built = make_around(Kind::sized, std::move(built), line(), std::move(type));
            } else {
                // In `a.5` the number `.5` touches the name before it, so it is reported as a bad
                // field name; with a space between them, `whole` reports an unexpected token.
                const bool touches = atoms[at - 1].end() == next.begin();
                if (next.rule() == rule::float_ && next.text().starts_with('.') && touches)
                    fail_at(line(), "field-name-expected");
                break;
            }
        }
        return built;
    }

    Basic2Expr primary() {
        const std::uint32_t here = line();
        if (at == atoms.size()) fail_at(here, "expression-incomplete");
        const Pair atom = atoms[at++];
        if (auto literal = read_literal(atom, here)) return std::move(*literal);
        // Literals have returned by now and don't count as nesting.
        const Deeper deeper(*this);
        switch (atom.rule()) {
            case rule::array: return make_node(Kind::array, items(atom, "an array"), here);
            case rule::map: return make_node(Kind::map, entries(atom), here);
            case rule::closure: return closure(atom, here);
            case rule::paren: {
                auto inside = items(atom, "a coordinate");
                if (inside.empty()) fail_at(here, "empty-parentheses");
                return inside.size() == 1 ? std::move(inside[0]) : make_node(Kind::coordinate, std::move(inside), here);
            }
            default: fail_at(here, "unexpected-token", {{"found", atom.text()}});
        }
    }

    std::vector<Basic2Expr> items(Pair list, std::string_view phrase) {
        std::vector<Basic2Expr> built;
        for (const Pair item : list.children()) {
            const auto inside = children_of(item);
            if (has_operator(inside, 0, "**"))
                fail_at(builder.source.line_of(inside[0]), "spread-in-collection", {{"where", phrase}});
            built.push_back(builder.expression(inside));
        }
        return built;
    }

    // Keys and values take turns in one list: `a: 1` and `b: 2` give a, 1, b, 2.
    std::vector<Basic2Expr> entries(Pair map) {
        std::vector<Basic2Expr> built;
        for (const Pair entry : map.children()) {
            const auto inside = children_of(entry);
            const std::uint32_t here = builder.source.line_of(inside[0]);
            // The first colon parts key from value; a later one stays in the value, where it may
            // name a type.
            std::size_t colon = 0;
            while (colon < inside.size() && !has_operator(inside, colon, ":")) ++colon;
            if (colon == inside.size()) fail_at(here, "map-entry-shape");
            if (colon + 1 == inside.size()) fail_at(here, "map-entry-needs-value");
            // A key is exactly one atom: `a + b: 1` has its colon at place 3 and is refused.
            if (colon != 1) fail_at(here, "map-key-shape");
            built.push_back(key(inside[0], here));
            built.push_back(builder.expression(Atoms(inside).subspan(2)));
        }
        return built;
    }

    // A bare name is a text here, not a variable; parentheses around it make it an expression.
    Basic2Expr key(Pair atom, std::uint32_t here) {
        switch (atom.rule()) {
            case rule::ident:
            case rule::key_word: return {Kind::text, small_letters(atom.text())};
            case rule::string:
            case rule::paren:
            case rule::hex:
            case rule::binary:
            case rule::float_:
            case rule::integer: return builder.expression(Atoms(&atom, 1));
            default: fail_at(here, "map-key-shape");
        }
    }

    Basic2Expr closure(Pair pair, std::uint32_t here) {
        if (!builder.read_body) fail_at(here, "unexpected-token", {{"found", "FUNCTION"}});
        FunctionLiteral literal{builder.parameters(pair.find(rule::params)), {}, here};
        // Sets the outer maximum aside so that the body measures itself alone. With 5 outside and
        // 3 in the body, the literal gets depth 4 and `deepest` is 5 again.
        const std::uint16_t outside = std::exchange(builder.deepest, 0);
        literal.body = builder.read_body(pair.find(rule::closure_body));
        return make_function(std::move(literal), std::exchange(builder.deepest, outside));
    }

    ExpressionBuilder& builder;
    const Atoms atoms;
    std::size_t at = 0;
};

Basic2Expr ExpressionBuilder::expression(Atoms atoms) {
    Basic2Expr built = Reader(*this, atoms).whole();
    deepest = std::max(deepest, built.depth);
    return built;
}

Basic2Expr ExpressionBuilder::argument(Atoms atoms) {
    if (!has_operator(atoms, 0, "**")) return expression(atoms);
    if (atoms.size() == 1) fail_at(source.line_of(atoms[0]), "spread-needs-value");
    Basic2Expr built = expression(atoms.subspan(1));
    built.spread = true;
    return built;
}

Arguments ExpressionBuilder::arguments(Pair paren) {
    Arguments built;
    for (const Pair item : children_of(paren)) built.push_back(argument(children_of(item)));
    return built;
}

Basic2Expr ExpressionBuilder::target(Pair pair) {
    const std::uint32_t line = source.line_of(pair);
    const auto parts = children_of(pair);
    Basic2Expr built =
        parts[0].rule() == rule::ident ? make_name(small_letters(parts[0].text())) : Basic2Expr{Kind::self};
    for (const Pair part : Atoms(parts).subspan(1)) {
        if (part.rule() == rule::paren)
            built = make_call(std::move(built), arguments(part), line);
        else
            built = make_around(Kind::member, std::move(built), line, small_letters(part.text()));
    }
    // No reader was at work on the chain of parts, so its depth is recorded here, where an
    // enclosing FUNCTION finds it.
    deepest = std::max(deepest, built.depth);
    return built;
}

std::vector<Parameter> ExpressionBuilder::parameters(Pair params) const {
    std::vector<Parameter> read;
    for (const Pair param : children_of(params)) {
        const Pair type = param.find(rule::type_name);
        read.push_back({small_letters(param.child().text()), std::string(type ? type.text() : ""), default_value(param),
                        bool(param.find(rule::variadic))});
    }
    // A second pass, because `rest` points into `read`, which must not grow any more.
    const Parameter* rest = nullptr;
    for (const Parameter& parameter : read) {
        if (rest && !parameter.default_value)
            fail_at(source.line_of(params), parameter.rest ? "rest-given-twice" : "after-rest-needs-default",
                    {{"rest", rest->name}, {"param", parameter.name}});
        if (parameter.rest) rest = &parameter;
    }
    return read;
}

std::optional<Basic2Expr> ExpressionBuilder::default_value(Pair holder) const {
    const Pair written = holder.find(rule::expr);
    if (!written) return {};
    // A fresh builder has no `read_body`, so a FUNCTION as a default is refused, and the default's
    // depth doesn't reach `deepest` here.
    return ExpressionBuilder(source).expression(written);
}

}  // namespace vorex::basic2
